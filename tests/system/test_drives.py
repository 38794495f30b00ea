"""The unit's drives from outside: images on the host, the console, and a person at the bays."""

import shutil
import subprocess
import unittest

from unit import Unit


class Drives(unittest.TestCase):
    def test_new_images_are_disks_as_any_pc_reads_them(self):
        with Unit() as unit:
            unit.stop()
            table = subprocess.run(["sfdisk", "-d", f"{unit.data}/disk0.img"], capture_output=True, text=True)
            self.assertIn("start=          64,", table.stdout)
            self.assertIn("type=c, bootable", table.stdout)
            volume = f"{unit.data}/card.img@@{64 * 512}"
            folder = subprocess.run(["mdir", "-i", volume, "::/"], capture_output=True, text=True)
            self.assertIn("KWV000_000", folder.stdout)

    def test_a_second_unit_leaves_the_images_alone(self):
        with Unit() as unit:
            other = Unit("--disk", f"0={unit.data}/disk0.img").start(wait_up=False)
            self.assertEqual(other.process.wait(20), 2)
            other.wait_line("disk0.img is in use by another unit", seconds=5)
            shutil.rmtree(other.data)


if __name__ == "__main__":
    unittest.main()
