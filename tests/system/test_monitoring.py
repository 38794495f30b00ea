"""What monitoring systems are told, and who may ask."""

import re
import select
import socket
import subprocess
import unittest

from unit import NO_CAMERAS, Unit, becomes_true

OWN = ".1.3.6.1.4.1.32473"
NAME = ".1.3.6.1.2.1.1.5.0"


def question(word, number):
    """Asks for the unit's name."""
    def field(kind, content):
        return bytes([kind, len(content)]) + content
    asked = field(0x30, field(0x30, field(6, bytes([0x2B, 6, 1, 2, 1, 1, 5, 0])) + field(5, b"")))
    request = field(0xA0, field(2, bytes([number])) + 2 * field(2, b"\0") + asked)
    return field(0x30, field(2, b"\1") + field(4, word) + request)


class Monitoring(unittest.TestCase):
    def ask(self, tool, *words, community="watcher", retries=30):
        command = [tool, "-v2c", "-c", community, "-t", "2", "-r", str(retries), "-Oqn",
                   f"127.0.0.1:{self.unit.port(161)}", *words]
        return subprocess.run(command, capture_output=True, text=True, env={"MIBS": "", "PATH": "/usr/bin:/bin"})

    def test_who_guesses_learns_nothing(self):
        with Unit(*NO_CAMERAS) as unit, socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as guesser:
            unit.console("svars snmp_community watcher")
            guesser.connect(("127.0.0.1", unit.port(161)))

            def is_open():  # a closed port says so at once
                try:
                    guesser.send(question(b"public", 1))
                    return not select.select([guesser], [], [], 0.5)[0]
                except ConnectionRefusedError:
                    return False
            self.assertTrue(becomes_true(is_open))

            def hears(number):
                guesser.send(question(b"watcher", number))
                return select.select([guesser], [], [], 0.5)[0]

            for _ in range(100):
                guesser.send(question(b"public", 1))
            guesser.send(question(b"watcher", 1))  # right, but nobody knows
            self.assertTrue(becomes_true(lambda: hears(2)))
            self.assertIn(b"\2\1\2\2\1\0\2\1\0", guesser.recv(1000))  # to the second question

    def test_only_who_names_the_community_gets_answers(self):
        with Unit() as self.unit:
            self.assertIn("Timeout", self.ask("snmpget", NAME, community="", retries=0).stderr)
            self.unit.console("svars snmp_community watcher")
            self.assertIn("Timeout", self.ask("snmpget", NAME, community="public", retries=0).stderr)
            self.assertIn(self.unit.product.upper(), self.ask("snmpget", ".1.3.6.1.2.1.1.1.0").stdout)
            self.assertIn("noAccess", self.ask("snmpset", NAME, "s", "mine").stderr)

            walk = self.ask("snmpwalk", OWN)
            self.assertEqual((walk.returncode, walk.stderr), (0, ""))
            values = dict(line.split(" ", 1) for line in walk.stdout.splitlines() if line.startswith(OWN))
            self.assertEqual((values[OWN + ".1.1.2.0"], values[OWN + ".3.1.2.0"]), ('"heap"', '"Alarms"'))
            self.assertIn('"DH0"', values.values())

            alarms = (OWN + ".3.1.3.0", OWN + ".3.1.7.0")  # of inputs and of zones
            self.assertEqual([values[alarm] for alarm in alarms], ["0", "0"])
            self.unit.console("svars zone_base[0] 1", "svars alarm_mode[0] 16")
            self.unit.control("contact 1 closed")
            self.assertTrue(becomes_true(lambda: not re.search(" 0$", self.ask("snmpget", *alarms).stdout, re.M)))

            failures = OWN + ".3.2.3.0"  # of cameras; one may fail by itself on a busy machine
            self.unit.control("camera 2 none")
            self.assertTrue(becomes_true(
                lambda: int(self.ask("snmpget", failures).stdout.split()[1]) > int(values[failures])))
            self.assertTrue(becomes_true(lambda: '"00000002"' in self.ask("snmpget", OWN + ".3.2.5.0").stdout))

            switch = OWN + ".2.100.4.0"
            self.assertIn("wrongType", self.ask("snmpset", switch, "s", "on").stderr)
            self.assertEqual(self.ask("snmpset", switch, "i", "0").returncode, 0)
