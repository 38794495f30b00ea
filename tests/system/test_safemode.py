"""A unit whose memory card fails says so, lets no stranger in, and can be put right."""

import os
import subprocess
import time
import unittest

from unit import CARD_VOLUME, NO_CAMERAS, PATIENCE, Unit, becomes_true, put, receive_all


class SerialConsole:
    def __init__(self, unit):
        self.line = os.open(f"{unit.data}/serial/com2", os.O_RDWR | os.O_NOCTTY | os.O_NONBLOCK)

    def say(self, text, answer, again=False):
        seen, end = b"", time.monotonic() + PATIENCE
        os.write(self.line, text)
        while answer not in seen:
            assert time.monotonic() < end, seen
            time.sleep(0.15)
            try:
                seen += os.read(self.line, 65536)
            except BlockingIOError:
                os.write(self.line, text if again else b"")


class SafeMode(unittest.TestCase):
    def test_a_card_that_was_taken_out_is_asked_for(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.control("disk card remove")
            self.assertTrue(becomes_true(lambda: unit.get("/")[0] == 503))
            with unit.connect(80) as browser:
                browser.sendall(b"GET /settings.html HTTP/1.0\r\nAccept: text/html\r\n\r\n")
                answer = receive_all(browser)
            self.assertEqual(answer.count(b"HTTP/1.0"), 1)
            self.assertIn(b"The memory card is missing", answer)
            unit.control("disk card insert")
            self.assertTrue(becomes_true(lambda: unit.get("/")[0] == 200))

    def test_damaged_card_is_put_right(self):
        with Unit() as unit:
            unit.stop()
            with open(f"{unit.data}/card.img", "r+b") as card:
                card.write(os.urandom(1 << 20))
            unit.start()
            self.assertIn("safe mode (Disk Error) and records nothing", unit.output())
            for page in ("/", "/settings.html"):
                self.assertIn(b"Disk Error", unit.get(page)[2])
            self.assertIn("nobody can log in", unit.console("svars"))
            self.assertNotEqual(unit.get("/hdd0/")[0], 200)

            console = SerialConsole(unit)
            console.say(b"+", b"(SAFE MODE Disk Error) > ", again=True)
            console.say(b"\b\b\bsvars workgroup heron\r", b"lasts until the next start")  # a "+" may have come too late
            console.say(b"svars record_loss\r", b"record_loss = 2")  # nothing is recorded
            console.say(b"format dm0\r", b"(y/n) ")
            console.say(b"y", b"Formatted")
            os.write(console.line, b"reset\r")
            unit.wait_line(" is up", 2)
            self.assertIn("safemode = \r", unit.console("svars safemode"))
            self.assertEqual(unit.get("/")[0], 200)

    def test_a_lost_list_of_accounts_opens_nothing(self):
        with Unit(*NO_CAMERAS) as unit:
            self.assertEqual(unit.get("/useradmin.cgi?realm=Web&username=owner&password=x&format=csv")[2], b"OK")
            unit.stop()
            guest = b"FTP\tguest\t" + b"0" * 32 + b"\tnone\tffffffff|ffffffff\tffffffff|ffffffff\r\n"
            for instead in b"\xFF" * 512, b"What another file says\r\n":  # of the owner's sector, which is worn out
                put(unit, {"ETC/USER.DB": instead + guest + bytes(15000)})
                unit.start()
                self.assertEqual(unit.get("/")[0], 403)
                unit.stop()
            subprocess.run(["mdel", "-i", f"{unit.data}/card.img@@{CARD_VOLUME}", "::/ETC/USER.DB"], check=True)
            unit.start()
            self.assertEqual(unit.get("/")[0], 403)
            self.assertIn("nobody can log in", unit.console())

            console = SerialConsole(unit)
            console.say(b"+", b"> ", again=True)
            console.say(b"\b\b\bfactory\r", b"Continue?")
            console.say(b"y", b"Save settings")
            os.write(console.line, b"reset\r")
            unit.wait_line(" is up", 2)
            self.assertEqual(unit.get("/")[0], 200)


if __name__ == "__main__":
    unittest.main()
