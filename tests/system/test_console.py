"""An operator on the console, and listeners of the settings."""

import contextlib
import http.client
import re
import socket
import subprocess
import time
import unittest

from unit import CARD_VOLUME, NO_CAMERAS, PATIENCE, Unit, again_and_again, becomes_true, receive_all, receive_until


# What modules tell that nobody wants to know yet
UNHEARD = {
    "bus keyboard",
    "bus tells local time",
    "bus tells the time",
}


def count_files(unit):
    return re.search(r"\d+ files", unit.console("dir /mdd0"))[0]


class Console(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.unit = cls.enterClassContext(Unit(*NO_CAMERAS))

    def test_speaks_telnet_before_the_greeting(self):
        with self.unit.connect(23) as session:
            greeting = receive_until(session, b"Welcome to the ")
        self.assertTrue(greeting.startswith(b"\xff\xfd\x18\xff\xfb\x01Welcome to the "), greeting)

    def test_somebody_hears_of_everything(self):
        notices = [line.split(": ") for line in self.unit.console("notices").splitlines() if ": " in line]
        self.assertGreater(len(notices), 20)
        self.assertLessEqual({name for name, listeners in notices if listeners == "nobody"}, UNHEARD)

    def test_shows_what_is_mounted_where(self):
        answer = self.unit.console("logical names", "mount list")
        self.assertRegex(answer, r"(?m)^/appdrive {7}/mdd0 {11}\r$")
        self.assertRegex(answer, r"(?m)^/MDD0 {11}FAT {13}DM0A {12}\r$")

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
        content = bytes(range(256)) * 10000
        with self.unit.connect(23) as session:
            session.sendall(b"app_load rdd0/upload.bin\r\n")
            receive_until(session, b"Waiting for ")
            session.sendall(content + b"!")
            self.assertIn("output 4", self.unit.console("mask 4"))  # other sessions go on
            session.shutdown(socket.SHUT_WR)
            answer = receive_all(session)
        self.assertIn(b"checksum %X" % (sum(content) & 0xFFFF), answer)

        # There is no room for a second one: what it would replace stays.
        answer = self.unit.console("copy /mdd0/index.html /rdd0/page", "copy /rdd0/upload.bin /rdd0/page", "dir /rdd0")
        self.assertIn("Error writing output file, No space left", answer)
        self.assertIn("2 files", answer)
        self.assertIn(f"{len(content):,}", answer)

    def test_a_broken_upload_leaves_the_old_file(self):
        self.unit.console("copy /mdd0/index.html /mdd0/plan")
        before = count_files(self.unit)
        for linger in b"\1\0\0\0\0\0\0\0", b"\0\0\0\0\0\0\0\0":  # it breaks off, or is ended
            with self.unit.connect(23) as session:
                session.sendall(b"app_load mdd0/plan\r\n")
                receive_until(session, b"Waiting for ")
                session.sendall(b"half")
                receive_until(session, b"Opening file")
                with again_and_again(lambda: session.sendall(b"half")):  # a pause would end the file
                    self.assertNotEqual(count_files(self.unit), before)
                session.setblocking(False)
                with contextlib.suppress(BlockingIOError):
                    session.recv(1 << 16)  # what is unread would break it off, too
                session.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, linger)
            self.assertTrue(becomes_true(lambda: count_files(self.unit) == before))
            self.assertIn("<!DOCTYPE html>", self.unit.console("type /mdd0/plan"))

    def test_keeps_settings_and_files_over_a_power_cut(self):
        with Unit(*NO_CAMERAS) as unit:
            answer = unit.console("mkdir /appdrive/new", "copy /appdrive/frm_data/safevars.sfm /appdrive/new",
                                  "svars user_type old\"man", 'svars c_title[3] a","b', "svars port1_baud 9600")
            self.assertIn("safevars.sfm: Permission denied", answer)

            def are_saved():  # the spare copy follows once the settings, and all that came before them, will last
                spare = subprocess.run(["mtype", "-i", f"{unit.data}/card.img@@{CARD_VOLUME}", "::/frm_data/master.sfm"],
                                       capture_output=True).stdout
                return all(value in spare for value in (b"old%22man", b"a%22,%22b", b"baudrate[0]=9600"))

            self.assertTrue(becomes_true(are_saved))
            unit.control("power-cut")
            unit.process.wait(PATIENCE)
            unit.start()
            answer = unit.console("svars user_type", "svars c_title[3]", "svars c_title[4]", "svars baudrate[0]",
                                  "dir /appdrive")
            for line in 'user_type = old"man', 'c_title[3] = a","b', "c_title[4] = Camera 5", "baudrate[0] = 9600":
                self.assertIn(line + "\r", answer)
            self.assertRegex(answer, r"<DIR> +new\r")

            unit.console("svars site_id Harbour", "factory", "y")
            answer = unit.console("svars site_id", "svars port1_baud")
            self.assertIn("site_id = \r", answer)
            self.assertIn("port1_baud = 115200\r", answer)

    def test_takes_connections_again_after_a_shortage_of_memory(self):
        def answers():
            try:
                return self.unit.get("/variable.cgi?variable=workgroup")[0] == 200
            except (http.client.HTTPException, ConnectionError):
                return False

        usual = re.search(r"daemon_min_free_heap = (\d+)", self.unit.console("svars daemon_min_free_heap"))[1]
        with self.unit.connect(23) as session:
            receive_until(session, b"> ")
            session.sendall(b"svars daemon_min_free_heap 4294967295\r\n")
            self.assertTrue(becomes_true(lambda: not answers()))
            session.sendall(f"svars daemon_min_free_heap {usual}\r\n".encode())
            self.assertTrue(becomes_true(answers))

    def test_tells_listeners_of_changes(self):
        with self.unit.connect(5202) as listener:
            self.assertNotIn(b"password", receive_until(listener, b"workgroup="))
            self.unit.console("svars workgroup heron")
            receive_until(listener, b"workgroup=heron\r\n")


if __name__ == "__main__":
    unittest.main()
