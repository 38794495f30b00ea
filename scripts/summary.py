"""summary.py FILE.xml... [PART...]: shows the last words of each test that failed, and counts what ctest has written, for
each part and in all. The last line is "N passed, N failed", and the exit code 1 when any failed. The parts named could not
be built: each counts as one failure, and so does a file that is missing."""

import collections
import sys
import xml.etree.ElementTree as ElementTree

PARTS = {"tsan": "with the thread sanitizer", "asan": "with the address sanitizer"}
LAST_WORDS = 4000  # characters of a failed test's output that are shown again

counts = collections.defaultdict(collections.Counter)
failed_tests = []
tests = []
for name in sys.argv[1:]:
    if not name.endswith(".xml"):
        failed_tests.append(f"{name} could not be built")
        continue
    try:
        tests += ElementTree.parse(name).getroot().findall("testcase")
    except (FileNotFoundError, ElementTree.ParseError):
        failed_tests.append(f"{name}: the tests did not come to their end")
for test in tests:
    part = PARTS.get(test.get("name").split(" ")[0], "as the unit runs")
    if test.find("skipped") is not None and test.get("status") != "fail":
        counts[part]["skipped"] += 1
    elif test.get("status") == "run":
        counts[part]["passed"] += 1
    else:
        counts[part]["failed"] += 1
        failed_tests.append(test.get("name"))
        print(f"\n{test.get('name')} ended with:\n{(test.findtext('system-out') or '')[-LAST_WORDS:]}")

print()
for part, count in counts.items():
    skipped = f", {count['skipped']} skipped" if count["skipped"] else ""
    print(f"{part}: {count['passed']} passed, {count['failed']} failed{skipped}")
for name in failed_tests:
    print(f"FAILED: {name}")
print(f"{sum(count['passed'] for count in counts.values())} passed, {len(failed_tests)} failed")
sys.exit(bool(failed_tests))
