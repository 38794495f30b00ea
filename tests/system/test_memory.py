"""What the unit keeps in its clock chip and its flash, and what becomes of it when that is lost."""

import os
import pathlib
import signal
import unittest

from test_supervisor import firmware
from unit import NO_CAMERAS, Unit


class BatteryBackedMemory(unittest.TestCase):
    def test_lost_memory_means_safe_mode_once(self):
        with Unit(*NO_CAMERAS) as recorder:
            self.assertNotIn("SAFE MODE", recorder.console("svars safemode"))
            recorder.stop()
            clock = pathlib.Path(recorder.data, "clock")
            clock.unlink()
            recorder.start()
            answer = recorder.console("svars safemode")
            self.assertIn(" (SAFE MODE Init) > ", answer)
            self.assertIn("safemode = Init\r\n", answer)
            self.assertEqual(clock.read_bytes()[180:184], b"\x78\x56\x34\x12")
            recorder.stop()
            recorder.start()
            self.assertNotIn("SAFE MODE", recorder.console("svars safemode"))

    def crash(self, recorder):
        ups = recorder.output().count(" is up")
        os.kill(firmware(recorder), signal.SIGKILL)
        recorder.wait_line(" is up", ups + 1)

    def test_crashed_again_and_again(self):
        with Unit(*NO_CAMERAS) as recorder:
            for crashes in range(1, 18):
                self.crash(recorder)
                if "(SAFE MODE Reboot count)" in recorder.console("svars safemode"):
                    break
                if crashes % 3 == 0:  # after more of them the next start would wait; a power cut doesn't count
                    recorder.kill()
                    recorder.start()
            self.assertEqual(crashes, 15)
            self.assertEqual(pathlib.Path(recorder.data, "clock").read_bytes()[184:188], bytes(4))
            recorder.lines.clear()

    def test_a_restart_that_somebody_asks_for_does_not_count(self):
        with Unit(*NO_CAMERAS) as recorder:
            def restarts():
                return int.from_bytes(pathlib.Path(recorder.data, "clock").read_bytes()[184:188], "little")

            for _ in range(2):
                self.crash(recorder)
            self.assertGreaterEqual(restarts(), 2)
            recorder.console("reset")
            recorder.wait_line(" is up", 4)
            self.assertLessEqual(restarts(), 1)
            recorder.lines.clear()


class Flash(unittest.TestCase):
    def test_damaged_files_are_kept(self):
        with Unit(*NO_CAMERAS) as recorder:
            recorder.console("svars site_id Harbour")
            recorder.stop()
            flash = pathlib.Path(recorder.data, "flash")
            for name in ("clock", "flash/calibration"):
                os.truncate(pathlib.Path(recorder.data, name), 100)
            recorder.start()
            answer = recorder.console("svars site_id")
            self.assertNotIn("SAFE MODE", answer)
            self.assertIn("site_id = Harbour", answer)  # from the other copy
            self.assertIn("clock.damaged", recorder.output())
            self.assertTrue((flash / "calibration.damaged").exists())


if __name__ == "__main__":
    unittest.main()
