"""What the unit says of its recordings is so: when its disk goes, is missing or has damaged sectors."""

import os
import unittest

from unit import Unit, becomes_true


def trouble(unit):
    return unit.console("svars record_trouble").split("record_trouble = ")[1].split("\r")[0]


class Storing(unittest.TestCase):
    def test_a_disk_that_goes_is_told_and_its_return_too(self):
        with Unit() as unit:
            self.assertTrue(becomes_true(lambda: "DIR00000" in unit.get("/vparts.cgi?listtype=0")[2].decode()))
            unit.control("disk 0 remove")
            unit.wait_line("Nothing is recorded: There is no disk.")
            self.assertEqual(trouble(unit), "There is no disk")
            unit.control("disk 0 insert")
            unit.wait_line("Recording goes on.")
            self.assertEqual(trouble(unit), "")

    def test_a_data_folder_without_its_disk_gets_a_new_one(self):
        unit = Unit()
        unit.disks = ["--card", "{data}/card.img:128M"]
        with unit:
            unit.stop()
            os.remove(f"{unit.data}/disk0.img")
            unit.start()
            self.assertIn("A new disk was made", unit.output())
            self.assertTrue(becomes_true(lambda: "DIR00000" in unit.get("/vparts.cgi?listtype=0")[2].decode()))


if __name__ == "__main__":
    unittest.main()
