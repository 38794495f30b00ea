"""Only board/ uses the host's file calls; everything else goes through the system's own (sys::open and so on).

usage: check_host_files.py FOLDER   where the build keeps the library's object files
"""

import pathlib
import re
import subprocess
import sys

FORBIDDEN = re.compile(r"(open|fopen|stat|lstat|access|unlink|remove|rename|mkdir|opendir)(64)?"
                       r"|_ZN?K?(St|NSt)\w*(basic_filebuf|basic_[io]?fstream|10filesystem)\w*")

objects = pathlib.Path(sys.argv[1])
source = pathlib.Path(__file__).resolve().parent.parent / "src"
checked = []
for path in sorted(objects.rglob("*.cpp.o")):
    name = path.relative_to(objects).with_suffix("")
    if name.parts[0] != "board" and (source / name).exists():
        checked.append(path)
symbols = subprocess.run(["nm", "-A", "--undefined-only", *checked], capture_output=True, text=True, check=True)
wrong = []
for line in symbols.stdout.splitlines():
    path, symbol = line.rsplit(maxsplit=1)
    if FORBIDDEN.fullmatch(symbol):
        file = pathlib.Path(path.split(":")[0]).relative_to(objects).with_suffix("")
        wrong.append(f"{file} uses the host's {symbol}")
print("\n".join(wrong) or f"{len(checked)} files use no host files")
sys.exit(bool(wrong) or not checked)
