"""The unit's drives as network drives, used by an ordinary client."""

import os
import pathlib
import socket
import subprocess
import tempfile
import unittest

from test_network import NameAndAddressServer
from test_web import free_space
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, enter_own_network, put

SHARE = "[share]\nname = {}\ncomment =\npath = {}\npermission = {}\nflags = create\n"
USERS = """[global]
mode = user
[user]
name = Ann
password = se:cret ä
groups = office
[user]
name = ben
password = pw
groups = staff
[group]
name = office
shares = card:rw films:rw drop:rw
[group]
name = staff
shares = films:ro drop:wo
""" + SHARE.format("card", "/mdd0", "rw") + SHARE.format("films", "/mdd0/films", "rw") + \
    SHARE.format("drop", "/mdd0/drop", "rw")
ANN, BEN = "Ann%se:cret ä", "ben%pw"


class DrivesTest(unittest.TestCase):
    def setUp(self):
        self.folder = self.enterContext(tempfile.TemporaryDirectory())

    def serve(self, settings, *options, encoding="utf-8"):
        self.unit = self.enterContext(Unit(*NO_CAMERAS, *options))
        self.unit.stop()
        put(self.unit, {"etc/smbconf.ini": settings.encode(encoding)})
        self.unit.start()
        if "There are no network drives" in self.unit.output():
            self.skipTest(self.unit.output())

    def arguments(self, share, user, port=445):
        return ["smbclient", "-s", "/dev/null", "-t", str(PATIENCE), "-p", str(self.unit.port(port)),
                f"//{self.unit.address}/{share}", *(["-U", user] if user else ["-N"])]

    def client(self, share, user, *commands, port=445):
        return subprocess.run([*self.arguments(share, user, port), "-c", ";".join(commands)], cwd=self.folder,
                              stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True).stdout

    def file(self, name):
        return pathlib.Path(self.folder, name)


class NetworkDrives(DrivesTest):
    def test_everybody_does_what_he_may(self):
        self.serve(USERS)
        film = os.urandom(5_000_000)
        self.file("film").write_bytes(film)
        self.file("short").write_bytes(b"short")
        self.client("films", ANN, "put film Film.mpg", "get film.MPG back")
        self.assertEqual(self.file("back").read_bytes(), film)
        self.assertIn("Film.mpg", self.unit.console("DIR /mdd0/films"))

        self.assertIn("Film.mpg", self.client("films", BEN, "ls"))
        for command in ("put short", "put short Film.mpg", "del Film.mpg", "rename Film.mpg x", "mkdir x"):
            self.assertIn("NT_STATUS_ACCESS_DENIED", self.client("films", BEN, command), command)

        self.client("drop", BEN, "put film letter", "put short letter")
        self.assertNotIn("letter", self.client("drop", BEN, "ls"))
        self.assertIn("NT_STATUS_ACCESS_DENIED", self.client("drop", BEN, "get letter x"))
        self.client("drop", ANN, "get letter")
        self.assertEqual(self.file("letter").read_bytes(), b"short")

        self.assertIn("NT_STATUS_ACCESS_DENIED", self.client("card", BEN, "ls"))
        self.assertIn("NT_STATUS_LOGON_FAILURE", self.client("films", "ben%wrong", "ls"))
        for stranger in ("cid%pw", ""):
            self.assertRegex(self.client("films", stranger, "ls"), "NT_STATUS_(LOGON_FAILURE|ACCESS_DENIED)")

        for command in ("get etc/smbconf.ini x", "get ETC/USER.DB x", "rename etc/smbconf.ini x", "rename etc x"):
            self.assertIn("NT_STATUS_ACCESS_DENIED", self.client("card", ANN, command), command)
        self.client("card", ANN, "mkdir new", "put short new/a", "put film new/b", "rename new/a new/b -f",
                    "rename new old", "get old/b c", "del old/b", "rmdir old")
        self.assertEqual(self.file("c").read_bytes(), b"short")
        self.assertNotIn("old", self.client("card", ANN, "ls"))

        self.client("card", ANN, "put short note.js")  # as long as the unit is everybody's
        self.unit.get("/useradmin.cgi?realm=Web&username=owner&password=pass&livecams=ffffffffffffffff")
        for command in ("put short frame.js", "put short qnc\\default.c", "put short etc/daemons.ini", "rename a.txt new.html",
                        "del note.js", "rename LOGS old", "del dbase/alarm.dbf", "rename a.txt text/a.txt"):
            self.assertIn("NT_STATUS_ACCESS_DENIED", self.client("card", ANN, "put short a.txt", command), command)
        self.assertIn("a.txt", self.client("card", ANN, "ls"))

    def test_strangers_leave_room_for_others(self):
        self.serve(USERS)
        for _ in range(60):
            stranger = self.enterContext(
                socket.create_connection((self.unit.address, self.unit.port(445)), PATIENCE, ("127.0.0.2", 0)))
            stranger.sendall(b"\0")
        self.assertTrue(becomes_true(lambda: self.processes("sbin/smbd").count(b"\n") >= 50))
        self.assertIn("blocks available", self.client("films", BEN, "ls"))

    def test_a_drive_has_a_password_or_none(self):
        self.serve(SHARE.format("open", "/mdd0/open", "rw") + SHARE.format("Closed", "/mdd0/closed", "ro") +
                   "password = keyé\n", encoding="latin-1")
        self.assertIn("blocks available", self.client("open", "", "ls"))
        self.assertIn("blocks available", self.client("open", "stranger%x", "ls"))
        self.assertIn("blocks available", self.client("closed", "closed%keyé", "ls"))
        for user in ("", "stranger%x", "closed%", "closed%x", "clo!sed%x"):
            self.assertIn("NT_STATUS_", self.client("closed", user, "ls"), user)

        listing = [*self.arguments("", ""), "-L", self.unit.address]
        self.assertTrue(becomes_true(lambda: b"Closed" in subprocess.run(listing, capture_output=True).stdout))
        ports = subprocess.run(["ss", "-ltunp"], capture_output=True, check=True).stdout
        for process in self.processes().split():  # only the unit listens, at its own address
            self.assertNotIn(b"pid=%s," % process, ports)

    def test_who_fills_the_card_leaves_the_unit_its_room(self):
        self.serve(USERS)
        self.unit.stop()
        put(self.unit, {"much": bytes(free_space(self.unit) - (3 << 20))})
        self.unit.start()
        self.file("more").write_bytes(bytes(200_000))
        self.file("most").write_bytes(bytes(8_000_000))
        answers = self.client("card", ANN, "put most", *(f"put more {number}" for number in range(20)))
        self.assertIn("NT_STATUS_DISK_FULL", answers)
        self.unit.stop()
        self.assertGreater(free_space(self.unit), 1 << 19)  # of the megabyte that is the unit's own

    def processes(self, name=""):
        return subprocess.run(["pgrep", "-f", f"{name} .*{self.unit.data}/smb/"], capture_output=True).stdout

    def test_nothing_stays_of_lost_clients_and_units(self):
        self.serve(USERS)
        client = subprocess.Popen(self.arguments("card", ANN), stdin=subprocess.PIPE, stdout=subprocess.DEVNULL)
        self.assertTrue(becomes_true(lambda: self.processes("sbin/smbd")))
        client.kill()
        client.wait()
        client.stdin.close()
        self.assertTrue(becomes_true(lambda: not self.processes("sbin/smbd")))

        with subprocess.Popen(self.arguments("card", ANN), stdin=subprocess.PIPE, stdout=subprocess.DEVNULL):
            self.assertTrue(becomes_true(lambda: self.processes("sbin/smbd")))
            self.unit.kill()
            self.assertTrue(becomes_true(lambda: not self.processes()))
        self.unit.start()
        self.assertIn("blocks available", self.client("card", ANN, "ls"))

    def test_a_unit_that_can_offer_none_goes_on(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.stop()
            put(unit, {"etc/smbconf.ini": USERS.encode()})
            pathlib.Path(unit.data, "smb").write_text("in the way")
            unit.start()
            self.assertEqual(unit.output().count("There are no network drives"), 1)
            self.assertEqual(unit.get("/")[0], 200)


class OwnNetwork(DrivesTest):
    @classmethod
    def setUpClass(cls):
        enter_own_network()

    def test_the_unit_is_found_by_its_name(self):
        self.serve(SHARE.format("films", "/mdd0/films", "rw"), "--own-network", "unit0")
        with NameAndAddressServer("10.9.0.1", "10.9.0.20"):
            self.unit.wait_line("The unit is at http://10.9.0.20/")
            self.unit.address = "10.9.0.20"
            look_up = ["nmblookup", "-s", "/dev/null", "-B", "10.9.0.255", "KWV#1e"]
            self.assertTrue(becomes_true(lambda: b"10.9.0.20 KWV<1e>" in subprocess.run(
                look_up, capture_output=True).stdout))
            names = subprocess.run(["nmblookup", "-s", "/dev/null", "-A", "10.9.0.20"], capture_output=True).stdout
            self.assertIn(b"*SMBSERVER      <20>", names)
            for port in (139, 445):
                self.assertIn("blocks available", self.client("films", "", "ls", port=port))
