"""The unit comes back after every fault, and ends when it should."""

import os
import pathlib
import signal
import time
import unittest

from unit import Unit


def firmware(unit):
    """The process that runs the firmware, below the one that watches it."""
    parent = unit.process.pid
    return int(pathlib.Path(f"/proc/{parent}/task/{parent}/children").read_text().split()[0])


def ends_soon(process):
    end = time.monotonic() + 2
    while time.monotonic() < end:
        try:
            state = pathlib.Path(f"/proc/{process}/stat").read_text().rsplit(")", 1)[1].split()[0]
        except FileNotFoundError:
            return True
        if state == "Z":
            return True
        time.sleep(0.01)
    return False


class Supervisor(unittest.TestCase):
    def test_restarts_after_faults(self):
        unit = Unit()
        with unit:
            for count, (fault, cause) in enumerate([
                    (signal.SIGKILL, "The unit restarts: ended by signal 9"),
                    (signal.SIGSEGV, "The unit restarts: ended by signal 11"),
                    (signal.SIGSTOP, "The unit restarts: the firmware has hung")], 2):
                os.kill(firmware(unit), fault)
                unit.wait_line(cause)
                unit.wait_line(" is up", count)
            self.assertIn("Except: ", unit.output())
            unit.lines.clear()

    def test_ends_when_told(self):
        unit = Unit()
        with unit:
            os.kill(unit.process.pid, signal.SIGINT)
            self.assertEqual(unit.process.wait(10), 0)

            unit.start()
            child = firmware(unit)
            unit.kill()
            self.assertTrue(ends_soon(child), "the firmware outlives the process that watches it")

            unit.start()
            child = firmware(unit)
            unit.control("power-cut")
            unit.process.wait(2)
            self.assertTrue(ends_soon(child))
            self.assertEqual(unit.output().count(" is up"), 1)

            unit.start()


if __name__ == "__main__":
    unittest.main()
