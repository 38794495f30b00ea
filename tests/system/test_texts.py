"""Texts of tills and other devices: shown in pictures, stored beside them, and found again."""

import subprocess
import time
import unittest
import urllib.parse

from test_events import listed
from test_web import curl
from unit import CARD_VOLUME, Unit, again_and_again, becomes_true, put

DAEMONS = b"""[till]
port=9001
path=/tool/spipe/text00
input_format=text
delim=10
total_field_size=1000
persistent=1
"""


def found(unit, pattern="*", *options, **arguments):
    query = urllib.parse.urlencode({"text": pattern, "listlength": 100000} | arguments)
    status, body = curl(unit, f"/display_text.cgi?{query}", *options)
    assert status == 200, status
    return body.decode()


def lines_on_card(unit):
    """How many the card holds, whatever becomes of the unit."""
    index = subprocess.run(["mtype", "-i", f"{unit.data}/card.img@@{CARD_VOLUME}", "::/TEXT/text1.idx"],
                           capture_output=True).stdout
    return int.from_bytes(index[:4], "little")


def say(unit, text):
    with unit.connect(9001) as till:
        till.sendall(text.encode())


class Texts(unittest.TestCase):
    def start(self, unit):
        """With a till on TCP for camera 1 and one on COM3 for camera 3"""
        unit.console("svars port_type[2] 8")
        unit.stop()
        put(unit, {"etc/daemons.ini": DAEMONS})
        unit.start()
        self.assertTrue(becomes_true(lambda: curl(unit, "/vparts.cgi?format=csv")[1]))

    def test_are_shown_found_and_raise_alarms(self):
        with Unit() as unit:
            self.start(unit)
            unit.console("svars ti_alarm_trigger[2] 1", "svars ti_keywords[0] VOID", "svars ti_status[0] 4",
                         "svars ti_actions[2] 1", "svars ti_alarm_trigger[0] 2")
            start = int(time.time())
            # A foreign page, in somebody's browser
            say(unit, f"POST /{'a' * 1000} HTTP/1.1\r\nHost: till\r\n\r\nNO SALE\r\n")
            say(unit, "HELLO\nCOFFEE 2.40, cash\r\n")
            self.assertTrue(becomes_true(lambda: found(unit, "COF") == "COFFEE 2.40, cash\n"))
            with open(f"{unit.data}/serial/com3", "wb", buffering=0) as till:
                till.write(b"VOID 7.10\r\n")
            self.assertTrue(becomes_true(lambda: found(unit, "V?ID") == "VOID 7.10\n"))

            self.assertRegex(found(unit, "HEL", time=start - 600, textmode="timestamp"),
                             r"^\d\d/\d\d/\d\d\|\d\d:\d\d:\d\d\|00\|HELLO\n$")
            self.assertRegex(found(unit, "cash", textmode="event"),
                             r"^1, 0,COFFEE%202.40%2[cC]%20cash%0[aA], \d+, 0, ,exists, 1, 0, 0, 0\n$")
            self.assertEqual(found(unit, textmask=4), "VOID 7.10\n")
            self.assertEqual(found(unit, listlength=1), "HELLO\n")
            for nothing in ({"text": "NIX"}, {"time": start + 3600}, {"time": "1/2/2011|10:00:00", "range": 3600}):
                self.assertEqual(found(unit, **{"pattern": nothing.pop("text", "*")} | nothing), "No text found\n")

            self.assertTrue(becomes_true(lambda: b"Text: 0 : VOID 7.10\n" in curl(unit, "/display_pic.cgi?cam=3&fields=1")[1]))
            lines = subprocess.Popen(["curl", "-sN", f"http://127.0.0.1:{unit.port(80)}/imgtext.cgi?cam=1&updatetime=100"],
                                     stdout=subprocess.PIPE)
            with lines, lines.stdout:
                self.assertIn("Text: 1 : COFFEE 2.40, cash\n", "".join(lines.stdout.readline().decode() for _ in range(60)))
                lines.kill()
            self.assertTrue(becomes_true(lambda: listed(unit, "textmask=5")))
            self.assertEqual(listed(unit, "textmask=5"), [(3, "VOID 7.10", 64)])  # the alarm
            self.assertEqual(listed(unit, "text=coffee"), [(1, "COFFEE 2.40, cash", 64)])  # the line itself
            self.assertEqual(listed(unit, "textmask=1&excepstr1=O&excepop1=2&excepval1=5"), listed(unit, "text=coffee"))

            for options, account in (([], f"username=owner&password=pass&livecams={'f' * 16}&replaycams={'f' * 16}"),
                                     (["--digest", "-u", "owner:pass"], "username=guest&password=pass&replaycams=4")):
                curl(unit, "/useradmin.cgi", "-d", account + "&realm=Web&format=csv", *options)
            self.assertEqual(found(unit, "*", "--digest", "-u", "guest:pass"), "VOID 7.10\n")
            self.assertEqual(listed(unit, "text=coffee", "--digest", "-u", "guest:pass"), [])

    def test_survive_every_end_of_the_unit(self):
        with Unit() as unit:
            self.start(unit)
            said = []

            def say_more(count):
                lines = [f"{len(said) + i:06} {'x' * 92}\n" for i in range(count)]
                say(unit, "".join(lines))
                said.extend(lines)
                self.assertTrue(becomes_true(lambda: found(unit, lines[-1][:6]) == lines[-1]))

            say_more(10)
            self.assertTrue(becomes_true(lambda: lines_on_card(unit) == 10))
            unit.kill()
            unit.start()
            say_more(9000)  # so much that a partition takes it
            self.assertTrue(becomes_true(lambda: "exists" not in found(unit, "000000", textmode="event")))
            say_more(10)
            unit.stop()
            unit.start()
            say_more(10)
            self.assertTrue(becomes_true(lambda: found(unit) == "".join(said)))

    def test_write_over_no_recordings(self):
        """Whoever reaches the port of a till may say as much as he likes."""
        with Unit() as unit:
            self.start(unit)
            with again_and_again(lambda: say(unit, f"{'x' * 999}\n" * 1000)):
                self.assertTrue(becomes_true(lambda: "Texts: no partition takes those" in
                                             unit.console("type /logdrive/logs/log.txt")))
            self.assertLess(curl(unit, "/vparts.cgi?format=csv")[1].count(b"\n"), 8)


if __name__ == "__main__":
    unittest.main()
