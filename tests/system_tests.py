"""system_tests.py OUTPUT PREFIX RECORDER FILE=PROPERTIES...: lists the tests of these files for ctest. Each runs by
itself, or together with those that share its unit."""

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
    output, prefix, recorder, *files = sys.argv[1:]
    sys.dont_write_bytecode = True
    with open(output, "w") as ctest:
        for file, properties in (argument.rsplit("=", 1) for argument in files):
            folder, name = pathlib.Path(file).parent, pathlib.Path(file).stem
            sys.path[0] = str(folder)
            for part in dict.fromkeys(parts_of(unittest.defaultTestLoader.loadTestsFromName(name))):
                # Each wait in it has an end of its own, and a watched unit on a busy machine is slow.
                print(f'add_test("{prefix}{part}" "{sys.executable}" -m unittest {part})\n'
                      f'set_tests_properties("{prefix}{part}" PROPERTIES WORKING_DIRECTORY "{folder}" TIMEOUT 3600 '
                      f'ENVIRONMENT "RECORDER={recorder}" {properties})', file=ctest)
