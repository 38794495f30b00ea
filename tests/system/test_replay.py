"""Recordings are found, played and taken away as a browser and a player do it."""

import calendar
import re
import subprocess
import time
import unittest

from unit import Unit, becomes_true

SECONDS = 12


class Replay(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.unit = cls.enterClassContext(Unit())
        cls.first = cls.recorded_span(1)[0]
        while cls.recorded_span(1)[1] < cls.first + SECONDS:
            time.sleep(0.5)

    @classmethod
    def recorded_span(cls, least):
        """The times of the first and the last picture recorded."""
        deadline = time.monotonic() + 60
        while time.monotonic() < deadline:
            times = re.findall(r'entry\("\S+", (\d+), (\d+)', cls.body("/vparts.cgi").decode())
            if len(times) >= least:
                return int(times[0][0]), int(times[-1][1])
            time.sleep(0.2)
        raise AssertionError("nothing is recorded")

    @classmethod
    def body(cls, path):
        status, _, body = cls.unit.get(path)
        assert status == 200, (path, status)
        return body

    def pictures(self, query):
        """(camera, ms since 1970) of each JPEG that the answer holds."""
        answer = self.body(f"/replay_pic.cgi?{query}")
        found = re.findall(rb"Number: (\d+)\r\n.*?Date: (\S+)\r\nTime: (\S+)\r\nMSec: (\d+)", answer, re.S)
        def clock(date, hour):
            return int(calendar.timegm(time.strptime(f"{date} {hour}", "%d/%m/%Y %H:%M:%S")))
        return [(int(cam), clock(day.decode(), hour.decode()) * 1000 + int(ms)) for cam, day, hour, ms in found]

    def test_each_camera_shows_its_nearest_picture(self):
        moment = self.first + 4
        shown = self.pictures(f"seq=F&time={moment}")
        self.assertEqual([camera for camera, _ in shown], [1, 2, 3, 4])
        for _, clock in shown:
            self.assertLess(abs(clock - moment * 1000), 1000)

    def test_playing_takes_as_long_as_it_took_to_record(self):
        begin = time.monotonic()
        shown = self.pictures(f"control=PLAY&seq=3&time={self.first + 2}&fields=100")
        taken = time.monotonic() - begin
        times = [clock for _, clock in shown]
        self.assertEqual(len(shown), 100)
        self.assertEqual(times, sorted(times))
        self.assertGreaterEqual(times[0], (self.first + 2) * 1000)
        self.assertGreater(taken, (times[-1] - times[0]) / 1000 - 0.3)

    def test_single_steps_miss_no_picture(self):
        answer = self.pictures(f"control=PLAY&rate=1&seq=1&time={self.first + 3}&fields=30")
        played = [clock for _, clock in answer]
        forward = [self.pictures(f"control=PLAY&seq=1&id=5&time={self.first + 3}&fields=1")[0][1]]
        for _ in range(29):
            forward += [clock for _, clock in self.pictures("control=FFWD&seq=1&id=5&fields=1")]
        self.assertEqual(forward, played)
        back = [self.pictures("control=RWND&seq=1&id=5&fields=1")[0][1] for _ in range(29)]
        self.assertEqual(back, played[-2::-1])
        self.assertEqual(self.body("/get_reptime.cgi?id=5&format=text").decode(), str(played[0] // 1000))

    def test_fast_ways(self):
        forward = self.pictures(f"control=FFWD&ffmult=8&seq=1&time={self.first + 1}&fields=8")
        back = self.pictures(f"control=RWND&ffmult=8&seq=1&time={self.first + 10}&fields=8")
        for times, order in ((forward, 1), (back, -1)):
            steps = [order * (b - a) for (_, a), (_, b) in zip(times, times[1:])]
            self.assertEqual(len(times), 8)
            self.assertTrue(all(step > 0 for step in steps), steps)

    def test_a_stretch_is_a_film_for_other_programs(self):
        film = self.body(f"/replay_pic.cgi?format=asf&seq=2&time={self.first + 2}&duration=6")
        probe = subprocess.run(["ffprobe", "-v", "error", "-count_frames", "-show_entries",
                                "stream=codec_name,width,nb_read_frames:format=duration", "-of", "default=nw=1", "-"],
                               input=film, capture_output=True, check=True)
        facts = dict(line.split("=") for line in probe.stdout.decode().split())
        self.assertEqual((facts["codec_name"], facts["width"], probe.stderr), ("h264", "704", b""))
        self.assertGreater(int(facts["nb_read_frames"]), 100)
        self.assertAlmostEqual(float(facts["duration"]), 6, delta=0.5)

    def test_nothing_goes_on_for_who_has_left(self):
        for query in ("control=PLAY&time=2147483647&fields=1", "control=PLAY&rate=1&query_only=1", "control=PLAY"):
            with self.unit.connect(80) as client:
                client.sendall(f"GET /replay_pic.cgi?seq=1&time={self.first}&{query} HTTP/1.0\r\n\r\n".encode())
                self.assertTrue(becomes_true(lambda: "Sessions 0," not in self.unit.console("REP_STATS")), query)
            self.assertTrue(becomes_true(lambda: "Sessions 0," in self.unit.console("REP_STATS")), query)

    def test_a_moment_without_pictures_says_so(self):
        for query in ("seq=100&fields=1&time=1000", "control=RWND&seq=1&time=1000"):
            self.assertIn(b"\xff\xd8", self.body(f"/replay_pic.cgi?{query}"))


if __name__ == "__main__":
    unittest.main()
