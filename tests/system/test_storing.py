"""What the unit says of its recordings is so: when its disk goes, is missing or has damaged sectors."""

import ftplib
import io
import mmap
import os
import subprocess
import tempfile
import time
import unittest

from test_recorder import recorded, seconds_shown, value
from test_reports import MailServer
from test_web import free_space
from unit import CARD_VOLUME, NO_CAMERAS, PATIENCE, Unit, becomes_true, put

ONE_CAMERA = [*NO_CAMERAS[2:], "--camera", "1=test:160x120"]
DAY = 86400
TOO_SLOW = "This machine is too slow"  # for all pictures, which is no trouble of the disk


def record_little(unit):
    """What every machine has time for, or it would be told that there is more to record"""
    unit.console("svars global_rec_rate[0] 1")


def trouble(unit):
    return unit.console("svars record_trouble").split("record_trouble = ")[1].split("\r")[0]


def record_again(unit, cure):
    """Waits until the unit tells that this has ended its trouble, as it may have told of an earlier one."""
    goes_on = "Recording goes on."
    earlier = unit.output().count(goes_on)
    cure()
    unit.wait_line(goes_on, earlier + 1)


class Storing(unittest.TestCase):
    def test_a_disk_that_goes_is_told_and_its_return_too(self):
        with Unit("--movable-time", *ONE_CAMERA) as unit:
            record_little(unit)
            unit.control(f"time +{26 * 86400}")  # more milliseconds than 31 bits can count
            self.assertTrue(becomes_true(lambda: recorded(unit)))
            newest = recorded(unit)[-1][0]
            unit.control("disk 0 remove")
            unit.wait_line("Nothing is recorded: There is no disk.")
            self.assertEqual(trouble(unit), "There is no disk")
            shown = lambda state: becomes_true(lambda: f"record_indicator = {state}" in unit.console("svars record_indicator"))
            self.assertTrue(shown(0))  # what waits in memory isn't recorded yet
            record_again(unit, lambda: unit.control("disk 0 insert"))
            self.assertEqual(trouble(unit), "")
            self.assertTrue(shown(1))
            self.assertTrue(becomes_true(lambda: newest in dict(recorded(unit))))  # what it held is found again

    def test_a_disk_that_takes_no_writes_is_read_until_it_recovers(self):
        with Unit("--movable-time", *ONE_CAMERA) as unit:
            record_little(unit)
            self.assertTrue(becomes_true(lambda: recorded(unit)))
            first = recorded(unit)[0][0]
            unit.control("disk 0 remove")  # in use, as by a power cut
            unit.wait_line("Nothing is recorded: There is no disk.")
            with tempfile.NamedTemporaryFile() as nothing:  # and it has lost the list of its recordings
                subprocess.run(["mcopy", "-o", "-i", f"{unit.data}/disk0.img@@{CARD_VOLUME}", nothing.name,
                                "::/video/vidctrl.dat"], check=True)
            unit.control(f"disk 0 insert {2**31 - 1}")
            unit.wait_line("Nothing is recorded: The disk can't be written.")
            self.assertTrue(becomes_true(lambda: first in dict(recorded(unit))))
            unit.control("disk 0 fail-write 0")
            self.assertTrue(becomes_true(lambda: unit.control("time +10") and trouble(unit) == ""))
            self.assertTrue(becomes_true(lambda: len(recorded(unit)) > 1))
            self.assertEqual(recorded(unit)[0][0], first)

    def test_protection_outlasts_a_restart_and_a_clock_that_comes_back_wrong(self):
        with Unit("--movable-time", *ONE_CAMERA) as unit:
            record_little(unit)
            unit.console("svars max_prot_part_percent 100")

            def ends():
                """When the protection of each partition ends, by its beginning"""
                lines = unit.get("/vparts.cgi?format=csv")[2].decode().strip().split("\n")
                return {int(start): int(end) for _, start, _, end, *_ in (line.split(",") for line in lines if line)}

            def still_protected():
                unit.control("time +60")  # they are counted each minute
                return int(value(unit, "protected_partitions"))

            self.assertTrue(becomes_true(ends))
            now = int(time.time())
            until = now + 30 * DAY
            status = unit.get(f"/vparts.cgi?mode=protect&time=0&range={now + 3 * DAY}&expiry={until}")[0]
            self.assertEqual(status, 200)
            unit.control(f"clock +{60 * DAY}")
            unit.stop()
            unit.start()
            self.assertTrue(becomes_true(lambda: max(ends()) > until))  # by that clock
            self.assertEqual(set(ends().values()), {until})
            self.assertTrue(becomes_true(lambda: still_protected() == len(ends())))
            unit.control(f"time +{DAY}")  # nobody has put it right: it wasn't wrong
            self.assertTrue(becomes_true(lambda: still_protected() == 0))

    def test_a_blank_disk_is_not_called_missing(self):
        with tempfile.NamedTemporaryFile() as blank:
            blank.truncate(64 << 20)
            unit = Unit(*ONE_CAMERA)
            unit.disks = ["--disk", f"0={blank.name}", "--card", "{data}/card.img:128M"]
            with unit:
                record_little(unit)
                unit.wait_line("Nothing is recorded: The disk is unformatted, damaged or unmounted.")
                record_again(unit, lambda: self.assertIn("Formatted", unit.console("format dh0", "y")))

    def test_a_disk_that_may_not_hold_recordings_is_not_called_missing(self):
        with Unit() as unit:
            self.assertTrue(becomes_true(lambda: recorded(unit)))
            unit.get("/drv_alloc.cgi?table=drv&action=deallocate&mountpoint=/hdd0")
            unit.wait_line("Nothing is recorded: No disk is used for recordings.")

    def test_a_unit_that_stores_sound_alone_records(self):
        patience = 20  # seconds for a slow disk
        with Unit(*NO_CAMERAS, "--microphone", "1=tone") as unit:
            unit.console("svars aud_rec_mask[0] 1")
            self.assertTrue(becomes_true(lambda: any(last - first > patience + 3 for first, last in recorded(unit))))
            self.assertEqual(trouble(unit), "")
            self.assertNotIn("Nothing is recorded", unit.output())

    def test_a_memory_card_that_takes_no_more_writes_is_told(self):
        with Unit("--movable-time", *NO_CAMERAS) as unit, MailServer(unit.port(25)) as server:
            unit.console("svars smtp_dial_profile ETHER", "svars smtp_mail_server 127.0.0.1", "svars smtp_recipient a@x.org")
            unit.control(f"disk card fail-write {2**31 - 1}")
            unit.console("svars site_id Harbour")
            unit.wait_line("The memory card can't be written. Events and settings are lost at the next restart.")
            self.assertIn("card_trouble = The memory card can't be written", unit.console("svars card_trouble"))
            self.assertTrue(becomes_true(lambda: server.sessions and "QUIT" in server.sessions[0]))
            self.assertIn("Subject: Disk", server.sessions[0])
            unit.control("disk card fail-write 0")
            unit.console("svars site_id Depot")
            self.assertTrue(becomes_true(
                lambda: unit.control("time +60") and "The memory card can be written again." in unit.output()))
            unit.control("disk card remove")
            unit.wait_line("The memory card is missing.")
            unit.control("disk card insert")
            self.assertTrue(becomes_true(
                lambda: unit.control("time +60") and unit.output().count("The memory card can be written again.") == 2))

    def test_a_full_memory_card_is_told_and_forgets_no_alarm(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.console("svars smtp_dial_profile ETHER", "svars smtp_mail_server 127.0.0.1", "svars smtp_recipient a@x.org",
                         "svars smtp_enabled 2", "svars zone_base[0] 1", "svars alarm_mode[0] 24")
            unit.stop()
            for name, drive in ("Safe", "datadrive"), ("Door", "nvd0"):
                with self.subTest(drive):
                    if drive == "nvd0":  # as an older version leaves its card: without room for what waits
                        card = f"{unit.data}/card.img@@{CARD_VOLUME}"
                        subprocess.run(["mdeltree", "-i", card, "::/unsent"], check=True)
                    put(unit, {f"{name}.bin": bytes(free_space(unit))})
                    unit.start()
                    unit.wait_line("The memory card is full.")
                    unit.console(f"svars alarm_title[0] {name}")
                    unit.control("contact 1 closed")
                    self.assertTrue(becomes_true(lambda: name in unit.console(f"type /{drive}/unsent/mails.dat")))
                    unit.control("contact 1 open")
                    unit.control("power-cut")
                    unit.process.wait(PATIENCE)
                    with MailServer(unit.port(25)) as server:
                        unit.start()
                        self.assertTrue(becomes_true(lambda: name in str(server.sessions)))
                        self.assertTrue(becomes_true(lambda: name not in unit.console(f"type /{drive}/unsent/mails.dat")))
                        self.assertIn("power down", unit.console("svars restart_string"))
                    unit.stop()

    def test_a_data_folder_without_its_disk_gets_a_new_one(self):
        for disk in [], ["--disk", "0={data}/disk0.img:256M"]:
            unit = Unit()
            unit.disks = [*disk, "--card", "{data}/card.img:128M"]
            with unit, MailServer(unit.port(25)) as server:
                unit.console("svars smtp_dial_profile ETHER", "svars smtp_mail_server 127.0.0.1",
                             "svars smtp_recipient a@x.org")
                unit.stop()
                os.remove(f"{unit.data}/disk0.img")
                unit.start()
                self.assertIn("A new disk was made", unit.output())
                self.assertTrue(becomes_true(lambda: "A new disk was made" in str(server.sessions)))
                self.assertTrue(becomes_true(lambda: b"empty%20disk%20was%20made" in unit.get("/events.cgi?format=csv")[2]))
                self.assertTrue(becomes_true(lambda: "DIR00000" in unit.get("/vparts.cgi?listtype=0")[2].decode()))
                self.assertNotIn("can't be used", unit.output())

    def test_a_new_disk_has_partitions_by_its_size(self):
        for size, partition in ("3G", 10485760), ("70G", 52428800):
            unit = Unit(*NO_CAMERAS)
            unit.disks[1] = f"0={{data}}/disk0.img:{size}"
            with self.subTest(size), unit:
                self.assertTrue(becomes_true(
                    lambda: f"file_size={partition}" in unit.console("type /hdd0/video/realm.vidcfg.ini")))

    def test_damaged_sectors_cost_their_pictures_alone_and_stay_told(self):
        with Unit() as unit:
            self.assertTrue(becomes_true(lambda: recorded(unit)))
            with open(f"{unit.data}/disk0.img") as image, mmap.mmap(image.fileno(), 0, prot=mmap.PROT_READ) as disk:
                partition = disk.find(b"PAR\0") // 512
                behind = (partition + 4600) * 512  # what is written again can be read again
                self.assertTrue(becomes_true(lambda: any(disk[behind:behind + 4096])))
            self.assertTrue(becomes_true(lambda: recorded(unit)[0][1] - recorded(unit)[0][0] > 8))
            start, end = recorded(unit)[0]
            first = min(range(1, 5), key=lambda camera: abs(seconds_shown(unit, camera, start) - start))
            self.assertEqual(unit.control(f"disk 0 unreadable {partition + 600} 4000"), "ok")
            distances = [abs(seconds_shown(unit, first, moment) - moment) for moment in range(start, end)]
            self.assertLess(distances[0], 2)
            self.assertIn(max(distances), range(2, 100), distances)  # the nearest picture that is left, by its own time
            for _ in range(3):
                self.assertIn("Check result : 23", unit.console("drive check dh0"))  # there is a device error
            self.assertIn("(4000)", unit.console("drive smart dh0"))
            self.assertTrue(becomes_true(lambda: recorded(unit)[-1][1] > end + 1))
            self.assertIn(trouble(unit), ("", TOO_SLOW))

    def test_a_file_that_cant_be_read_is_refused_and_not_begun(self):
        with Unit(*NO_CAMERAS) as unit:
            plan = b"The gate opens at six. " * 400
            with ftplib.FTP() as ftp:
                ftp.connect("127.0.0.1", unit.port(21), PATIENCE)
                ftp.login()
                ftp.storbinary("STOR /hdd0/plan.txt", io.BytesIO(plan))
            with open(f"{unit.data}/disk0.img") as image, mmap.mmap(image.fileno(), 0, prot=mmap.PROT_READ) as disk:
                self.assertTrue(becomes_true(lambda: disk.find(plan) >= 0))
                sector = disk.find(plan) // 512
            self.assertEqual(unit.control(f"disk 0 unreadable {sector} 8"), "ok")
            self.assertEqual(unit.get("/hdd0/plan.txt")[0], 503)


if __name__ == "__main__":
    unittest.main()
