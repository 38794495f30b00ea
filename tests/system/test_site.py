"""The site that the unit watches over: its contacts and relays, and when it is set."""

import re
import socket
import struct
import time
import unittest

from test_web import curl
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, receive_all

HOUR = 3600
DAY = 24 * HOUR
LAST_ALIVE = 4 * 44  # in the clock's memory: when the unit was last seen running


class Site(unittest.TestCase):
    def setUp(self):
        self.unit = self.enterContext(Unit("--movable-time", *NO_CAMERAS))
        self.passed = 0  # seconds that the unit's clock is ahead

    def value(self, name):
        return self.unit.get(f"/variable.cgi?variable={name}")[2].decode()

    def set(self, **settings):
        self.unit.console(*(f"svars {name} {value}" for name, value in settings.items()))

    def now(self):
        return int(time.time()) + self.passed

    def let_pass(self, seconds):
        self.unit.control(f"time +{seconds}")
        self.passed += seconds

    def wait_until(self, hour):
        """The next time that it is so late at the unit"""
        self.let_pass(int(hour * HOUR - self.now() - int(self.value("utc_offset"))) % DAY)

    def expect_state(self, state):
        self.assertTrue(becomes_true(lambda: self.value("system_set") == str(state)), self.value("system_set"))

    def expect_in_log(self, text):
        self.assertTrue(becomes_true(lambda: text in self.unit.get("/seclog.cgi?n_records=50")[2].decode()), text)

    def test_contacts_and_relays(self):
        unit = self.unit
        self.assertEqual(unit.control("contact 8"), "open")
        self.assertEqual(unit.control("contact 8 cut"), "cut")
        self.assertIn("error", unit.control("contact 9"))

        self.assertEqual(unit.control("relay"), "\n".join(f"{relay} off" for relay in range(1, 7)))
        self.set(relay_close=2)
        self.set(relay_close=0)
        self.assertEqual([unit.control(f"relay {relay}") for relay in (1, 2, 3)], ["off", "on", "off"])
        self.set(relay_open=-1)
        self.assertEqual(unit.control("relay 2"), "off")

    def test_the_night_and_a_restart_in_it(self):
        self.expect_state(0)
        for day in range(7):
            self.set(**{f"timer_set[{day}]": 22 * HOUR, f"timer_unset[{day}]": 7 * HOUR})
        self.wait_until(21.9)
        self.set(timer_enable=1, global_relay_mask=8)
        self.wait_until(22.01)
        self.expect_state(3)
        self.let_pass(30)  # to leave
        self.expect_state(1)
        self.assertTrue(becomes_true(lambda: self.unit.control("relay 4") == "on"))
        self.expect_in_log("Requested System Set (SET) by timer")

        self.wait_until(23)
        self.unit.stop()
        self.unit.start()
        self.assertEqual(self.value("system_set"), "1")
        self.let_pass(40)
        time.sleep(1.5)  # it has looked at the schedule again
        self.assertEqual(self.value("system_set"), "1")

        self.set(forced_unset_enable=1)
        self.set(forced_unset=self.now() + HOUR)
        self.expect_state(0)
        self.unit.stop()
        self.unit.start()
        self.assertEqual(self.value("system_set"), "0")
        self.let_pass(HOUR + 1)  # what was forced is over, but the night isn't
        self.expect_state(3)
        self.wait_until(7.01)
        self.expect_state(0)
        self.assertTrue(becomes_true(lambda: self.unit.control("relay 4") == "off"))

    def test_an_operator_needs_leave(self):
        self.set(forced_set=self.now() + HOUR)
        self.expect_in_log("Attempted Forced SET until")
        self.assertTrue(becomes_true(lambda: self.value("forced_set") == "0"))
        self.assertEqual(self.value("system_set"), "0")
        self.set(forced_set_enable=1)
        self.set(forced_set=self.now() + HOUR)
        self.expect_state(1)
        self.let_pass(HOUR)
        self.expect_state(0)
        self.assertEqual(self.value("forced_set"), "0")

        self.expect_in_log("by operator not authenticated")
        end = self.now() + HOUR
        for realm, user in (("Telnet", "ann"), ("Web", "bob")):
            curl(self.unit, "/useradmin.cgi", "-d", f"realm={realm}&username={user}&password=pass&format=csv&livecams={'f' * 16}"
                 f"&replaycams={'f' * 16}")
        self.unit.console("ann", "pass", f"svars forced_set {end}")
        bob = ("--digest", "-u", "bob:pass")
        curl(self.unit, f"/settings.frm?forced_set={end + 1}", *bob)
        for user in ("ann", "bob"):
            self.assertTrue(becomes_true(
                lambda: f"by operator {user}".encode() in curl(self.unit, "/seclog.cgi?n_records=50", *bob)[1]), user)

    def test_a_keyswitch_on_a_contact(self):
        self.set(timer_keyswitch_module=1, timer_keyswitch_contact=2, timer_enable=5)
        self.unit.control("contact 3 closed")
        self.expect_state(3)
        self.unit.control("contact 3 open")
        self.expect_state(0)
        self.set(forced_unset_enable=1)
        self.set(forced_unset=self.now() + HOUR)
        self.expect_in_log("Forced UNSET until")
        self.unit.control("contact 3 closed")  # whoever turns the key is there, the operator isn't
        self.expect_state(3)
        self.assertEqual(self.value("forced_unset"), "0")
        self.unit.control("contact 3 open")
        self.expect_state(0)

        for day in range(7):
            self.set(**{f"timer_set[{day}]": 1, f"timer_unset[{day}]": 1})  # always
        self.expect_state(3)
        self.unit.control("contact 3 closed")
        self.assertTrue(becomes_true(lambda: int(self.value("global_timer_states")) >> 4 & 15 == 1))
        self.unit.control("contact 3 open")
        self.expect_state(0)
        self.unit.stop()
        self.unit.start()
        self.assertEqual(self.value("system_set"), "0")  # whoever came with the key is still there

        two_days_ago = self.now() - 2 * DAY
        weekday = (two_days_ago + int(self.value("utc_offset"))) // DAY % 7 + 4
        self.set(**{f"timer_{name}[{weekday % 7}]": 0 for name in ("set", "unset")})
        self.unit.stop()
        with open(f"{self.unit.data}/clock", "r+b") as memory:
            memory.seek(LAST_ALIVE)
            memory.write(struct.pack("<i", two_days_ago))
        self.unit.start()
        self.assertEqual(self.value("system_set"), "1")  # which began while the power was off

    def test_a_door_opens(self):
        self.set(**{"alarm_title[0]": "Door", "zone_base[0]": 1, "alarm_relay[0]": 2, "alarm_relay_duration[0]": 20,
                    "alarm_mode[0]": 0x200106, "zone_cams_lo[0]": 2, "forced_set_enable": 1})
        self.unit.control("contact 1 closed")
        self.assertEqual(self.value("zone_active"), "0")  # people may come and go
        self.unit.control("contact 1 open")
        self.set(forced_set=self.now() + DAY)
        self.expect_state(1)
        self.unit.control("contact 1 closed")
        self.assertTrue(becomes_true(lambda: self.value("zone_active") == "1"))
        self.assertTrue(becomes_true(lambda: self.unit.control("relay 2") == "on"))
        self.assertTrue(becomes_true(
            lambda: b"Door" in self.unit.get("/events.cgi?format=csv&almmask=ffffffff")[2]))
        self.assertIn("(-10/", self.unit.console("DATABASE").split("Door")[-1])  # archives take what is protected before it
        self.let_pass(20)
        self.assertTrue(becomes_true(lambda: self.unit.control("relay 2") == "off"))
        self.unit.control("contact 1 open")
        self.assertTrue(becomes_true(lambda: self.value("zone_active") == "0"))

        def alarms():
            """(seconds that it lasted, status) of each"""
            lines = self.unit.get("/events.cgi?format=csv&almmask=ffffffff")[2].decode().splitlines()
            return [(int(row[9]), row[11]) for row in (line.split(", ") for line in lines)]
        self.unit.control("contact 1 closed")
        self.assertTrue(becomes_true(lambda: len(alarms()) == 2))
        self.let_pass(100)
        self.unit.stop()
        self.unit.start()
        seconds, status = alarms()[1]
        self.assertGreater(seconds, 60)
        self.assertEqual(status, "4")

    def test_a_receiving_centre_hears_of_the_door_and_of_cut_wires(self):
        def next_report():
            connection, _ = centre.accept()
            with connection:
                connection.settimeout(PATIENCE)
                return receive_all(connection).decode().split("\r\n")

        with socket.create_server(("127.0.0.1", self.unit.port(9000))) as centre:
            centre.settimeout(PATIENCE)
            self.set(alm_responder=self.unit.port(9000), alarm_host0="127.0.0.1", alarm_profile0="ether", alarm_reporting=0x11,
                     alarm_arc_id="ARC7", site_id="SITE1")
            self.set(**{"alarm_title[0]": "Door", "zone_cams_lo[0]": 5, "zone_base[0]": 65, "alarm_mode[0]": 0x18})
            self.set(**{"system_zone_input_mask[0]": 1})
            lines = next_report()
            self.set(alarm_reporting=0x14, alm_sense=0x14)
            self.unit.control("contact 1 cut")  # which has no resistors
            self.unit.control("contact 3 cut")
            self.assertIn("Tamper:  Open circuit tamper fault on detector 3", next_report())
            self.unit.control("contact 5 shorted")
            self.assertIn("Tamper:  Short circuit tamper fault on detector 5", next_report())
        self.assertEqual([line for line in lines if not re.match("System-S|Local|Rec|Alarm-T", line)],
                         ["Site-Id: SITE1", "Arc-ID: ARC7", "Activating-Channel: 1", "Activating-Detector: 65",
                          "Response-Images: 1,1,3", "Response-Area: Door", "Response-Level: YELLOW", ""])
        self.assertRegex(lines[2], r"^System-Status: System Unset at \d\d:\d\d:\d\d on ")

    def test_a_contact_sets_the_site(self):
        self.set(**{"zone_base[3]": 2, "alarm_mode[3]": 0x8000})
        self.unit.control("contact 2 closed")
        self.expect_state(3)
        self.let_pass(30)
        self.expect_state(1)
        self.assertEqual(self.value("zone_active"), "0")
        self.unit.control("contact 2 open")
        self.expect_state(0)
        self.expect_in_log("System Unset (UNSET) by contact")
        self.set(forced_set_enable=1)
        self.set(forced_set=self.now() + HOUR)
        self.expect_state(1)
        self.unit.control("contact 2 closed")  # whoever comes ends what the operator has asked for
        self.assertTrue(becomes_true(lambda: self.value("forced_set") == "0"))
        self.unit.control("contact 2 open")
        self.expect_state(0)
        self.unit.control("contact 2 closed")
        self.expect_state(3)
        self.unit.stop()
        self.unit.start()  # nobody has opened the contact meanwhile, and nobody needs time to leave
        self.assertEqual(self.value("system_set"), "1")
        self.unit.control("contact 2 open")
        self.expect_state(0)

    def test_the_list_of_holidays(self):
        date = self.now() // DAY * DAY + 9 * DAY
        self.set(holiday_add=f"{date},3")
        self.assertEqual(self.unit.get("/holiday.cgi?format=csv")[2].decode(), f"{date}, 3\n")
        self.assertIn(f"\tthis[1] = new holiday({date}, 3);\n", self.unit.get("/holiday.cgi")[2].decode())
        self.unit.stop()
        self.unit.start()
        self.assertNotIn("TIMER: invalid parameter", self.unit.console("debuglog"))
        self.let_pass(10 * DAY)
        self.assertTrue(becomes_true(lambda: self.unit.get("/holiday.cgi?format=csv")[2] == b""))


if __name__ == "__main__":
    unittest.main()
