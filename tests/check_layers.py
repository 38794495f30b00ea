"""Every file includes only its own folder and folders that stand before it in the list."""

import pathlib
import re
import sys

ORDER = """board platform fs sysvars net commands video pictures streams store recording websrv
alarms telemetry display archive sshd drivers script startup""".split()

source = pathlib.Path(__file__).resolve().parent.parent / "src"
wrong = []
for path in sorted(source.rglob("*.[ch]pp")) + sorted(source.rglob("*.h")):
    folder = path.relative_to(source).parts[0]
    for number, line in enumerate(path.read_text().splitlines(), 1):
        match = re.match(r'\s*#include "([a-z]+)/', line)
        if match and ORDER.index(match[1]) > ORDER.index(folder):
            wrong.append(f"{path.relative_to(source)}:{number}: {folder}/ must not include {match[1]}/")
print("\n".join(wrong) or "no file looks upwards")
sys.exit(bool(wrong))
