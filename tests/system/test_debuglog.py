"""The debug log on its network port."""

import unittest

from unit import Unit

START = ["MAIN: Starting up", "MAIN: get cal_eeprom", "MAIN: get boot_eeprom", "HDWR_DRV: checking reboot count",
         "MAIN: logger started on /tool/com2", "MAIN: * Product <HXR2>", "OS Started"]


class DebugLog(unittest.TestCase):
    def test_begins_with_the_start_and_goes_on(self):
        with Unit() as unit, unit.connect(5201) as log:
            unit.console("mask 1-3")
            text = ""
            while "DAEMON: Telnet server" not in text:
                text += log.recv(65536).decode()
        places = [text.find(message) for message in START]
        self.assertNotIn(-1, places, text)
        self.assertEqual(places, sorted(places))
        self.assertEqual(text.count("\n"), text.count("\r\n"))
        self.assertRegex(text, r"(?m)^[0-9]{7,}: '[^']*' MAIN: Starting up\r$")


if __name__ == "__main__":
    unittest.main()
