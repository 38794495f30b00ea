"""What the console tells of threads and memory."""

import re
import unittest

from unit import Unit


class Threads(unittest.TestCase):
    def test_console_commands(self):
        with Unit() as unit:
            threads = unit.console("THREADS")
            for name, priority in [("MainThread", 10), ("LoggerHandler", 8), ("SEC_TICK", 8), ("Servant", 3),
                                   ("wdog", 2), ("WDOG_SVC", 10)]:
                line = (rf"<Thread: {name} \([0-9a-f]{{4,}}\) / ExecMS: \d+ / State: [A-Z]+ / Pri: {priority} / "
                        rf"CurPri: {priority} / StackBase: [0-9a-f]{{8,}} / StackSize: 8388608>\r")
                self.assertEqual(len(re.findall(line, threads)), 1, f"{name}:\n{threads}")
            self.assertRegex(threads, r"\nTotal Time \(All threads\) :\d+ mS")

            unit.console("PROFILE")
            profile = unit.console("profile MainT", "profile off")
            self.assertRegex(profile, r"\n\d\d\.\d\d%  MainThread\r")
            self.assertRegex(profile, r"\n\d+ tasks, use PROFILE ALL to list all tasks\r")
            self.assertIn("Disabling profile\r", profile)

            self.assertIn("Usage: SUB_HEAP <name>\r\nAvailable heaps:-\r\n\tIMG_HEAP\r\n", unit.console("SUB_HEAP"))
            heap = unit.console("SUB_HEAP IMG_HEAP")
            self.assertIn("IMG_HEAP: heap_report =>\r\nheap size 0x", heap)
            self.assertRegex(heap, r"\nfree block   \d+, start 0x[0-9A-F]+, next 0x[0-9A-F]+, next free 0x")


if __name__ == "__main__":
    unittest.main()
