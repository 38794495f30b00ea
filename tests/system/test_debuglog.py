"""The debug log on its network port."""

import unittest

from unit import NO_CAMERAS, Unit, receive_until

START = ["MAIN: Starting up", "MAIN: get cal_eeprom", "MAIN: get boot_eeprom", "HDWR_DRV: checking reboot count",
         "MAIN: logger started on /tool/com2", "MAIN: * Product <HXR2>", "OS Started"]


class DebugLog(unittest.TestCase):
    def test_begins_with_the_start_and_goes_on(self):
        with Unit(*NO_CAMERAS) as unit, unit.connect(5201) as log:
            unit.console("mask 1-3")
            text = receive_until(log, b"DAEMON: Telnet server").decode()
        places = [text.find(message) for message in START]
        self.assertNotIn(-1, places, text)
        self.assertEqual(places, sorted(places))
        self.assertEqual(text.count("\n"), text.count("\r\n"))
        self.assertRegex(text, r"(?m)^[0-9]{7,}: '[^']*' MAIN: Starting up\r$")

    def test_is_kept_in_files_of_which_a_list_tells(self):
        with Unit(*NO_CAMERAS) as unit:
            self.assertIn("written to file /logdrive/logs/tn_log.txt", unit.console("logfile"))
            self.assertIn("MAIN: Starting up", unit.console("type /logdrive/logs/tn_log.txt"))
            self.assertRegex(unit.console("type /logdrive/logs/DBGLOG.TXT"), r"Debug log @ \w+ .* \d{4}")

    def test_is_shown_on_the_console_of_another_unit(self):
        with (Unit(*NO_CAMERAS) as unit, Unit(*NO_CAMERAS[:2], product="wmt5", address="127.0.0.2", beside=unit),
              unit.connect(23) as session):
            session.sendall(b"REMOTE_DBG 127.0.0.2\r\n")
            self.assertIn(b"\n127.0.0.2: ", receive_until(session, b"Product <WMT5>"))
            session.sendall(b"\x04mask 1-3\r\n")
            receive_until(session, b"output 1-3")


if __name__ == "__main__":
    unittest.main()
