"""Recordings are found, played and taken away as a browser and a player do it."""

import calendar
import itertools
import re
import subprocess
import time
import unittest

from test_web import curl
from unit import PATIENCE, Unit, becomes_true, eventually, receive_until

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
        deadline = time.monotonic() + PATIENCE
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
        def near():  # unless a busy machine had no time for a camera just then
            moment = self.recorded_span(1)[1] - 2
            shown = self.pictures(f"seq=F&time={moment}")
            self.assertEqual([camera for camera, _ in shown], [1, 2, 3, 4])
            for _, clock in shown:
                self.assertLess(abs(clock - moment * 1000), 1000)
            return moment

        moment = eventually(near)
        described = self.body(f"/replay_pic.cgi?seq=F&time={moment}&xml=1")
        self.assertEqual(re.findall(rb"text/xml.*?<id>(\d+)</id>.*?image/jpeg", described, re.S), [b"1", b"2", b"3", b"4"])

    def test_pictures_have_the_size_that_is_asked_for(self):
        def size(jpeg):
            head = re.search(rb"\xFF\xC0..\x08(..)(..)", jpeg, re.S)
            return int.from_bytes(head[2], "big"), int.from_bytes(head[1], "big")
        for size_name, expected in {"hi": (704, 576), "med": (352, 288), "lo": (176, 144)}.items():
            with self.subTest(size_name):
                jpeg = self.body(f"/replay_pic.cgi?seq=1&fields=1&time={self.first + 4}&res={size_name}")
                self.assertEqual(size(jpeg), expected)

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
        answer = self.pictures(f"control=PLAY&rate=1&seq=1&time={self.first + 3}&fields=40")
        played = list(dict.fromkeys(clock for _, clock in answer))[:30]  # a busy machine takes two at the same time
        forward = [self.pictures(f"control=PLAY&seq=1&id=5&time={self.first + 3}&fields=1")[0][1]]
        for _ in range(29):
            forward += [clock for _, clock in self.pictures("control=FFWD&seq=1&id=5&fields=1")]
        self.assertEqual(forward, played)
        back = [self.pictures("control=RWND&seq=1&id=5&fields=1")[0][1] for _ in range(29)]
        self.assertEqual(back, played[-2::-1])
        self.assertEqual(self.body("/get_reptime.cgi?id=5&format=text").decode(), str(played[0] // 1000))

    def test_fast_ways(self):
        for control, order in (("FFWD", 1), ("RWND", -1)):
            times = []
            def plays_all():  # a very busy machine passes all recordings before, until there are more
                first, last = self.recorded_span(1)
                times[:] = self.pictures(f"control={control}&ffmult=8&time={first + 1 if order > 0 else last - 1}&seq=1&fields=8")
                return len(times) == 8
            self.assertTrue(becomes_true(plays_all), control)
            steps = [order * (b - a) for (_, a), (_, b) in zip(times, times[1:])]
            self.assertTrue(all(step > 0 for step in steps), steps)

    def test_a_stretch_is_a_film_for_other_programs(self):
        played = self.pictures(f"control=PLAY&rate=1&format=mp4&seq=2&time={self.first}&fields=270")
        film = self.body(f"/replay_pic.cgi?format=asf&seq=2&time={self.first + 2}&duration=6")
        probe = subprocess.run(["ffprobe", "-v", "error", "-count_frames", "-show_entries",
                                "stream=codec_name,width,nb_read_frames:packet=dts_time:format=duration", "-of",
                                "default=nw=1", "-"], input=film, capture_output=True, check=True)
        facts = [line.split("=") for line in probe.stdout.decode().split()]
        times = [float(value) for name, value in facts if name == "dts_time"]
        facts = dict(facts)
        self.assertEqual((facts["codec_name"], facts["width"], probe.stderr), ("h264", "704", b""))
        self.assertEqual(int(facts["nb_read_frames"]), len(times))
        self.assertNotIn(bytes.fromhex("90080033b1e5cf1189f400a0c90349cb"), film)  # an index would be taken for pictures
        self.assertLess(times[0], 0.1)
        # It holds all of the stretch, and begins with the key picture before it. Where a busy machine recorded nothing for a
        # while, it shows two seconds of that.
        clocks = [clock / 1000 - self.first - 2 for _, clock in played]
        recorded, left_out = [], 0
        for before, clock in itertools.pairwise([clocks[0], *clocks]):
            left_out += max(0, clock - before - 2) if clock > 0 else 0
            recorded.append(clock - left_out)
        wanted = sum(0 <= time <= 6 for time in recorded)
        self.assertGreaterEqual(len(times), wanted - 1)
        self.assertLessEqual(len(times), wanted + sum(time < 0 for time in recorded) + 1)

    def test_nothing_goes_on_for_who_has_left(self):
        for query in ("control=PLAY&time=2147483647&fields=1", "control=PLAY&rate=1&query_only=1", "control=PLAY"):
            with self.unit.connect(80) as client:
                client.sendall(f"GET /replay_pic.cgi?seq=1&time={self.first}&{query} HTTP/1.0\r\n\r\n".encode())
                self.assertTrue(becomes_true(lambda: "Sessions 0," not in self.unit.console("REP_STATS")), query)
            self.assertTrue(becomes_true(lambda: "Sessions 0," in self.unit.console("REP_STATS")), query)

    def test_who_comes_with_the_same_number_takes_over(self):
        with self.unit.connect(80) as first:
            first.sendall(f"GET /replay_pic.cgi?control=PLAY&seq=1&id=7&time={self.first} HTTP/1.0\r\n\r\n".encode())
            receive_until(first, b"Number: 1")
            [(_, shown)] = self.pictures(f"seq=1&id=7&time={self.first + 5}&fields=1")
            self.assertTrue(becomes_true(lambda: not first.recv(1 << 20)))  # it ends
        self.assertEqual(int(self.body("/get_reptime.cgi?id=7&format=text")), shown // 1000)

    def test_a_moment_without_pictures_says_so(self):
        for camera, query in ((9, "seq=100&fields=1&time=1000"), (1, "control=RWND&seq=1&time=1000")):
            self.assertRegex(self.body(f"/replay_pic.cgi?{query}"), rb"(?s)\xff\xd8.*Number: %d\r" % camera)


class Guarded(unittest.TestCase):
    def shows(self, unit, query, *options):
        """The cameras of the pictures in an answer"""
        status, body = curl(unit, "/" + query, *options)
        return status if status != 200 else [] if b"Noimage" in body else [int(n) for n in re.findall(rb"Number: (\d+)", body)]

    def test_an_account_is_shown_its_own_cameras(self):
        with Unit() as unit:
            owner, guest = (["--digest", "-u", f"{name}:pass"] for name in ("owner", "guest"))
            for options, name, cameras in (([], "owner", "f" * 16), (owner, "guest", f"{2:016x}")):
                curl(unit, "/useradmin.cgi", "-d", f"username={name}&password=pass&livecams={cameras}&replaycams={cameras}"
                     "&realm=Web&format=csv", *options)
            now = int(time.time())
            text = f"replay_pic.cgi?seq=F&fields=1&time={now - 60}&text=Gate"
            self.assertTrue(becomes_true(lambda: self.shows(unit, f"replay_pic.cgi?seq=F&time={now}", *owner) == [1, 2, 3, 4]))
            self.assertEqual(curl(unit, "/async_record.cgi?cam=1&text=Gate", *owner)[0], 200)
            self.assertTrue(becomes_true(lambda: self.shows(unit, text, *owner)))
            for query, expected in ((f"replay_pic.cgi?seq=F&time={now}", [2]), (f"arc_pic.cgi?seq=F&time={now}", [2]),
                                    (f"replay_pic.cgi?seq=1&time={now}", 403), (f"arc_pic.cgi?seq=1&time={now}", 403),
                                    ("async_record.cgi?cam=1", 403), (text, [])):
                self.assertEqual(self.shows(unit, query, *guest), expected, query)

    def test_enciphered_pictures_need_their_key(self):
        with Unit() as unit:
            unit.console("svars rec_key first-key", "svars rec_cipher 91")
            unit.stop()
            unit.start()
            now = int(time.time())
            picture = f"replay_pic.cgi?seq=1&fields=1&time={now + 2}"
            self.assertTrue(becomes_true(lambda: time.time() > now + 4 and self.shows(unit, picture) == [1]))
            unit.console("svars rec_key second-key")
            self.assertEqual(self.shows(unit, picture), [])
            unit.console("svars rec_key first-key")
            self.assertEqual(self.shows(unit, picture), [1])

            sent = f"/replay_pic.cgi?seq=1&control=PLAY&rate=1&format=mp4&fields=60&time={now + 2}"
            begin_of_video = b"\0\0\1\x67"
            self.assertIn(begin_of_video, curl(unit, sent)[1])
            self.assertNotIn(b"video/h264", curl(unit, sent + "&crypto=BF-CBC")[1])  # there is no key
            unit.console("svars enc_key third-key")
            secret = curl(unit, sent + "&crypto=BF-CBC")[1]
            self.assertIn(b"video/h264", secret)
            self.assertNotIn(begin_of_video, secret)
            self.assertEqual(curl(unit, sent + "&crypto=ROT13")[0], 404)


if __name__ == "__main__":
    unittest.main()
