"""Texts of tills and other devices: shown in pictures, stored beside them, and found again."""

import re
import socket
import time
import unittest
import urllib.parse

from test_web import curl
from unit import PATIENCE, Unit, becomes_true, put, receive_until

DAEMONS = b"""[till]
port=9001
path=/tool/spipe/text00
input_format=text
delim=10
total_field_size=1000
persistent=1
"""


def found(unit, pattern="*", **arguments):
    query = urllib.parse.urlencode({"text": pattern, "listlength": 100000} | arguments)
    status, body = curl(unit, f"/display_text.cgi?{query}")
    assert status == 200, status
    return body.decode()


def say(unit, port, text):
    with socket.create_connection(("127.0.0.1", unit.offset + port), PATIENCE) as till:
        till.sendall(text)


def records(unit):
    return becomes_true(lambda: curl(unit, "/vparts.cgi?format=csv")[1])


class Texts(unittest.TestCase):
    def test_a_till_over_tcp(self):
        with Unit() as unit:
            unit.stop()
            put(unit, {"etc/daemons.ini": DAEMONS})
            unit.start()
            self.assertTrue(records(unit))
            say(unit, 9001, b"HELLO\nCOFFEE 2.40\r\n")
            self.assertTrue(becomes_true(lambda: found(unit, "COF") == "COFFEE 2.40\n"))
            self.assertRegex(found(unit, "HEL", textmode="timestamp"), r"^\d\d/\d\d/\d\d\|\d\d:\d\d:\d\d\|00\|HELLO\n$")
            self.assertEqual(found(unit, "NIX"), "No text found\n")


if __name__ == "__main__":
    unittest.main()
