"""Something moves at night: it is recorded from some seconds before, a relay switches, and a mail tells of it."""

import re
import tempfile
import time
import unittest

from test_motion import only_camera, write_film
from test_reports import MailServer
from unit import Unit, becomes_true

HOUR = 3600
DAY = 24 * HOUR
BEFORE = 12  # seconds that are recorded before an alarm, more than are kept anyway


def protected_until(unit):
    """The time for each partition, 0 without protection"""
    return [int(line.split(", ")[3]) for line in unit.get("/vparts.cgi?format=csv")[2].decode().splitlines()]


class Night(unittest.TestCase):
    def value(self, name):
        return self.unit.get(f"/variable.cgi?variable={name}")[2].decode()

    def set(self, **settings):
        self.unit.console(*(f"svars {name} {value}" for name, value in settings.items()))

    def events(self):
        lines = self.unit.get("/events.cgi?format=csv&vmdmask=1")[2].decode().splitlines()
        return [line.split(", ") for line in lines]

    def test_something_moves(self):
        with tempfile.NamedTemporaryFile(suffix=".y4m") as film:
            write_film(film.name, [(60, 60)] * 15 + [(200, 60)])
            with Unit("--movable-time", *only_camera(film)) as self.unit, \
                    MailServer(self.unit.port(25)) as server:
                self.become_night()
                self.watch(server)

    def become_night(self):
        local = int(time.time()) + int(self.value("utc_offset"))
        self.unit.control(f"time +{(23 * HOUR - local) % (24 * HOUR)}")
        self.set(**{f"timer_{name}[{day}]": hour * HOUR for day in range(7)
                    for name, hour in (("set", 22), ("unset", 7))})
        self.set(timer_enable=1)
        self.assertTrue(becomes_true(lambda: self.value("system_set") == "3"))
        self.unit.control("time +30")
        self.assertTrue(becomes_true(lambda: self.value("system_set") == "1"))

    def watch(self, server):
        unit = self.unit
        self.set(**{"global_rec_rate[1]": 0, "global_alm_rec_rate[1]": 25, "vmd_pre_alarm": BEFORE})
        self.assertTrue(becomes_true(self.has_not_recorded_for_long))
        self.set(max_prot_part_percent=100, smtp_enabled=8, smtp_dial_profile="ETHER", smtp_mail_server="127.0.0.1",
                 smtp_sender="cam@site.org", smtp_recipient="guard@site.org")
        self.set(**{"vmd_mode[0]": 0x9943, "vmd_relay[0]": 1, "vmd_pulse_ext": 600, "vmd_enable": "1,0"})
        self.assertTrue(becomes_true(lambda: unit.control("relay 1") == "on"))
        self.assertTrue(becomes_true(self.events))
        event = self.events()[0]
        self.assertEqual(event[1], "1")
        begin = int(event[3])

        self.assertTrue(becomes_true(lambda: server.sessions and "." in server.sessions[0]))
        mail = server.sessions[0]
        for line in ("Subject: VMD-Report", "Activating-Channel: 1<br>", "Content-Type: image/jpeg"):
            self.assertIn(line, mail)
        self.assertRegex("\n".join(mail), r'<img SRC="\S+" height=\d+ width=88>')  # half of the camera's, as of other alarms
        self.assertRegex("\n".join(mail), r"\nCamera: Camera 1, at \d\d:\d\d:\d\d on \d\d-\d\d-\d{4}<br>\n")
        self.assertTrue(becomes_true(lambda: int(self.value("current_julian")) > begin + 4))
        self.set(vmd_enable="0,0")  # nothing moves any more
        unit.control("time +700")
        self.assertTrue(becomes_true(lambda: unit.control("relay 1") == "off"))
        self.assertTrue(becomes_true(lambda: max(protected_until(unit)) >= begin + DAY + 700))  # from its end on
        offset = int(self.value("utc_offset"))
        for moment in range(begin - BEFORE + 1, begin + 3):
            picture = unit.get(f"/replay_pic.cgi?seq=1&fields=1&time={moment}")[2]
            shown = re.search(rb"Number: 1\r\n.*?Time: (\S+)\r\n", picture, re.S)[1].decode()
            near = [time.strftime("%H:%M:%S", time.gmtime(moment + offset + late)) for late in (-2, -1, 0, 1)]
            self.assertIn(shown, near, moment - begin)

        mail_picture = 0x1000
        self.set(**{"vmd_mode[0]": 0x9943 & ~mail_picture, "vmd_enable": "1,0"})
        self.expect_mail(server, 1, "Subject: VMD-Report")
        self.assertNotIn("Content-Type: image/jpeg", server.sessions[1])

    def has_not_recorded_for_long(self):
        partitions = self.unit.get("/vparts.cgi?format=csv")[2].decode().splitlines()
        end = max((int(partition.split(", ")[2]) for partition in partitions), default=0)
        return int(self.value("current_julian")) - end > BEFORE + 2

    def test_a_door_opens(self):
        with tempfile.NamedTemporaryFile(suffix=".y4m") as film:
            write_film(film.name, [(60, 60)])
            with Unit("--movable-time", *only_camera(film)) as self.unit, \
                    MailServer(self.unit.port(25)) as server:
                self.open_door(server)

    def open_door(self, server):
        unit = self.unit
        armed, record, pictures, protect, move = 0x10, 0x4, 0x20, 0x40, 0x80
        self.set(max_prot_part_percent=100, smtp_enabled=2, smtp_dial_profile="ETHER", smtp_mail_server="127.0.0.1",
                 smtp_sender="cam@site.org", smtp_recipient="guard@site.org")
        self.set(**{"alarm_title[0]": "Door", "zone_base[0]": 1, "zone_cams_lo[0]": 1, "acam_bitmask[0]": 1,
                    "alarm_preset[0]": 3, "alarm_ptz_delay[0]": 600,
                    "alarm_mode[0]": armed | record | pictures | protect | move})
        self.set(**{"alarm_title[1]": "Yard", "zone_base[1]": 1, "alarm_mode[1]": armed})
        self.assertTrue(becomes_true(lambda: protected_until(unit)))  # it records
        unit.control("contact 1 closed")

        def event():
            lines = unit.get("/events.cgi?format=csv&almmask=1")[2].decode().splitlines()
            return lines and lines[0].split(", ")
        self.assertTrue(becomes_true(event))
        begin = int(event()[3])
        self.assertTrue(becomes_true(lambda: max(protected_until(unit)) >= begin + DAY))
        self.assertRegex(unit.console("DATABASE").split("Door")[1], r"^[^\n]* \(-10/\+")  # its pictures begin before it
        self.expect_mail(server, 0, "Subject: Alarm-Report", "Activating-Channel: 2<br>", "Response-Area: Yard<br>")
        unit.control("time +600")  # only now the camera has moved
        self.expect_mail(server, 1, "Activating-Channel: 1<br>", "Response-Area: Door<br>", "Content-Type: image/jpeg")

        self.set(current_julian=begin + HOUR)  # which begins another partition
        self.assertTrue(becomes_true(lambda: len(protected_until(unit)) > 1))
        self.assertTrue(becomes_true(lambda: all(protected_until(unit))))
        unit.control(f"time +{HOUR // 2}")
        unit.control("contact 1 open")
        self.assertTrue(becomes_true(lambda: event()[11] == "4"))
        self.assertGreaterEqual(int(event()[9]), HOUR * 3 // 2)
        self.assertTrue(becomes_true(lambda: max(protected_until(unit)) >= begin + HOUR * 3 // 2 + DAY))  # from its end on

    def expect_mail(self, server, number, *lines):
        self.assertTrue(becomes_true(lambda: len(server.sessions) > number and "." in server.sessions[number]))
        for line in lines:
            self.assertIn(line, server.sessions[number])


if __name__ == "__main__":
    unittest.main()
