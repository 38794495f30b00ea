"""Every file includes only its own folder and folders that stand before it in the list."""

import pathlib
import re
import sys

ORDER = """base board board/chips board/media os hub drivers unit disks fs fs/fat drives sysvars logs net/line net commands
video pictures streams store recording websrv bus reports alarms gps peers multicast netcams telemetry services
display sound archive sshd script script/basic script/qnc startup""".split()

source = pathlib.Path(__file__).resolve().parent.parent / "src"
wrong = []
for path in sorted(source.rglob("*.[ch]pp")) + sorted(source.rglob("*.h")):
    folder = str(path.parent.relative_to(source))
    for number, line in enumerate(path.read_text().splitlines(), 1):
        match = re.match(r'\s*#include "([a-z/]+)/', line)
        if match and ORDER.index(match[1]) > ORDER.index(folder):
            wrong.append(f"{path.relative_to(source)}:{number}: {folder}/ must not include {match[1]}/")
print("\n".join(wrong) or "no file looks upwards")
sys.exit(bool(wrong))
