"""The unit comes back after every fault, and ends when it should."""

import os
import pathlib
import signal
import unittest

from unit import PATIENCE, Unit, becomes_true


def firmware(unit):
    """The process that runs the firmware, below the one that watches it."""
    parent = unit.process.pid
    return int(pathlib.Path(f"/proc/{parent}/task/{parent}/children").read_text().split()[0])


def has_ended(process):
    try:
        return pathlib.Path(f"/proc/{process}/stat").read_text().rsplit(")", 1)[1].split()[0] == "Z"
    except (FileNotFoundError, ProcessLookupError):
        return True


class Supervisor(unittest.TestCase):
    def test_restarts_after_faults(self):
        with Unit() as unit:
            for count, (fault, cause, code) in enumerate([
                    (signal.SIGKILL, "The unit restarts: ended by signal 9", 309),
                    (signal.SIGSEGV, "The unit restarts: ended by signal 11", 313),
                    (signal.SIGSTOP, "The unit restarts: the firmware has hung", 203)], 2):
                os.kill(firmware(unit), fault)
                unit.wait_line(cause)
                unit.wait_line(" is up", count)
                self.assertIn(f"restart_var = {code}\r", unit.console("svars restart_var"))
            self.assertIn("Except: ", unit.output())
            crashes = pathlib.Path(unit.data, "clock").read_bytes()[184:188]  # too many end in safe mode
            self.assertEqual(int.from_bytes(crashes, "little"), 3)
            unit.lines.clear()

    def test_ends_when_told(self):
        with Unit() as unit:
            os.kill(unit.process.pid, signal.SIGINT)
            self.assertEqual(unit.process.wait(PATIENCE), 0)

            unit.start()
            child = firmware(unit)
            unit.kill()
            self.assertTrue(becomes_true(lambda: has_ended(child)), "the firmware outlives the process that watches it")

            unit.start()
            child = firmware(unit)
            unit.control("power-cut")
            unit.process.wait(PATIENCE)
            self.assertTrue(becomes_true(lambda: has_ended(child)))
            self.assertEqual(unit.output().count(" is up"), 1)

            unit.start()


if __name__ == "__main__":
    unittest.main()
