import contextlib
import ftplib
import io
import os
import socket
import subprocess
import unittest
import urllib.parse

from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, put, receive_all, receive_until


class FtpTest(unittest.TestCase):
    def log_in(self, unit, user="op", password="pw"):
        client = self.enterContext(ftplib.FTP())
        client.connect("127.0.0.1", unit.port(21), PATIENCE)
        client.login(user, password)
        return client


def refusal(call, *arguments):
    try:
        return call(*arguments)
    except ftplib.Error as error:
        return str(error)


def break_off(data):
    """At once, and not as one ends a file"""
    data.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, b"\1\0\0\0\0\0\0\0")
    data.close()


def read(client, path):
    content = io.BytesIO()
    client.retrbinary("RETR " + path, content.write)
    return content.getvalue()


class Server(FtpTest):
    @classmethod
    def setUpClass(cls):
        cls.unit = cls.enterClassContext(Unit())

    def test_answers_before_the_login(self):
        with self.unit.connect(21) as client:
            client.sendall(b"PASS x\r\nLIST\r\nabor\r\nACCT x\r\nFOO\r\nPORT\r\nnoop\r\n" + b"X" * 5000 +
                           b"\r\nQUIT\r\n")
            self.assertEqual(receive_all(client).decode().split("\r\n"), [
                "220  KWV FTP SERVER READY TYPE HELP FOR HELP ",
                "503 Bad sequence of commands.",
                "530 Not logged in.",
                "502 Command not implemented.",
                "202 Command not implemented, superfluous at this site.",
                "502 Command not implemented.",
                "501 Syntax error in parameters or arguments.",
                "200 Command okay.",
                "500 Syntax error, command unrecognized or malformed",
                "221 Service closing control connection. Bye...", ""])

    def test_a_page_in_a_browser_commands_nothing(self):
        with self.unit.connect(21) as client:
            client.sendall(b"POST /" + b"a" * 1200 + b" HTTP/1.1\r\nUSER op\r\nPASS pw\r\nMKD posted\r\nQUIT\r\n")
            with contextlib.suppress(ConnectionResetError):
                receive_all(client)
        self.assertNotIn("posted", self.log_in(self.unit).nlst())

    def test_files_go_in_and_out(self):
        content = os.urandom(1_000_000)
        url = f"ftp://127.0.0.1:{self.unit.port(21)}/film.bin"
        for mode in ([], ["-P", "-"]):
            subprocess.run(["curl", "-sS", *mode, "-T", "-", url], input=content, check=True)
            self.assertEqual(subprocess.run(["curl", "-sS", *mode, url], capture_output=True).stdout, content)

    def test_names_with_blanks_mean_no_other_file(self):
        client = self.log_in(self.unit)
        for name in "my", "my file":
            client.storbinary("STOR " + name, io.BytesIO(name.encode()))
        self.assertEqual(read(client, "my file"), b"my file")
        client.delete("my file")
        self.assertEqual(read(client, "my"), b"my")
        client.delete("my")

    def test_data_goes_to_the_client_alone(self):
        client = self.log_in(self.unit)
        with socket.create_server(("127.0.0.1", 0)) as listener:
            port = listener.getsockname()[1]
            client.sendcmd(f"PORT 10,0,0,9,{port >> 8},{port & 255}")
            client.putcmd("NLST")
            data, _ = listener.accept()
            with data:
                self.assertIn(b"etc\r\n", receive_all(data))
            client.putcmd("NLST")  # the port was for the first one alone
            self.assertEqual([client.getmultiline()[:3] for _ in range(4)], ["150", "226", "150", "425"])
        self.assertEqual(refusal(client.sendcmd, "PORT 10,0,0,9,256,1")[:3], "504")

        client.putcmd("PASV")
        address = ftplib.parse227(client.getresp())
        with socket.create_connection(address, PATIENCE, ("127.0.0.2", 0)) as stranger:
            self.assertEqual(stranger.recv(1), b"")
        with socket.create_connection(address, PATIENCE) as data:
            client.putcmd("NLST")
            self.assertIn(b"etc\r\n", receive_all(data))
        self.assertEqual(client.getmultiline()[:3] + client.getmultiline()[:3], "150226")

    def test_secrets_stay(self):
        client = self.log_in(self.unit)
        client.cwd("etc")
        client.storbinary("STOR PROFILES", io.BytesIO(b"secret"))
        for command in ("RETR PROFILES", "RETR ../frm_data/x", "RNFR PROFILES", "RNFR /mdd0/etc"):
            self.assertEqual(refusal(client.sendcmd, command),
                             "550 Requested action not taken - permission denied")
        self.assertEqual(refusal(client.storbinary, "STOR /device/DH0", io.BytesIO(bytes(512)))[:3], "550")

    def test_a_broken_upload_leaves_the_old_file(self):
        client = self.log_in(self.unit)
        client.mkd("own")  # where the unit itself puts nothing
        client.cwd("own")
        client.storbinary("STOR kept", io.BytesIO(b"old"))
        client.sendcmd("PORT 127,0,0,1,0,1")  # where nobody listens
        self.assertEqual(refusal(client.voidcmd, "STOR kept")[:3], "150")
        self.assertEqual(refusal(client.voidresp)[:3], "425")
        for end in break_off, lambda data: None:  # as a line that falls silent
            data = client.transfercmd("STOR kept")
            data.sendall(b"new")
            end(data)
            self.assertEqual(refusal(client.voidresp)[:3], "552")
            data.close()
            self.assertEqual(read(client, "kept"), b"old")
        self.assertEqual(client.nlst(), ["kept"])
        for data_ends_first in False, True:  # so ends a program that is killed, or gives up
            ended = self.log_in(self.unit)
            data = ended.transfercmd("STOR own/kept")
            data.sendall(b"new")
            self.assertTrue(becomes_true(lambda: len(client.nlst()) == 2))
            first, second = (data, ended) if data_ends_first else (ended, data)
            first.close()
            client.voidcmd("NOOP")
            second.close()
            self.assertTrue(becomes_true(lambda: client.nlst() == ["kept"]))
            self.assertEqual(read(client, "kept"), b"old")

    def test_an_interrupted_upload_leaves_the_old_file(self):
        client = self.log_in(self.unit)
        client.storbinary("STOR plan", io.BytesIO(b"old"))
        for interrupt, lines, answers, kept in ((b"", b"NOOP\r\nabor\r\n", ["552", "200", "502"], b"old"),
                                                (b"\xff\xf4\xff\xf2", b"ABOR\r\n", ["552", "502"], b"old"),
                                                (b"", b"NOOP\r\n", ["226", "200"], b"new")):  # it keeps a line open
            with self.subTest(lines):
                data = client.transfercmd("STOR plan")
                data.sendall(b"new")
                client.sock.send(interrupt, socket.MSG_OOB)
                client.sock.sendall(lines)
                data.close()
                self.assertEqual([refusal(client.getresp)[:3] for _ in answers], answers)
                self.assertEqual(read(client, "plan"), kept)

    def test_a_broken_download_is_no_success(self):
        client = self.log_in(self.unit)
        client.storbinary("STOR long", io.BytesIO(bytes(16 << 20)))
        break_off(client.transfercmd("RETR long"))
        self.assertEqual(refusal(client.voidresp)[:3], "552")

    def test_renames_what_was_named(self):
        client = self.log_in(self.unit)
        client.mkd("one")
        client.mkd("two")
        client.storbinary("STOR one/a", io.BytesIO(b"a"))
        client.cwd("one")
        client.sendcmd("RNFR a")
        client.cwd("../two")
        client.voidcmd("RNTO b")
        self.assertEqual(read(client, "b"), b"a")
        client.cwd("/")  # the drive's root, from which some clients go on
        self.assertEqual([read(client, name) for name in ("two/b", "/two/b")], [b"a", b"a"])
        self.assertEqual(refusal(client.sendcmd, "RNTO b")[:3], "503")

    def test_the_console_has_a_client(self):
        self.log_in(self.unit).storbinary("STOR there", io.BytesIO(b"\r\nbytes\n"))
        answer = self.unit.console("ftp", "open localhost op pw", "get there /mdd0/here", "put /mdd0/here again",
                                   "ls", "put /mdd0/etc/PROFILES x", "get one", "bye")
        self.assertEqual(read(self.log_in(self.unit), "again"), b"\r\nbytes\n")
        self.assertIn("\r\nagain\r\n", answer)
        self.assertIn("/mdd0/etc/PROFILES: Permission denied", answer)
        self.assertIn("Two arguments required \r\n", answer)

    def test_pictures_go_onto_a_server(self):
        client = self.log_in(self.unit)
        client.mkd("web")  # a part of the way is there already
        settings = {"server": "localhost", "username": "op", "password": "pw", "dir": "web\\cams", "file": "yard",
                    "interval": 3600, "mask[0]": 0b101, "enable": 1}
        for name, value in settings.items():
            self.unit.get("/settings.frm?" + urllib.parse.urlencode({f"webcam_{name}": value}))
        names = lambda: refusal(client.nlst, "web/cams")
        state = "/variable.cgi?variable=webcam_state"
        self.assertTrue(becomes_true(lambda: self.unit.get(state)[2] == b"Works"))
        self.assertEqual(names(), ["yard01.jpg"])  # one each time
        self.unit.get(f"/settings.frm?webcam_interval=1&webcam_server=localhost:{self.unit.port(21)}")
        self.assertTrue(becomes_true(lambda: names() == ["yard01.jpg", "yard03.jpg"]), names())
        self.assertTrue(read(client, "web/cams/yard03.jpg").startswith(b"\xff\xd8"))
        self.unit.get("/settings.frm?webcam_enable=0")
        self.assertTrue(becomes_true(lambda: self.unit.get(state)[2] == b""))


class Crowd(unittest.TestCase):
    def test_who_only_waits_makes_room(self):
        with Unit(*NO_CAMERAS) as unit, contextlib.ExitStack() as clients:
            unit.console("svars daemon_max_server_threads 4")
            unit.get("/useradmin.cgi?realm=FTP&username=op&password=pw&format=csv")
            for _ in range(8):
                client = clients.enter_context(unit.connect(21))
                client.sendall(b"USER op\r\nPASS pw\r\nPASV\r\n")
                receive_until(client, b"227")
            self.assertEqual(unit.get("/")[0], 200)
            unit.console("svars daemon_max_server_threads 16")
            client = clients.enter_context(unit.connect(21))
            client.sendall(b"USER op\r\nPASS pw\r\n")
            receive_until(client, b"230")
            for _ in range(32):  # strangers before those who have logged in
                receive_until(clients.enter_context(unit.connect(21)), b"220")
            client.sendall(b"NOOP\r\n")
            receive_until(client, b"200")

    def test_who_does_not_log_in_goes(self):
        with Unit(*NO_CAMERAS, "--movable-time") as unit, unit.connect(21) as client:
            receive_until(client, b"220")
            unit.control("time +60")
            with contextlib.suppress(ConnectionError):  # it may be sent away before its command comes
                client.sendall(b"NOOP\r\n")
                receive_all(client)


class Accounts(FtpTest):
    def test_users_reach_their_folders_only(self):
        with Unit(*NO_CAMERAS) as unit:
            client = self.log_in(unit)
            client.mkd("pub")
            client.mkd("pub/in")
            client.storbinary("STOR pub/a", io.BytesIO(b"a"))
            unit.stop()
            put(unit, {"etc/USERS.INI": b"[FTP]\r\npath=mdd0/pub -r\r\npath=mdd0/pub/in -rw\r\nop=my secret\r\n"})
            unit.start()
            self.assertEqual(refusal(self.log_in, unit, "op", "my")[:3], "530")
            client = self.log_in(unit, "op", "my secret")
            self.assertEqual(client.pwd(), "/mdd0/pub")
            self.assertEqual(read(client, "a"), b"a")
            client.storbinary("STOR in/b", io.BytesIO(b"b"))
            for command in ("RETR /mdd0/pub/../etc/USER.DB", "CWD /mdd0/pub/..", "CDUP", "RNFR a", "DELE a",
                            "NLST /", "SIZE ../index.html"):
                self.assertEqual(refusal(client.sendcmd, command),
                                 "550 Requested action not taken - permission denied", command)
            client.sendcmd("RNFR in/b")
            self.assertEqual(refusal(client.sendcmd, "RNTO b")[:3], "550")
            self.assertEqual(client.nlst("in"), ["b"])
            client.sendcmd("USER somebody")
            self.assertEqual(refusal(client.pwd)[:3], "530")


if __name__ == "__main__":
    unittest.main()
