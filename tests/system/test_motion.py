"""Something moves in front of a camera: the unit records it, writes it down, and tells when it is over."""

import contextlib
import tempfile
import threading
import unittest

from unit import Unit, becomes_true

WIDTH, HEIGHT = 176, 144


def write_film(path, lights):
    """Each light is a second of film: the grey of its upper left quarter, and that of the rest."""
    with open(path, "wb") as film:
        film.write(f"YUV4MPEG2 W{WIDTH} H{HEIGHT} F25:1 Ip A1:1 C420jpeg XCOLORRANGE=FULL\n".encode())
        for quarter, rest in lights:
            lines = [bytes([quarter]) * (WIDTH // 2) + bytes([rest]) * (WIDTH // 2), bytes([rest]) * WIDTH]
            picture = b"".join(line * (HEIGHT // 2) for line in lines) + bytes([128]) * (WIDTH * HEIGHT // 2)
            film.write((b"FRAME\n" + picture) * 25)


def read_all(connection):
    with contextlib.suppress(OSError):
        while connection.recv(1 << 20):
            pass


def only_camera(film):
    """Options of a unit with this one alone"""
    return [word for number, source in enumerate([film.name, "none", "none", "none"], 1)
            for word in ("--camera", f"{number}={source}")]


class Motion(unittest.TestCase):
    def events(self):
        """(camera, text, time, seconds after, status) of each."""
        lines = self.unit.get("/events.cgi?format=csv&vmdmask=ff")[2].decode().splitlines()
        rows = [line.split(", ") for line in lines]
        return [(int(row[1]), row[2], *(int(row[column]) for column in (3, 9, 11))) for row in rows]

    def recorded_until(self):
        parts = self.unit.get("/vparts.cgi?format=csv")[2].decode().splitlines()
        return max((int(part.split(", ")[2]) for part in parts), default=0)

    def test_is_recorded_and_written_down(self):
        with tempfile.NamedTemporaryFile(suffix=".y4m") as film:
            write_film(film.name, [(30, 30), (200, 200)])
            with Unit("--movable-time", *only_camera(film)) as self.unit:
                self.watch()

    def test_is_found_in_recordings(self):
        with tempfile.NamedTemporaryFile(suffix=".y4m") as film:
            write_film(film.name, [(60, 100), (110, 100)])
            with Unit(*only_camera(film)) as unit:
                def found(**asked):
                    query = "&".join(f"{name}={value}" for name, value in asked.items())
                    status, _, text = unit.get(f"/activity.cgi?format=csv&{query}")
                    self.assertEqual(status, 200)
                    return [[int(word) for word in line.split(", ")] for line in text.decode().splitlines()]

                # The recorder takes few pictures, and a viewer many, which tell of the same motion.
                unit.console("svars global_rec_rate[0] 1")
                viewer = self.enterContext(unit.connect(80))
                viewer.sendall(b"GET /display_pic.cgi?cam=1&res=med HTTP/1.0\r\n\r\n")
                threading.Thread(target=read_all, args=[viewer], daemon=True).start()
                self.assertTrue(becomes_true(lambda: any(row[4] > 6 for row in found(dwell=2))))
                [[number, of, begin, _, _]] = found()
                self.assertEqual((number, of), (1, 1))
                upper_left, lower_right = "FF00" * 8 + "0000" * 8, "0000" * 9 + "007F" * 7
                self.assertEqual(found(actmask=upper_left)[0][:3], [1, 1, begin])
                self.assertEqual(found(actmask=lower_right), [])
                self.assertEqual(len(found(actmask=lower_right, state="OFF")), 1)
                self.assertEqual(found(time=begin + 10 ** 6), [])
                self.assertEqual(found(cammask="2"), [])
                self.assertEqual(unit.get("/activity.cgi?actmask=12")[0], 400)

    def test_a_covered_lens_is_told_by_its_picture(self):
        with tempfile.NamedTemporaryFile(suffix=".y4m") as film:
            write_film(film.name, [(30, 30)] * 3 + [(30, 200)] * 3)
            with Unit(*only_camera(film)) as unit:
                def levels():
                    return [int(unit.get(f"/variable.cgi?variable={name}[0]")[2])
                            for name in ("contrast_level", "light_level")]

                def comes(flat, light):
                    return becomes_true(lambda: (levels()[0] > 240) == flat and abs(levels()[1] - light) < 10)

                self.assertTrue(comes(flat=True, light=30), levels())
                self.assertTrue(comes(flat=False, light=157), levels())

    def watch(self):
        unit = self.unit
        unit.console("svars global_rec_rate[0] 0", "svars global_alm_rec_rate[0] 25")
        event, record, relay, end_mark, while_set, while_unset = 0x1, 0x4, 0x100, 0x800, 0x8000, 0x4000
        actions = event | record | relay | end_mark
        unit.console(f"svars vmd_mode[0] {actions | while_set}", "svars vmd_relay[0] 2",
                     "svars vmd_enable 1,0")
        self.assertTrue(becomes_true(lambda: b"Vmdzone:16,67,48,87,62\n" in unit.get("/display_pic.cgi?cam=1&fields=1")[2]))
        self.assertEqual(self.events(), [])  # the site is not set

        unit.console(f"svars vmd_mode[0] {actions | while_unset}")
        self.assertTrue(becomes_true(self.events))
        [(camera, text, begin, _, status)] = self.events()
        self.assertEqual((camera, text, status), (1, "VMD%20Zone%2016", 2))
        self.assertIn("vmd_active = 1,0", unit.console("svars vmd_active"))
        self.assertTrue(becomes_true(lambda: self.recorded_until() > begin + 2))
        self.assertEqual(unit.control("relay 2"), "on")
        for moment in range(begin, begin + 3):  # also in the seconds before the alarm
            self.assertIn(b"Number: 1", unit.get(f"/replay_pic.cgi?seq=1&fields=1&time={moment}")[2])
            self.assertNotIn(b"Noimage", unit.get(f"/replay_pic.cgi?seq=1&fields=1&time={moment}")[2])

        unit.console("svars vmd_enable 0,0")

        def ends():
            unit.control("time +3")
            return "vmd_active = 0,0" in unit.console("svars vmd_active")

        self.assertTrue(becomes_true(ends))
        self.assertTrue(becomes_true(lambda: self.events()[0][-1] == 4))
        [(*_, after, _)] = self.events()  # one, however long it moved
        self.assertGreaterEqual(after, 5)
        self.assertTrue(becomes_true(lambda: unit.control("relay 2") == "off"))


if __name__ == "__main__":
    unittest.main()
