"""An operator on the console, and listeners of the settings."""

import socket
import time
import unittest

from unit import Unit


class Console(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.unit = Unit().start()

    @classmethod
    def tearDownClass(cls):
        cls.unit.stop()

    def test_speaks_telnet_before_the_greeting(self):
        with self.unit.connect(23) as session:
            time.sleep(1)
            greeting = session.recv(200)
        self.assertTrue(greeting.startswith(b"\xff\xfd\x18\xff\xfb\x01Welcome to the "), greeting)

    def test_sends_a_long_listing_whole_to_a_slow_client(self):
        expected = self.unit.console("svars").count("\r\n")
        with socket.socket() as session:
            session.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 2048)
            session.connect(("127.0.0.1", self.unit.port(23)))
            session.sendall(b"svars\r\nquit\r\n")
            time.sleep(2)  # meanwhile others are served
            self.assertIn("output 1-3", self.unit.console("mask 1,2,3"))
            lines = 0
            while piece := session.recv(1024):
                lines += piece.count(b"\n")
        self.assertEqual(lines, expected)

    def test_uploads_a_file(self):
        content = bytes(range(256)) * 400
        with self.unit.connect(23) as session:
            session.sendall(b"app_load upload.bin\r\n")
            time.sleep(0.5)
            session.sendall(content + b"!")
            time.sleep(0.2)
            self.assertIn("output 4", self.unit.console("mask 4"))  # other sessions go on
            session.shutdown(socket.SHUT_WR)
            answer = b""
            while piece := session.recv(4096):
                answer += piece
        self.assertIn(b"checksum %X" % (sum(content) & 0xFFFF), answer)
        self.assertIn(f"{len(content):,}", self.unit.console("dir /appdrive/upload.bin"))

    def test_keeps_settings_and_files_over_a_power_cut(self):
        with Unit() as unit:
            answer = unit.console("svars user_type old\"man", "mkdir /appdrive/new", "copy /appdrive/frm_data/safevars.sfm /appdrive/new")
            self.assertIn("safevars.sfm: Permission denied", answer)
            time.sleep(3)
            unit.control("power-cut")
            unit.process.wait(10)
            unit.start()
            answer = unit.console("svars user_type", "dir /appdrive")
            self.assertIn('user_type = old"man', answer)
            self.assertIn("<DIR>", answer)

    def test_tells_listeners_of_changes(self):
        with self.unit.connect(5202) as listener:
            text = b""
            while b"workgroup=" not in text:
                text += listener.recv(65536)
            self.assertNotIn(b"password", text)
            self.unit.console("svars workgroup heron")
            started = time.monotonic()
            while b"workgroup=heron\r\n" not in text:
                text += listener.recv(65536)
            self.assertLess(time.monotonic() - started, 5)


if __name__ == "__main__":
    unittest.main()
