"""The recorder from the first minute on, while its disk is away, and asked for single pictures."""

import calendar
import re
import time
import unittest

from unit import Unit, becomes_true, eventually


def recorded(unit):
    """(first, last) second of each partition"""
    lines = unit.get("/vparts.cgi?format=csv")[2].decode().splitlines()
    return [tuple(int(field) for field in line.split(",")[1:3]) for line in lines]


def value(unit, name):
    return unit.get(f"/variable.cgi?variable={name}")[2].decode()


def seconds_shown(unit, camera, moment):
    """The second of the picture that the unit shows for this moment, or 0 where it has none"""
    picture = unit.get(f"/replay_pic.cgi?seq={1 << camera - 1:x}&fields=1&time={moment}")[2]
    if b"Noimage" in picture:
        return 0
    day, clock = (re.search(rf"{key}: (\S+)".encode(), picture)[1].decode() for key in ("Date", "Time"))
    return int(calendar.timegm(time.strptime(f"{day} {clock}", "%d/%m/%Y %H:%M:%S")))


class Recorder(unittest.TestCase):
    def test_what_was_seen_while_the_disk_was_away(self):
        with Unit("--movable-time") as unit:
            self.assertTrue(becomes_true(lambda: recorded(unit) and value(unit, "record_active") == "15,0"))
            unit.console("svars global_relay_mask 128")
            self.assertTrue(becomes_true(lambda: unit.control("relay 2") == "on"))  # it tells of recording

            def goes_on():
                unit.control("disk 0 remove")
                away = int(time.time()) + 2
                time.sleep(5)
                unit.control("disk 0 insert")
                self.assertTrue(becomes_true(lambda: recorded(unit) and recorded(unit)[-1][1] > away + 3))
                self.assertAlmostEqual(seconds_shown(unit, 1, away), away, delta=1)  # the nearest picture

            eventually(goes_on)  # a busy machine may have no time for one
            for _ in range(3):  # minutes pass, and the recorder finds itself well
                unit.control("time +61")
                now = int(value(unit, "current_julian"))
                self.assertTrue(becomes_true(
                    lambda: all(seconds_shown(unit, camera, now + 1) >= now - 1 for camera in range(1, 5))))
            self.assertEqual(value(unit, "record_fail_reboot_counter"), "-1")

    def test_a_restart_may_help_when_nothing_was_recorded_for_a_quarter_of_an_hour(self):
        with Unit("--movable-time") as unit:
            self.assertTrue(becomes_true(lambda: recorded(unit)))
            unit.control("disk 0 remove")

            unit.wait_line("Nothing is recorded: There is no disk.")
            minutes = 0
            while (left := value(unit, "record_fail_reboot_counter")) != "1":
                unit.control("time +61")
                self.assertTrue(becomes_true(lambda: value(unit, "record_fail_reboot_counter") != left))
                minutes += 1
            self.assertGreaterEqual(minutes, 14)
            unit.control("time +61")
            unit.wait_line(" is up", 2)
            unit.lines.clear()  # it restarted as it should

    def test_one_picture_of_a_camera_that_is_not_recorded(self):
        with Unit() as unit:
            unit.console("svars unset_rec_cam[0] 1")
            self.assertTrue(becomes_true(lambda: value(unit, "record_active") == "1,0" and recorded(unit)))
            self.assertEqual(unit.get("/async_record.cgi?cam=3&text=%22Gate%3Cb%3E")[0], 200)
            now = int(time.time())
            self.assertTrue(becomes_true(
                lambda: b"Number: 3" in unit.get(f"/replay_pic.cgi?seq=4&fields=1&time={now}")[2]))


if __name__ == "__main__":
    unittest.main()
