"""A file includes only its own folder and those before it in the list, modules don't include each other in circles, and no
type that others can see has the name of another."""

import collections
import pathlib
import re
import sys

ORDER = """base board board/chips board/media os hub drivers unit disks fs fs/fat drives sysvars logs net/line net commands
video pictures streams store recording websrv bus reports alarms gps peers multicast netcams telemetry services
display sound archive sshd script script/basic script/qnc startup""".split()

# Circles that are still there. None may be added: whoever unties one takes it off.
CIRCLES = {
    "alarms": ["globalrelays sitestate"],
    "base": ["xml xmlparser"],
    "disks": ["partition partition_table"],
    "fs": ["mounts smallfs"],
    "hub": ["sysvar sysvarlist"],
    "peers": ["link remotecameras"],
    "pictures": ["recordedcamera recordprofiles"],
    "reports": ["mail mailqueue"],
    "sysvars": ["clock timezone"],
    "unit": ["bootloader records serial"],
    "video": ["dmsd hostdecoder"],
    "websrv": ["https request", "ssi webfile"],
}

source = pathlib.Path(__file__).resolve().parent.parent / "src"
wrong = []
neighbours = collections.defaultdict(set)  # of each module, those in its folder that it includes
types = {}  # the linker would give two of one name the same destructor
for path in sorted(source.rglob("*.[ch]pp")) + sorted(source.rglob("*.h")):
    folder = str(path.parent.relative_to(source))
    text = re.sub(r"^namespace {$.*?^} // namespace$", "", path.read_text(), flags=re.M | re.S)
    space = re.search(r"^namespace \w+", text, re.M)
    for name in re.findall(r"^(?:class|struct|enum|enum class) (\w+)(?: final)?(?: :[^;{]*)? {", text, re.M):
        other = types.setdefault((space and space[0], name), path)
        if other != path:
            wrong.append(f"{path.relative_to(source)}: {other.relative_to(source)} has another {name}")
    for number, line in enumerate(path.read_text().splitlines(), 1):
        match = re.match(r'\s*#include "([a-z0-9/]+)/(\w+)\.h"', line)
        if not match:
            continue
        if ORDER.index(match[1]) > ORDER.index(folder):
            wrong.append(f"{path.relative_to(source)}:{number}: {folder}/ must not include {match[1]}/")
        if match[1] == folder and match[2] != path.stem:
            neighbours[folder, path.stem].add((folder, match[2]))


def reached_from(module):
    found, waiting = set(), [module]
    while waiting:
        new = neighbours[waiting.pop()] - found
        found |= new
        waiting += new
    return found


reached = {module: reached_from(module) for module in list(neighbours)}
for module in sorted(reached):
    circle = {other for other in reached[module] if module in reached.get(other, ())}
    names = {name for _, name in circle}
    if circle and module == min(circle) and not any(names <= set(known.split()) for known in CIRCLES.get(module[0], [])):
        wrong.append(f"{module[0]}/: these include each other in a circle: {' '.join(sorted(names))}")
print("\n".join(wrong) or "no file looks upwards")
sys.exit(bool(wrong))
