"""Which drives record, from the web and the console."""

import os
import shutil
import unittest

from unit import NO_CAMERAS, Unit, becomes_true, make_usb_drive, put


class Allocation(unittest.TestCase):
    def ask(self, unit, arguments):
        status, headers, body = unit.get(f"/drv_alloc.cgi?{arguments}")
        self.assertEqual(status, 200)
        self.assertIn("text/", headers["Content-type"])
        return body.decode()

    def test_a_drive_is_given_to_video_over_the_web(self):
        with Unit(*NO_CAMERAS, "--movable-time") as unit:
            self.assertEqual(self.ask(unit, "table=drv"), "/hdd0, 1, 2\n/mdd0, 1, 0\n")
            self.assertEqual(self.ask(unit, "table=drv&action=allocate&mountpoint=/hdd7"), "-1")
            self.assertEqual(self.ask(unit, "table=drv&action=allocate&mountpoint=/mdd0/etc"), "-1")
            self.assertEqual(self.ask(unit, "table=drv&action=allocate&mountpoint=/mdd0&format=js"), "")
            self.assertIn("10", unit.console("svars system_up_state"))

            self.assertEqual(
                self.ask(unit, "table=drv&action=allocate&mountpoint=/MDD0&auto_create=true&record_domain=2"), "1")
            self.assertEqual(self.ask(unit, "table=drv"), "/hdd0, 1, 2\n/mdd0, 1, 2\n")
            self.assertIn("record_domain=2", unit.console("type /mdd0/video/realm.vidcfg.ini"))
            self.assertRegex(unit.console("svars system_up_state"), r"system_up_state\D*0\s")
            unit.control("time +3500")
            self.assertNotIn("restarts:", unit.output())
            unit.control("time +200")  # nobody has restarted it for an hour
            unit.wait_line(" is up", 2)
            unit.lines.clear()  # it restarted as it should
            self.assertEqual(self.ask(unit, "table=drv&action=deallocate&mountpoint=/mdd0"), "1")
            self.assertEqual(self.ask(unit, "table=drv"), "/hdd0, 1, 2\n/mdd0, 1, 0\n")
            self.assertEqual(unit.get("/vidcfg.cgi?drive=/mdd0&format=1")[2], b"1")  # the unit's own files stay
            self.assertIn("drv_allocation", unit.console("dir /mdd0/etc"))

    def test_a_new_unit_records_every_camera(self):
        with Unit() as unit:
            value = lambda name: unit.get(f"/variable.cgi?variable={name}")[2].decode().strip()
            self.assertTrue(becomes_true(lambda: int(value("vid_partitions")) > 0))
            self.assertTrue(becomes_true(lambda: value("drv_alloc_names").startswith('"/hdd0"')))
            self.assertEqual(value("global_rec_rate"), "25,25,25")
            unit.console("svars global_rec_rate 1")
            self.assertEqual(value("global_rec_rate"), "1,25,25")
            unit.console("factory", "y")
            self.assertEqual(value("global_rec_rate"), "25,25,25")
            unit.console("mkdir /mdd0/etc/vidcfg")
            unit.stop()
            put(unit, {"etc/vidcfg/domain_mask.ini": b"[first]\r\ndomain 1\r\ncamera_mask 5\r\n"})
            unit.start()
            self.assertTrue(becomes_true(lambda: value("record_active") == "5,0"), value("record_active"))

    def test_a_usb_drive_keeps_its_place_over_restarts(self):
        with Unit(*NO_CAMERAS) as unit:
            os.makedirs(f"{unit.data}/plugged", exist_ok=True)
            for name in "first", "second":
                make_usb_drive(f"{unit.data}/{name}")
            shutil.move(f"{unit.data}/first", f"{unit.data}/plugged/first")
            self.assertTrue(becomes_true(lambda: "{/udd0}" in unit.console("usb_physdevs")))
            self.assertIn("Successfully allocated usb drive /udd0", unit.console("usb_alloc /udd0 video"))
            self.assertIn("Successfully reserved usb drive /udd2", unit.console("usb_reserve /udd0 /udd2"))
            self.assertEqual(self.ask(unit, "table=usb"), "/udd0, 0, 0\n/udd1, 0, 0\n/udd2, 1, 2\n/udd3, 0, 0\n")
            unit.stop()
            shutil.move(f"{unit.data}/second", f"{unit.data}/plugged/a")  # found before the first one
            unit.start()
            drives = lambda: self.ask(unit, "table=usb&action=physdevs")
            self.assertTrue(becomes_true(lambda: drives().count("\n") == 2), drives())
            self.assertRegex(drives(), r"^,63,/udd0\n\w+_udd2,63,/udd2\n$")
            self.assertIn("/udd2\t\tVIDEO", unit.console("usb_list"))


if __name__ == "__main__":
    unittest.main()
