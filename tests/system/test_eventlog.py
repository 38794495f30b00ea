"""What the unit tells about its own restarts."""

import contextlib
import unittest

from unit import NO_CAMERAS, Unit


class EventLog(unittest.TestCase):
    def value(self, unit, name):
        answer = unit.console(f"svars {name}")
        self.assertIn(f"{name} = ", answer)
        return answer.split(f"{name} = ")[1].splitlines()[0].strip()

    def test_reasons_of_restarts(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.kill()
            unit.start()
            self.assertEqual(self.value(unit, "restart_string"), "No recorded code, typically power down")

            with contextlib.suppress(ConnectionResetError):
                unit.console("RESET")
            unit.wait_line(" is up", 2)
            self.assertEqual(self.value(unit, "restart_string"),
                             "Controlled user RESET from Telnet or the webpages")
            self.assertEqual(self.value(unit, "restart_var"), "100")

            unit.stop()
            unit.start()
            self.assertEqual(self.value(unit, "restart_string"),
                             "Power management hardware keyswitch controlled shutdown")
            log = unit.console("type /logdrive/logs/log.txt")
            codes = [line.split(" : ")[1] for line in log.splitlines() if line.startswith("Restart code")]
            self.assertEqual(codes, ["0", "0", "100", "103"])
            self.assertIn("System-Start :  at ", log)
