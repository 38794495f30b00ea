"""Recordings on their way to servers and drives, with what goes wrong there."""

import contextlib
import ftplib
import hashlib
import io
import pathlib
import re
import socket
import subprocess
import tempfile
import threading
import time
import unittest
import urllib.parse

from test_recorder import recorded, seconds_shown
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, make_usb_drive, receive_all

NOBODY = 122  # listens there
ENDED, RUNS, WAITS = "3", "2", "1"
DONE, INCOMPLETE, NO_DRIVE, NO_SERVER, FULL, NO_FOLDER, CUT, ABORTED, DISK_AWAY = 0, 2, 3, 8, 9, 10, 13, 14, 16


class Server:
    def __init__(self, folder):
        self.folder = pathlib.Path(folder)
        self.process = subprocess.Popen(["/usr/bin/python3", "ftpserver.py", folder], text=True,
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self.port = int(self.process.stdout.readline())

    def say(self, command):
        self.process.stdin.write(command + "\n")
        self.process.stdin.flush()
        self.process.stdout.readline()

    def files(self, pattern):
        return sorted(self.folder.rglob(pattern))

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.process.kill()
        self.process.communicate()


class ArchiveTest(unittest.TestCase):
    options = ()

    @classmethod
    def setUpClass(cls):
        cls.unit = cls.enterClassContext(Unit(*cls.options))
        cls.folder = cls.enterClassContext(tempfile.TemporaryDirectory())
        cls.server = cls.enterClassContext(Server(cls.folder))
        cls.unit.console("svars ftp_server 127.0.0.1", f"svars ftp_srv_port {cls.server.port}", "svars ftp_username op",
                         "svars ftp_password pw", "svars ftp_poll 2")
        assert becomes_true(lambda: cls.ask(request="check").startswith("MANARCH:0"))
        assert becomes_true(cls.has_recorded)
        cls.ids = iter(range(1, 1000))

    @classmethod
    def has_recorded(cls):
        """A busy machine may have no time for some seconds."""
        begin = int(time.time()) - 4
        cls.recorded_from = begin + 1  # the first picture may be that late
        return recorded(cls.unit) and begin <= seconds_shown(cls.unit, 1, begin) <= begin + 1

    def setUp(self):
        self.server.say("well")
        for file in self.server.files("*.PAR"):  # or it needn't go again
            file.unlink()

    def pass_time(self):
        """Between two looks at what is waited for"""

    @classmethod
    def ask(cls, **arguments):
        return cls.unit.get("/manual_archive.cgi?" + urllib.parse.urlencode(arguments))[2].decode()

    # A stretch that has pictures, of camera 1 alone unless told otherwise: the request's number
    def archive(self, cameras="0x1-0x0", end=None, **options):
        end = end or self.recorded_from + 2
        self.assertTrue(becomes_true(lambda: time.time() > end + 2))
        number = next(self.ids)
        wish = {"request": "archive", "id": number, "ranges": f"{self.recorded_from}-{end}-{cameras}"}
        self.assertTrue(becomes_true(lambda: self.pass_time() or self.ask(**wish, **options) == "MANARCH:0:0:0:0:OK\r\n"))
        return number

    def state(self, number):
        _, code, state, result, *_ = self.ask(request="id_progress", id=number).split(":")
        self.assertEqual(code, "2")
        return state, int(result)

    def wait_for(self, number, state, result):
        self.assertTrue(becomes_true(lambda: self.pass_time() or self.state(number) == (state, result)), self.state(number))

    def drop(self, number):
        """What waits for a drive: not in the moments in which the unit looks whether it has come."""
        self.assertTrue(becomes_true(lambda: "Aborted" in self.ask(request="abort", id=number)))

    def add_event(self, start=None):
        query = {"event_name": "Door", "start_time": start or self.recorded_from, "duration": 1, "camera": 1, "archive": 1}
        return int(self.unit.get("/eventadd.cgi?" + urllib.parse.urlencode(query))[2])

    def event(self, name="Door"):
        return self.unit.console("DATABASE").split(name)[-1]


class ToServer(ArchiveTest):
    def sums(self):
        return "".join(log.read_text() for log in self.server.files("archive*.txt"))

    def expect_whole(self, pattern):
        for file in self.server.files(pattern):
            self.assertIn(hashlib.sha256(file.read_bytes()).hexdigest().upper(), self.sums())

    def test_events_of_the_database(self):
        self.assertTrue(becomes_true(lambda: time.time() > self.recorded_from + 4))
        self.add_event()
        self.assertIn("Awaiting archive", self.event())
        self.server.say("full 10000")
        self.unit.console("ARCHFTP")
        self.assertTrue(becomes_true(lambda: f"{0x200000 | FULL}" in self.unit.console("svars arch_status")))
        self.assertIn("Awaiting archive", self.event())
        self.assertTrue(becomes_true(lambda: not self.server.files("video/*.PAR")))  # the next attempt may have begun one

        self.server.say("well")  # it goes on by itself
        self.assertTrue(becomes_true(lambda: "Archived at" in self.event()))
        self.assertTrue(self.server.files("video/*.PAR"))
        self.expect_whole("video/*.PAR")
        viewer = self.unit.get("/viewer.html")[2]
        self.assertTrue(becomes_true(lambda: [page.read_bytes() for page in self.server.files("viewer.html")] == [viewer]))
        self.assertTrue(any(file.read_text().startswith("Event, ") for file in self.server.files("req*.txt")))

    def test_what_follows_an_alarm_goes_with_it(self):
        self.wait_for(self.archive(end=int(time.time())), ENDED, DONE)  # later pictures are in another partition
        last = lambda: recorded(self.unit)[-2:]
        self.assertTrue(becomes_true(lambda: len(last()) == 2 and last()[1][0] >= last()[0][1] and last()[1][1] > last()[1][0]))
        (_, end), _ = last()
        self.add_event(end - 2)
        self.assertTrue(becomes_true(lambda: time.time() > end + 11))
        self.unit.console("ARCHFTP")
        self.assertTrue(becomes_true(lambda: "Archived at" in self.event()))
        self.assertGreater(len(self.server.files("video/*.PAR")), 1)

    def test_a_server_that_hangs_up_in_a_file(self):
        self.server.say("gone 10000")
        number = self.archive()
        self.wait_for(number, ENDED, DONE)
        self.assertTrue(self.server.files("USER/*/*.PAR"))
        self.expect_whole("USER/*/*.PAR")  # the part that came first has gone

    def test_a_server_that_keeps_less_than_it_gets(self):
        for failure, result in ("broken", FULL), ("cut", CUT):  # some say no more of a full disk
            with self.subTest(failure):
                self.server.say(f"{failure} 10000")
                number = self.archive()
                self.wait_for(number, WAITS, result)
                self.server.say("well")
                self.wait_for(number, ENDED, DONE)
                self.expect_whole("USER/*/*.PAR")

    def test_a_refused_file_leaves_the_earlier_one(self):
        self.wait_for(self.archive(), ENDED, DONE)
        earlier = self.server.folder / "LOGS/request.txt"
        earlier.parent.mkdir()
        earlier.write_text("of yesterday")
        self.server.say("refused 0")
        self.unit.console("svars ftp_user_local_folder /logdrive/logs", "svars ftp_user_remote_folder LOGS",
                          "svars ftp_data_options 2", "ARCHFTP")
        self.addCleanup(self.unit.console, "svars ftp_data_options 0")
        self.assertTrue(becomes_true(lambda: f"{0x200000 | NO_FOLDER}" in self.unit.console("svars arch_status")))
        self.assertEqual(earlier.read_text(), "of yesterday")

    def test_what_is_deleted_here_replaces_nothing_there(self):
        folder = self.server.folder / "DAYS"
        folder.mkdir()
        (folder / "day.txt").write_text("of yesterday")
        self.unit.console("MKDIR /datadrive/days", "COPY /logdrive/logs/log.txt /datadrive/days/day.txt",
                          "svars ftp_user_local_folder /datadrive/days", "svars ftp_user_remote_folder DAYS",
                          "svars ftp_data_options 10", "ARCHFTP")
        self.addCleanup(self.unit.console, "svars ftp_data_options 0")
        self.assertTrue(becomes_true(lambda: "day.txt" not in self.unit.console("DIR /datadrive/days")))
        self.assertEqual(len(list(folder.iterdir())), 2)
        self.assertEqual((folder / "day.txt").read_text(), "of yesterday")

    def test_what_is_written_while_it_is_sent_goes_with_the_next_archive(self):
        self.unit.console("MKDIR /datadrive/grows", "COPY /logdrive/logs/log.txt /datadrive/grows/day.txt",
                          "svars ftp_user_local_folder /datadrive/grows", "svars ftp_user_remote_folder GROWS",
                          "svars ftp_data_options 10")
        self.addCleanup(self.unit.console, "svars ftp_data_options 0")
        self.server.say("stuck 0")
        self.unit.console("ARCHFTP")
        self.assertTrue(becomes_true(lambda: self.server.files("GROWS/*")))
        with ftplib.FTP() as ftp:
            ftp.connect("127.0.0.1", self.unit.port(21), PATIENCE)
            ftp.login()
            ftp.storbinary("APPE /datadrive/grows/day.txt", io.BytesIO(b"written meanwhile"))
        self.server.say("well")
        self.assertTrue(becomes_true(lambda: self.unit.console("ARCHFTP") and any(
            b"written meanwhile" in file.read_bytes() for file in self.server.files("GROWS/*"))))

    def test_the_recorder_writes_less_only_meanwhile(self):
        self.unit.console("svars forced_override_enable 1", "svars ftp_rec_override 1",
                          f"svars forced_override {int(time.time()) + 1000}")
        self.addCleanup(self.unit.console, "svars ftp_rec_override 0", "svars forced_override 0")
        self.wait_for(self.archive(), ENDED, DONE)
        self.assertTrue(becomes_true(lambda: re.search(r"forced_override = 0\b", self.unit.console("svars forced_override"))))

    def test_a_copy_can_be_stopped(self):
        before = self.server.files("USER/*/*.PAR")
        self.server.say("stuck 0")
        number = self.archive()
        self.assertTrue(becomes_true(lambda: self.state(number)[0] == RUNS))
        self.assertIn("Aborted", self.ask(request="abort", id=number))
        self.server.say("well")
        self.wait_for(number, ENDED, ABORTED)
        self.wait_for(self.archive(), ENDED, DONE)  # the unit looks for work again
        self.assertEqual(self.state(number), (ENDED, ABORTED))
        copies = [file.read_bytes() for file in self.server.files("USER/*/*.PAR") if file not in before]
        self.assertEqual(len(copies), len(set(copies)))  # nothing went twice

    def test_an_impatient_server_gets_nothing_twice(self):
        self.wait_for(self.archive(), ENDED, DONE)  # later pictures are in another partition
        before = self.server.files("USER/*/*.PAR")
        self.server.say("unproven 0")
        number = self.archive(end=int(time.time()) + 2)
        self.wait_for(number, WAITS, NO_FOLDER)
        self.server.say("impatient 0")
        self.wait_for(number, ENDED, DONE)
        copies = [file.read_bytes() for file in self.server.files("USER/*/*.PAR") if file not in before]
        self.assertEqual(len(copies), len(set(copies)))

    def test_a_waiting_request_can_be_dropped(self):
        number = self.archive(destination="drive")
        self.assertTrue(becomes_true(lambda: self.state(number)[0] == WAITS))
        self.drop(number)
        self.wait_for(self.archive(), ENDED, DONE)  # the unit looks for work again
        self.assertEqual(self.state(number)[0], "0")


class ToDrive(ArchiveTest):
    def test_it_goes_on_when_the_drive_comes(self):
        number = self.archive(destination="drive", cameras="0xffffffff-0xffffffff")
        self.assertTrue(becomes_true(lambda: self.state(number)[0] == WAITS))
        drive = pathlib.Path(self.unit.data, "stick.img")
        make_usb_drive(drive)
        drive.rename(pathlib.Path(self.unit.data, "plugged", "stick.img"))
        self.wait_for(number, ENDED, DONE)
        listing = subprocess.run(["mdir", "-/", "-b", "-i", f"{self.unit.data}/plugged/stick.img@@{2048 * 512}", "::"],
                                 capture_output=True, text=True, check=True).stdout
        self.assertTrue(re.search(r"arch/dload/events/USER/USER_\d+_\d+/VID\d+\.PAR", listing), listing)


    def test_a_wish_outlives_a_power_cut(self):
        self.assertTrue(becomes_true(lambda: time.time() > self.recorded_from + 4))
        self.add_event()
        waits = lambda: self.unit.get("/variable.cgi?variable=arch_waiting")[2].decode()
        kept = lambda: "drive" in self.unit.console("TYPE /datadrive/unsent/archives.dat").split("archives.dat")[-1]
        self.unit.stop()  # which saves the settings
        self.unit.start()
        self.unit.console("ARCHDRV")
        self.assertTrue(becomes_true(kept))
        self.unit.kill()
        self.unit.start()
        self.assertTrue(becomes_true(lambda: re.fullmatch(rf"0,2,1,{NO_DRIVE},0,0", waits())))
        self.assertTrue(becomes_true(lambda: "Forgotten" in self.ask(request="forget", destination="drive")))
        self.assertEqual(waits(), "")
        self.assertTrue(becomes_true(lambda: not kept()))

    def test_a_wish_with_a_number_is_not_forgotten(self):
        number = self.archive(destination="drive")
        wish = {"request": "archive", "id": 0, "ranges": f"{self.recorded_from}-{self.recorded_from + 1}-0x2-0x0",
                "destination": "drive"}
        self.assertTrue(becomes_true(lambda: "OK" in self.ask(**wish)))  # not while the first one is tried
        self.assertTrue(becomes_true(lambda: "Forgotten" in self.ask(request="forget", destination="drive")))
        self.assertIn(self.state(number)[0], (WAITS, RUNS))
        self.wait_for(self.archive(), ENDED, DONE)  # the unit looks for work again
        waits = lambda: self.unit.get("/variable.cgi?variable=arch_waiting")[2].decode()
        self.assertTrue(becomes_true(lambda: re.fullmatch(rf"{number},2,1,{NO_DRIVE},\d+,\d+", waits())), waits())
        self.drop(number)


class ToDisc(ArchiveTest):
    def setUp(self):
        self.unit.control("disc blank dvd")

    def test_any_computer_reads_it(self):
        number = self.archive(destination="cd", eject="yes")
        self.wait_for(number, ENDED, DONE)
        (disc,) = pathlib.Path(self.unit.data, "discs").glob(f"*({number:08}).iso")
        folder = self.enterContext(tempfile.TemporaryDirectory())
        listing = subprocess.run(["isoinfo", "-f", "-i", disc], capture_output=True, text=True, check=True).stdout
        self.assertIn("/VIEWER.HTML;1", listing)
        subprocess.run(["7z", "x", f"-o{folder}", disc], check=True, stdout=subprocess.DEVNULL)
        (log,) = pathlib.Path(folder).rglob("ARCHIVE.TXT")
        (partition,) = pathlib.Path(folder).rglob("VID*.PAR")
        self.assertIn(hashlib.sha256(partition.read_bytes()).hexdigest().upper(), log.read_text())

        # A disc that is put in again is a folder like others, until something takes it away.
        self.assertEqual(self.unit.control(f"disc insert {disc}"), "ok")
        self.assertIn("VIEWER.HTML", self.unit.console("MOUNT CD0 /disc ISO9660", "DIR /disc"))
        self.unit.control("disc remove")
        self.assertIn("No medium", self.unit.console("TYPE /disc/viewer.html"))
        self.unit.console("UMOUNT /disc")

    def test_a_disc_that_can_not_be_read_back_counts_for_nothing(self):
        self.unit.control("disc blank cd-rw")
        self.unit.control("disc scratch 40")  # within the first files
        number = self.archive(destination="cd")
        self.wait_for(number, WAITS, 7)
        self.unit.control("disc blank cd")  # it goes on with another one
        self.wait_for(number, ENDED, DONE)

    def test_nobody_gets_the_disc_while_it_is_written(self):
        number = self.archive(destination="cd", cameras="0xffffffff-0xffffffff")
        state = WAITS
        while state != ENDED:
            self.ask(request="cdeject")
            state, result = self.state(number)
            self.assertEqual(result, DONE)
        self.wait_for(self.archive(destination="cd"), ENDED, DONE)  # the next one is in the tray

    def test_only_blank_discs_are_written(self):
        taken = pathlib.Path(self.unit.data, "taken.iso")
        taken.write_bytes(b"x" * 100_000)
        self.unit.control(f"disc insert {taken}")
        number = self.archive(destination="cd")
        self.wait_for(number, WAITS, 5)
        self.assertEqual(taken.read_bytes(), b"x" * 100_000)
        self.ask(request="abort", id=number)


class AfterTheLastPicture(ArchiveTest):
    options = ("--movable-time", *NO_CAMERAS, "--camera", "1=test")

    def test_events_go_though_their_recording_stays_open(self):
        self.assertTrue(becomes_true(lambda: time.time() > self.recorded_from + 4))
        self.add_event()
        self.unit.control("camera 1 none")
        self.unit.console("svars ftp_timed 0")

        def goes_later():
            self.unit.control("time +120")
            return "Archived at" in self.event()

        self.assertTrue(becomes_true(goes_later))

    def test_alarms_of_a_camera_that_fails_hold_no_copies_back(self):
        self.assertTrue(becomes_true(lambda: time.time() > self.recorded_from + 4))
        self.add_event()
        self.unit.control("camera 1 none")
        self.addCleanup(self.unit.control, "camera 1 test")

        def raise_alarm():
            self.unit.control("time +5")
            self.add_event(int(re.search(r"= (\d+)", self.unit.console("svars current_julian"))[1]))

        raise_alarm()
        self.unit.console("ARCHFTP")
        self.assertTrue(becomes_true(lambda: raise_alarm() or self.server.files("video/*.PAR")))

    def test_a_clock_that_was_ahead_holds_no_event_back(self):
        for days, how in (1, "ARCHFTP"), (2, "svars ftp_timed 0"):
            with self.subTest(how):
                ahead = int(time.time()) + 86400 * days
                self.unit.console("svars ftp_timed 3", f"svars current_julian {ahead}")
                self.assertTrue(becomes_true(lambda: any(end > ahead + 3 for _, end in recorded(self.unit))))
                self.add_event(ahead + 1)
                self.unit.console(f"svars current_julian {int(time.time())}", how)
                self.assertTrue(becomes_true(lambda: self.unit.control("time +10") and "Archived at" in self.event()))


class OnTwoDisks(ArchiveTest):
    @classmethod
    def setUpClass(cls):
        other = cls.enterClassContext(tempfile.NamedTemporaryFile())
        other.truncate(128 << 20)
        cls.options = "--disk", f"1={other.name}"
        super().setUpClass()
        cls.unit.get("/disks.cgi?action=prepare&disk=DH1")
        assert becomes_true(lambda: cls.use("allocate&auto_create=true", "/hdd1"))

    @classmethod
    def use(cls, action, drive):
        """The unit restarts then."""
        answer = cls.unit.get(f"/drv_alloc.cgi?table=drv&action={action}&mountpoint={drive}")[2]
        if answer.strip() == b"1":
            cls.unit.stop()
            cls.unit.start()
            return becomes_true(lambda: recorded(cls.unit) and cls.ask(request="check").startswith("MANARCH:0"))

    def test_a_stretch_waits_for_the_disk_that_may_hold_the_rest(self):
        begin = recorded(self.unit)[-1][1]
        self.assertTrue(becomes_true(lambda: recorded(self.unit)[-1][1] > begin + 6))
        self.unit.control("disk 0 remove")
        on_other = lambda: next((start for start, end in recorded(self.unit) if start > begin and end > start + 4), 0)
        self.assertTrue(becomes_true(on_other))
        change = on_other()
        for comes_back in True, False:
            with self.subTest(comes_back=comes_back):
                self.unit.control("disk 0 remove")
                self.assertTrue(becomes_true(lambda: recorded(self.unit)[0][0] >= change))
                type(self).recorded_from = begin
                number = self.archive(end=change + 1)
                self.wait_for(number, WAITS, DISK_AWAY)
                copies = self.server.files("USER/*/*.PAR")  # several when the recorder began anew on the other disk
                self.assertTrue(copies)
                self.assertIn("*** Error", "".join(log.read_text() for log in self.server.files("archive*.txt")))

                asked = time.time()
                self.assertTrue(becomes_true(lambda: time.time() > asked + 1))  # folders are named by their second
                type(self).recorded_from = change + 1  # nobody waits behind it
                self.wait_for(self.archive(), ENDED, DONE)
                self.assertEqual(self.state(number), (WAITS, DISK_AWAY))
                if comes_back:
                    self.add_event(begin + 1)
                    disk = pathlib.Path(self.unit.data, "disk0.img")
                    self.unit.stop()
                    self.unit.disks[1] = "0={data}/disk0.img"  # which isn't made anew
                    away = disk.rename(disk.with_suffix(".away"))
                    self.unit.start()
                    self.unit.console("ARCHFTP")
                    waits = lambda: self.unit.get("/variable.cgi?variable=arch_waiting")[2].decode()
                    self.assertTrue(becomes_true(lambda: f"0,0,1,{DISK_AWAY},0,0" in waits()), waits())
                    self.wait_for(number, WAITS, DISK_AWAY)
                    self.assertEqual(sorted(copies[0].parent.glob("*.PAR")), copies)  # nothing went twice
                    away.rename(disk)
                    self.assertTrue(becomes_true(lambda: "Archived at" in self.event()))
                else:  # the owner gives it up
                    self.assertTrue(self.use("deallocate", "/hdd0"))
                self.wait_for(number, ENDED, DONE if comes_back else INCOMPLETE)
                self.assertTrue(len(list(copies[0].parent.glob("*.PAR"))) > len(copies) or not comes_back)
                self.setUp()
        self.unit.stop()
        self.unit.start()
        self.assertTrue(becomes_true(lambda: self.ask(request="check").startswith("MANARCH:0")))
        self.assertEqual(self.state(number), (ENDED, INCOMPLETE))


class StatusReports(ArchiveTest):
    options = ("--movable-time", *NO_CAMERAS, "--camera", "1=test")

    def test_the_server_at_home_hears_how_the_unit_is_and_gets_its_events(self):
        with ftplib.FTP() as ftp:
            ftp.connect("127.0.0.1", self.unit.port(21), PATIENCE)
            ftp.login()
            ftp.storbinary("STOR /appdrive/etc/status.ini", io.BytesIO(b"{my_home=Depot}\r\nsite_id\r\n"))
        self.assertTrue(becomes_true(lambda: time.time() > self.recorded_from + 4))
        self.add_event()
        with socket.create_server(("127.0.0.1", 0)) as home:
            home.settimeout(PATIENCE)
            self.unit.console("svars site_id Van 7", "svars ftp_server_home Harbour", "svars ftp_health_frequency 100000",
                              f"svars ftp_telnet_port {home.getsockname()[1]}")
            for moment in time.time() + 3600, time.time():  # a clock that was ahead delays no report
                self.unit.console(f"svars current_julian {int(moment)}", "ARCHFTP")
                with home.accept()[0] as report:
                    self.assertEqual(receive_all(report), b"1 events to download\r\nsite_id = Van 7\r\n")
        self.assertIn("Awaiting archive", self.event())
        self.unit.console("svars ftp_server_home depot", "ARCHFTP")
        self.assertTrue(becomes_true(lambda: "Archived at" in self.event()))


class DeadServer(ArchiveTest):
    """A server that can't be reached is tried for half a minute, which needn't be waited for."""
    options = ("--movable-time",)

    def pass_time(self):
        self.unit.control("time +1")

    def test_a_request_waits_for_its_server(self):
        self.unit.console(f"svars ftp_srv_port {self.unit.port(NOBODY)}")
        number = self.archive()
        self.wait_for(number, RUNS, NO_SERVER)
        self.wait_for(number, WAITS, NO_SERVER)
        self.unit.console(f"svars ftp_srv_port {self.server.port}")
        self.wait_for(number, ENDED, DONE)

    def test_nobody_waits_behind_a_dead_server(self):
        self.unit.console(f"svars ftp_srv_port {self.unit.port(NOBODY)}")
        self.addCleanup(self.unit.console, "svars ftp_poll 2", f"svars ftp_srv_port {self.server.port}")
        self.archive()
        self.add_event()
        self.unit.console("svars ftp_poll 0", "ARCHFTP", "ARCHDRV")  # both for the server are always due
        waits = lambda: self.unit.get("/variable.cgi?variable=arch_waiting")[2].decode()
        self.assertTrue(becomes_true(lambda: self.pass_time() or re.search(rf"\b0,2,1,{NO_DRIVE},", waits())), waits())
        self.ask(request="forget", destination="drive")

    def test_a_wish_is_tried_though_the_attempt_before_it_fails(self):
        self.assertTrue(becomes_true(lambda: time.time() > self.recorded_from + 4))
        self.add_event()
        attempts = []

        def hang_up(listener):
            with contextlib.suppress(OSError):  # until it is closed
                while True:
                    listener.accept()[0].close()
                    attempts.append(1)

        listener = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        threading.Thread(target=hang_up, args=[listener], daemon=True).start()
        self.unit.console("svars ftp_poll 10000", f"svars ftp_srv_port {listener.getsockname()[1]}", "ARCHFTP")
        self.addCleanup(self.unit.console, "svars ftp_poll 2", f"svars ftp_srv_port {self.server.port}")
        self.assertTrue(becomes_true(lambda: attempts))
        self.unit.console("ARCHFTP")
        self.assertTrue(becomes_true(lambda: self.pass_time() or len(attempts) > 3))


class LatePictures(ArchiveTest):
    options = ("--camera", "1=test", *NO_CAMERAS[2:])

    def setUp(self):
        super().setUp()
        begin = time.time()  # the test before closed a recording, and the late pictures shall belong to one that is open
        self.assertTrue(becomes_true(lambda: recorded(self.unit)[-1][1] > begin))
        self.unit.control("camera 1 none")
        self.assertTrue(becomes_true(lambda: time.time() > recorded(self.unit)[-1][1] + 4))

    def pictures_come(self):
        time.sleep(3)  # for which the archive has to wait
        self.assertFalse(self.server.files("*.PAR"))
        self.unit.control("camera 1 test")

    def test_an_event_waits_for_them(self):
        self.add_event(int(time.time()) - 2)
        self.unit.console("ARCHFTP")
        self.pictures_come()
        self.assertTrue(becomes_true(lambda: "Archived at" in self.event()))

    def test_a_stretch_waits_for_them(self):
        now = int(time.time())
        wish = {"request": "archive", "id": next(self.ids), "ranges": f"{self.recorded_from}-{now}-0x1-0x0"}
        self.assertEqual(self.ask(**wish), "MANARCH:0:0:0:0:OK\r\n")
        self.pictures_come()
        self.wait_for(wish["id"], ENDED, DONE)


class Requests(ArchiveTest):
    def test_answers(self):
        self.assertTrue(becomes_true(lambda: "In Progress 0" in self.ask(request="progress")))
        for query, answer in [
                ({"destination": 7}, "MANARCH:3:0:0:0:Destination 7 unknown\n"),
                ({"request": "archive"}, "MANARCH:5:0:0:0:Invalid request archive\r\n"),
                ({"request": "archive", "ranges": "20-10-0x1-0x0,5-6-0x0-0x0"},
                 "MANARCH:5:0:0:0:Invalid request archive\r\n"),
                ({"request": "abort"}, "MANARCH:6:0:0:0: No current archive to abort.\r\n"),
                ({"request": "progress"}, "MANARCH:1:0:0:0:In Progress 0, id 0, percent 0\r\n")]:
            self.assertEqual(self.ask(**query), answer)
        clip = f"{self.recorded_from}-{self.recorded_from + 1}-0x1-0x0"  # the page copies nothing that takes no room
        self.assertIn("USED 1 MB", self.ask(request="check", ranges=clip))

    def test_a_broken_copy_costs_no_good_one_elsewhere(self):
        self.assertTrue(becomes_true(lambda: time.time() > self.recorded_from + 4))
        self.add_event()
        self.unit.console("ARCHFTP")
        self.assertTrue(becomes_true(lambda: "Archived at" in self.event()))
        before = {file: file.read_bytes() for file in self.server.files("video/*.PAR")}
        with Server(self.enterContext(tempfile.TemporaryDirectory())) as other:
            other.say("dead 10000")
            self.add_event()
            self.unit.console(f"svars ftp_srv_port {other.port}", "ARCHFTP")
            self.assertTrue(becomes_true(lambda: f"{0x200000 | NO_SERVER}" in self.unit.console("svars arch_status")))
        self.unit.console(f"svars ftp_srv_port {self.server.port}")
        self.assertTrue(becomes_true(lambda: "Awaiting archive" not in self.unit.console("DATABASE")))
        for file, contents in before.items():
            self.assertEqual(file.read_bytes(), contents)

    def test_a_stretch_waits_for_the_disk_that_holds_it(self):
        self.unit.console(f"svars ftp_srv_port {self.unit.port(NOBODY)}")
        number = self.archive()
        self.unit.control("disk 0 remove")
        self.assertTrue(becomes_true(lambda: self.unit.get("/vparts.cgi?format=csv")[2].strip() == b""))
        self.unit.console(f"svars ftp_srv_port {self.server.port}")
        self.wait_for(number, WAITS, DISK_AWAY)
        self.unit.control("disk 0 insert")
        self.wait_for(number, ENDED, DONE)

    def test_results_outlive_a_restart(self):
        number = self.archive()
        self.wait_for(number, ENDED, DONE)
        self.unit.stop()
        self.unit.start()
        self.assertTrue(becomes_true(lambda: not self.ask(request="id_progress", id=number).startswith("MANARCH:8")))
        self.assertEqual(self.state(number), (ENDED, DONE))

    def test_no_two_write_to_the_same_folder(self):
        numbers = [self.archive(destination="drive") for _ in range(3)]  # all at once, and no drive is there
        names = re.findall(r"USER_\d+_\d+", self.unit.console("USER EVENTS"))
        self.assertEqual(len(set(names[-3:])), 3, names)
        for number in numbers:
            self.drop(number)

    def test_what_is_still_to_come_is_left_out(self):
        self.assertTrue(becomes_true(lambda: time.time() > self.recorded_from + 4))
        self.unit.console("svars ftp_poll 10000")  # what is recorded at this moment goes with the first attempt
        self.addCleanup(self.unit.console, "svars ftp_poll 2")
        wish = {"request": "archive", "id": next(self.ids), "ranges": f"{self.recorded_from}-{2 ** 31 - 1}-0x1-0x0"}
        self.assertTrue(becomes_true(lambda: self.ask(**wish) == "MANARCH:0:0:0:0:OK\r\n"))
        self.wait_for(wish["id"], ENDED, DONE)
        *_, seconds = re.findall(r"\(\+(\d+) Seconds\)", self.unit.console("USER EVENTS"))
        self.assertLess(int(seconds), 10000)

    def test_the_time_of_the_daily_archive(self):
        self.assertIn("ftp_schedule = 60", self.unit.console("svars ftp_schedule 0"))
        self.assertIn("ftp_schedule = 86340", self.unit.console("svars ftp_schedule 90000"))


if __name__ == "__main__":
    unittest.main()
