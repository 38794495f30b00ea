"""Whoever may not reach the unit doesn't, and the rules outlive a start only when they were kept."""

import ftplib
import socket
import unittest

from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, eventually


OPEN = "firewall_open_ip[0] 127.0.0.11/29"


class Firewall(unittest.TestCase):
    def reaches(self, unit, source):
        with socket.socket() as client:
            client.settimeout(PATIENCE)
            client.bind((source, 0))
            client.connect(("127.0.0.1", unit.port(80)))
            client.sendall(b"GET / HTTP/1.0\r\n\r\n")
            try:
                return client.recv(12).startswith(b"HTTP/1.")
            except ConnectionResetError:
                return False

    def test_rules_last_when_they_are_kept(self):
        with Unit(*NO_CAMERAS) as unit:
            self.assertTrue(self.reaches(unit, "127.0.0.2"))
            unit.console(f"svars {OPEN}")
            self.assertFalse(self.reaches(unit, "127.0.0.2"))
            self.assertTrue(self.reaches(unit, "127.0.0.14"))
            report = unit.console("FIREWALL", "FIREWALL LOG")
            self.assertIn("127.0.0.8 / 255.255.255.248", report)
            self.assertIn("UTC: rejecting IP address 127.0.0.2", report)

            unit.stop()
            unit.start()
            self.assertTrue(self.reaches(unit, "127.0.0.2"))
            unit.console(f"svars {OPEN}", "svars firewall_save_settings 1")
            saved = "/variable.cgi?variable=firewall_save_settings"
            self.assertTrue(becomes_true(lambda: unit.get(saved)[2] == b"0"))
            unit.stop()
            unit.start()
            self.assertFalse(self.reaches(unit, "127.0.0.2"))
            self.assertTrue(self.reaches(unit, "127.0.0.14"))

            unit.console("default", "y", "y")
            unit.stop()
            unit.start()
            self.assertTrue(self.reaches(unit, "127.0.0.2"))

    def test_passive_ftp_opens_a_port_for_a_moment(self):
        with Unit(*NO_CAMERAS) as unit, ftplib.FTP(timeout=PATIENCE, source_address=("127.0.0.2", 0)) as client:
            unit.console("svars firewall_tcp_min[0] 21", "svars firewall_tcp_max[0] 21")
            self.assertFalse(self.reaches(unit, "127.0.0.2"))
            client.connect("127.0.0.1", unit.port(21))
            client.login()
            self.assertIn("etc", client.nlst())
            eventually(lambda: self.assertRegex(unit.console("FIREWALL LOG"),
                                                r"UTC: opening TCP port (\d+)\r\n.* UTC: closing TCP port \1\r\n"))
