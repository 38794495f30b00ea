"""The unit's drives from outside: images on the host, the console, and a person at the bays."""

import os
import re
import shutil
import subprocess
import tempfile
import time
import unittest

from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, receive_until


class Drives(unittest.TestCase):
    def test_new_images_are_disks_as_any_pc_reads_them(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.stop()
            table = subprocess.run(["sfdisk", "-d", f"{unit.data}/disk0.img"], capture_output=True, text=True)
            self.assertIn("start=        2048,", table.stdout)
            self.assertIn("type=c, bootable", table.stdout)
            volume = f"{unit.data}/card.img@@{2048 * 512}"
            folder = subprocess.run(["mdir", "-i", volume, "::/"], capture_output=True, text=True)
            self.assertIn("KWV000_000", folder.stdout)

    def test_a_person_pulls_plugs_and_breaks_disks(self):
        with Unit() as unit:
            mounted = lambda drive: f"/{drive.upper()} " in unit.console("mount")
            self.assertTrue(mounted("hdd0"), unit.console("mount"))
            self.assertEqual(unit.control("disk 0 remove"), "ok")
            self.assertTrue(becomes_true(lambda: not mounted("hdd0")))
            self.assertEqual(unit.control("disk 0 insert"), "ok")
            self.assertTrue(becomes_true(lambda: mounted("hdd0")))

            stick = f"{unit.data}/stick.img"
            with open(stick, "wb") as file:
                file.truncate(8 << 20)
            subprocess.run(["mkfs.fat", stick], check=True, stdout=subprocess.DEVNULL)
            os.makedirs(f"{unit.data}/plugged", exist_ok=True)
            open(f"{unit.data}/plugged/note", "w").close()
            with unit.connect(80) as page:  # which is open meanwhile
                page.sendall(b"GET /notify.cgi?svars=disk_string HTTP/1.0\r\n\r\n")
                receive_until(page, b"disk_string=")
                shutil.move(stick, f"{unit.data}/plugged/stick.img")
                receive_until(page, b"udd0")
            self.assertTrue(mounted("udd0"))
            unit.wait_line("note is too small for a disk")
            with open(f"{unit.data}/large", "wb") as file:
                file.truncate(3 << 40)
            shutil.move(f"{unit.data}/large", f"{unit.data}/plugged/large")
            unit.wait_line("large is larger than 2 TiB")
            os.remove(f"{unit.data}/plugged/stick.img")
            self.assertTrue(becomes_true(lambda: not mounted("udd0")))

            self.assertEqual(unit.control("disk 0 failing 1"), "ok")
            self.assertIn("Check result : 15", unit.console("drive check dh0"))
            self.assertTrue(becomes_true(lambda: ": DH0 expected to fail" in unit.console("svars last_critical_warning")))
            self.assertNotIn("stick.img", unit.output())
            for told_once in "note is too small for a disk", "large is larger than":
                self.assertEqual(unit.output().count(told_once), 1)

    def test_a_unit_without_its_disk_image_gets_a_new_one(self):
        unit = Unit(*NO_CAMERAS)
        unit.disks = []
        with unit:
            image = f"{unit.data}/disk0.img"
            third = shutil.disk_usage(unit.data).free / 3 / 2**30
            self.assertAlmostEqual(os.path.getsize(image) / 2**30, min(max(third, 4), 32), delta=2)
            self.assertLess(os.stat(image).st_blocks * 512, 1 << 30)
            unit.stop()
            os.remove(image)  # to clear it, or a backup left it out
            unit.start()
            self.assertTrue(os.path.exists(image))
            unit.stop()
            os.remove(image)
            os.symlink("late/disk0.img", image)  # it lies on a disk that comes late
            unit.start()
            unit.wait_line("Disk 0 can't be used.")
            self.assertTrue(os.path.islink(image))

    def test_a_disk_that_comes_late_is_awaited(self):
        with Unit(*NO_CAMERAS[2:], "--camera", "1=test:160x120") as unit:
            unit.disks = ["--disk", "0={data}/disk0.img", "--card", "{data}/card.img"]
            for image, missing, starts in (("disk0.img", "Nothing is recorded: There is no disk", 1),
                                           ("card.img", "safe mode (Disk Error)", 2)):  # its settings count at once
                unit.stop()
                os.rename(f"{unit.data}/{image}", f"{unit.data}/away")
                unit.start()
                unit.wait_line(f"can't be used: {unit.data}/{image}: No such file or directory. The unit takes it")
                unit.wait_line(missing)
                os.rename(f"{unit.data}/away", f"{unit.data}/{image}")
                unit.wait_line(f"is there now: {unit.data}/{image}.")
                unit.wait_line(" is up", starts)
                self.assertTrue(becomes_true(lambda: "/HDD0 " in unit.console("mount") and unit.get("/")[0] == 200))

    def test_events_wait_for_a_disk_that_is_away_at_the_start(self):
        """Their pictures may lie there. An event of an hour ago has none on the other disk."""
        with tempfile.NamedTemporaryFile() as blank:
            blank.truncate(64 << 20)
            with Unit(*NO_CAMERAS[2:], "--camera", "1=test:160x120", "--disk", f"1={blank.name}") as unit:
                def has_event():
                    unit.console("svars dbase_do_cleanup 1")
                    self.assertTrue(becomes_true(lambda: "cleanup = 0" in unit.console("svars dbase_do_cleanup")))
                    return b"Thief" in unit.get("/events.cgi?format=csv&listlength=1000")[2]

                self.assertEqual(unit.get("/disks.cgi?action=prepare&disk=DH1")[0], 200)
                allocate = "/drv_alloc.cgi?table=drv&action=allocate&auto_create=true&mountpoint=/hdd1"
                self.assertTrue(becomes_true(lambda: unit.get(allocate)[2].strip() == b"1"))
                unit.console("svars drv_alloc_check_frequency 1")
                unit.stop()
                unit.disks = ["--disk", "0={data}/disk0.img", "--card", "{data}/card.img"]
                os.rename(f"{unit.data}/disk0.img", f"{unit.data}/away")
                unit.start()
                unit.wait_line("Disk 0 can't be used.")
                self.assertTrue(becomes_true(lambda: unit.get("/vparts.cgi?format=csv")[2].strip()))
                unit.get(f"/eventadd.cgi?event_name=Thief&start_time={int(time.time()) - 3600}")
                unit.get("/eventadd.cgi?event_name=Later")  # the latest one always stays
                self.assertTrue(has_event())
                os.rename(f"{unit.data}/away", f"{unit.data}/disk0.img")
                unit.wait_line("Disk 0 works again.")
                self.assertTrue(becomes_true(lambda: not has_event()))

    def test_a_typing_error_makes_no_unit(self):
        unit = Unit(*NO_CAMERAS, "--disk", "1=/dev/missing")
        self.addCleanup(unit.__exit__)
        unit.start(wait_up=False)
        self.assertEqual(unit.process.wait(PATIENCE), 2)
        unit.wait_line("/dev/missing doesn't exist")

    def test_a_stick_upgrades_only_when_it_brings_an_upgrade(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.stop()
            os.makedirs(f"{unit.data}/plugged", exist_ok=True)
            stick = f"{unit.data}/plugged/stick.img"
            with open(stick, "wb") as file:
                file.truncate(8 << 20)
            subprocess.run(["mkfs.fat", stick], check=True, stdout=subprocess.DEVNULL)
            unit.start()
            self.assertNotIn("safe mode", unit.output())
            unit.stop()
            subprocess.run(["mcopy", "-i", stick, "-", "::/upgrade.shtml"], input=b"new software", check=True)
            unit.start()
            self.assertIn("safe mode", unit.output())
            self.assertEqual(unit.get("/upgrade.shtml")[2], b"new software")

    def test_an_owner_formats_a_blank_disk(self):
        with tempfile.NamedTemporaryFile() as blank:
            blank.truncate(64 << 20)
            with Unit(*NO_CAMERAS, "--disk", f"1={blank.name}") as unit:
                self.assertNotIn("/HDD1 ", unit.console("mount"))
                self.assertIn("Formatted", unit.console("format dh1", "y"))
                self.assertTrue(becomes_true(lambda: "/HDD1 " in unit.console("mount")))
                self.assertIn("Resource busy", unit.console("format dh1", "y"))
            table = subprocess.run(["sfdisk", "-d", blank.name], capture_output=True, text=True)
            self.assertIn("start=        2048,", table.stdout)

    def test_pages_prepare_only_disks_that_nobody_uses(self):
        def prepare(disk):
            return unit.get(f"/disks.cgi?action=prepare&disk={disk}")[::2]
        in_use = 503, b"The disk is in use. Nothing on it was changed."
        with tempfile.NamedTemporaryFile() as blank:
            blank.truncate(64 << 20)
            with Unit(*NO_CAMERAS, "--disk", f"1={blank.name}") as unit:
                listed = r"^DH0, /hdd0, 256, used, .*\nDH1, /hdd1, 64, blank, .*\n$"
                self.assertTrue(becomes_true(lambda: re.search(listed, unit.get("/disks.cgi")[2].decode())))
                self.assertEqual(prepare("DH0"), in_use)
                unit.control("disk 1 fail-write 1")
                self.assertEqual(prepare("DH1"), (503, b"The disk could not be prepared: I/O error."))
                self.assertNotIn("/HDD1 ", unit.console("mount"))
                self.assertEqual(prepare("DH1"), (200, b"1"))
                unit.console("mkdir /hdd1/kept")
                self.assertEqual(prepare("DH1"), in_use)
                self.assertIn("kept", unit.console("dir /hdd1"))
                unit.control("disk 1 remove")
                self.assertTrue(becomes_true(lambda: prepare("DH1") == (503, b"The disk is no longer there.")))

    def test_a_second_unit_leaves_the_images_alone(self):
        with Unit(*NO_CAMERAS) as unit:
            other = Unit(*NO_CAMERAS, "--disk", f"0={unit.data}/disk0.img")
            self.addCleanup(other.__exit__)
            other.start(wait_up=False)
            self.assertEqual(other.process.wait(PATIENCE), 2)
            other.wait_line("disk0.img is in use by another unit")


if __name__ == "__main__":
    unittest.main()
