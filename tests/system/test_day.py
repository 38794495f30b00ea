"""A day in a unit's life, in a few seconds: what it decides by itself when nobody looks."""

import contextlib
import os
import re
import subprocess
import tempfile
import time
import unittest

from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true

HOUR = 3600
CARD_VOLUME = 1 << 20


def put_logs(unit, sizes):
    """Files in the folder of the logs, each a day younger than the one before."""
    with tempfile.TemporaryDirectory() as folder:
        for day, (name, size) in enumerate(sizes):
            with open(f"{folder}/{name}", "wb") as file:
                file.truncate(size)
            os.utime(file.name, (1.7e9 + day * 86400,) * 2)
            subprocess.run(["mcopy", "-m", "-i", f"{unit.data}/card.img@@{CARD_VOLUME}", file.name, "::/LOGS"],
                           check=True)


class Day(unittest.TestCase):
    def test_old_logs_make_room_and_a_hot_disk_is_told(self):
        access = [(f"access_2023120{day}.txt", 400_000) for day in (1, 2, 3)]
        faults = [(f"2023-12-{day}_120000.txt", 1_000) for day in range(11, 23)]
        with Unit("--movable-time", *NO_CAMERAS) as unit:
            unit.control(f"time +{HOUR - int(time.time()) % HOUR + 1}")  # no hour ends by itself soon
            unit.stop()
            put_logs(unit, access + faults)
            unit.start()
            size = re.search(r"files, ([\d,]+) bytes", unit.console("dir /logdrive/logs"))[1].replace(",", "")
            unit.console(f"svars log_dir_limit {int(size) - 200_000}", "svars drive_temp_thresh 60")

            def logs():
                listing = unit.console("dir /logdrive/logs")
                return [name for name, _ in access + faults if name in listing]

            names = [name for name, _ in access + faults]
            self.assertEqual(logs(), names)
            unit.control(f"time +{HOUR}")  # more than ten logs of faults: the oldest of them go first
            self.assertTrue(becomes_true(lambda: logs() == names[:3] + names[5:]), logs())
            unit.control(f"time +{HOUR}")  # then the oldest of all
            self.assertTrue(becomes_true(lambda: logs() == names[1:3] + names[5:]), logs())

            unit.control("disk 0 temperature 75")
            for _ in range(3):  # and from now on there is room enough
                unit.control(f"time +{HOUR}")
            self.assertTrue(becomes_true(lambda: ": DH0 over temperature" in unit.console("svars last_critical_warning")))
            self.assertEqual(logs(), names[1:3] + names[5:])
            self.assertIn("log.txt", unit.console("dir /logdrive/logs"))

            unit.console(f"svars log_dir_limit {1 << 20}")  # twice as much is there: that can't wait for the hour
            unit.control("time +60")
            self.assertTrue(becomes_true(lambda: names[1] not in logs()), logs())

    def test_the_shutdown_page_restarts_or_halts(self):
        with Unit(*NO_CAMERAS, "--movable-time") as unit:
            self.assertIn(b"will restart automatically in 30 seconds", unit.get("/shutdown.cgi")[2])

            def restarts_later():
                with contextlib.suppress(OSError):  # it is just doing so
                    unit.control("time +10")
                return "user RESET" in unit.output()

            self.assertTrue(becomes_true(restarts_later))
            unit.wait_line(" is up", 2)
            self.assertNotIn(b"restart automatically", unit.get("/shutdown.cgi?restart=true")[2])
            self.assertEqual(unit.process.wait(PATIENCE), 0)


if __name__ == "__main__":
    unittest.main()
