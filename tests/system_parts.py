"""system_parts.py FILE...: names what can run side by side of these tests: each test, or a class whose tests share a
unit. A file that can't be read now stays whole."""

import importlib
import pathlib
import sys
import unittest


def parts_of(suite):
    for part in suite:
        if isinstance(part, unittest.TestSuite):
            yield from parts_of(part)
        elif type(part).setUpClass.__func__ is unittest.TestCase.setUpClass.__func__:
            yield part.id()
        else:
            yield part.id().rpartition(".")[0]


if __name__ == "__main__":
    sys.dont_write_bytecode = True
    parts = {}
    for file in map(pathlib.Path, sys.argv[1:]):
        sys.path[0] = str(file.parent)
        try:
            module = importlib.import_module(file.stem)
        except ImportError:  # a package that only the tests need
            parts[file.stem] = None
        else:
            parts |= dict.fromkeys(parts_of(unittest.defaultTestLoader.loadTestsFromModule(module)))
    print(*parts, sep="\n")
