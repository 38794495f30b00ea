"""Only board/ uses the host's file calls; everything else goes through the system's own (sys::open and so on).

usage: check_host_files.py FOLDER   where the build keeps the library's object files
"""

import pathlib
import re
import subprocess
import sys

FORBIDDEN = re.compile(r"(open|fopen|stat|lstat|access|unlink|remove|rename|mkdir|opendir)(64)?"
                       r"|std::(__cxx11::)?basic_(filebuf|[io]?fstream)\b.*|std::filesystem::.*")

objects = pathlib.Path(sys.argv[1])
source = pathlib.Path(__file__).resolve().parent.parent / "src"
checked = 0
wrong = []
for path in sorted(objects.rglob("*.cpp.o")):
    name = path.relative_to(objects).with_suffix("")
    if name.parts[0] == "board" or not (source / name).exists():
        continue
    checked += 1
    symbols = subprocess.run(["nm", "-C", "--undefined-only", path], capture_output=True, text=True, check=True)
    for line in symbols.stdout.splitlines():
        symbol = line.split(maxsplit=1)[1]
        if FORBIDDEN.fullmatch(symbol):
            wrong.append(f"{name} uses the host's {symbol}")
print("\n".join(wrong) or f"{checked} files use no host files")
sys.exit(bool(wrong) or not checked)
