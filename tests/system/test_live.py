"""Live pictures as browsers and other clients get them."""

import calendar
import itertools
import os
import re
import socket
import struct
import subprocess
import tempfile
import time
import unittest

from rtspcamera import RtspCamera, StepCamera
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, eventually, receive_until

BOUNDARY = b"0plm(Zarno-Connected:Server-Push:Boundary-String)1qaz"


def text_of(jpeg):
    return dict(re.findall(rb"([A-Za-z-]+): ([^\r\n]*)\r\n", jpeg[:1200]))


class Push:
    """The parts of a pushed answer, one after the other."""

    def __init__(self, unit, query, receive_buffer=0):
        self.socket = socket.socket()
        if receive_buffer:
            self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, receive_buffer)
        self.socket.settimeout(PATIENCE)
        self.socket.connect(("127.0.0.1", unit.port(80)))
        self.socket.sendall(f"GET /display_pic.cgi?{query} HTTP/1.0\r\n\r\n".encode())
        self.file = self.socket.makefile("rb")
        self.header = self._lines()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.file.close()
        self.socket.close()

    def _lines(self):
        lines = []
        while (line := self.file.readline()) not in (b"\r\n", b""):
            lines.append(line)
        return b"".join(lines)

    def __iter__(self):
        return self

    def __next__(self):
        header = self._lines()
        length = re.search(rb"Content-length: (\d{6})\r\n", header)
        if not length:
            raise StopIteration
        assert header.startswith(b"\n--" + BOUNDARY + b"\nHTTP/1.0 200 Document follows\r\n"), header
        self.type = re.search(rb"Content-type: ([^\r]*)", header)[1]
        return self.file.read(int(length[1]))

    def next_number(self):
        return text_of(next(self))[b"Number"]

    def reaches(self, condition):
        """Whether there comes a part that fulfils the condition."""
        return becomes_true(lambda: condition(next(self)))


def size_of(jpeg):
    frame = jpeg.index(b"\xFF\xC0")
    height, width = struct.unpack(">HH", jpeg[frame + 5:frame + 9])
    return width, height


def probe(data):
    with tempfile.NamedTemporaryFile(suffix=".jpg") as file:
        file.write(data)
        file.flush()
        return subprocess.run(
            ["ffprobe", "-v", "error", "-show_entries", "stream=codec_name,pix_fmt,width,height", "-of",
             "csv=p=0", file.name], capture_output=True, text=True, check=True).stdout.strip()


def shown(kind, data):
    """The brightness of the left and the right half, as a player shows them."""
    pixels = subprocess.run(
        ["ffmpeg", "-v", "error", "-f", kind, "-i", "-", "-vf", "scale=16:2:flags=area,format=rgb24", "-frames:v", "1",
         "-f", "rawvideo", "-"], input=data, capture_output=True, check=True).stdout
    return pixels[3 * 2], pixels[3 * 13]


class Live(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.unit = cls.enterClassContext(Unit("--camera", "3=test:640x360"))
        cls.unit.console("svars web_push_mode 1", "svars web_push_timeout 600")  # it may take long to look at a picture

    def tearDown(self):
        self.unit.control("camera 2 test")
        self.unit.control("camera 3 test:640x360")
        self.unit.console("svars cam_mode[1] 2", "svars trans_codec[3] 3", "svars trans_codec[4] 3", "svars trans_rate[4] 25")

    def plug_in(self, *sources):
        """For tests that want every picture: a busy machine hasn't the time for those of the four usual cameras."""
        for camera, source in enumerate(sources, 1):
            self.unit.control(f"camera {camera} {source}")
        for camera in 1, 4:
            self.addCleanup(self.unit.control, f"camera {camera} test")

    def test_a_single_picture_is_a_file_with_its_text(self):
        status, headers, jpeg = self.unit.get("/display_pic.cgi?cam=1&fields=1&res=hi")
        self.assertEqual((200, "image/jpeg", len(jpeg)),
                         (status, headers["Content-type"], int(headers["Content-length"])))
        self.assertEqual("mjpeg,704,576,yuvj420p", probe(jpeg))
        text = text_of(jpeg)
        self.assertEqual((b"00.02", b"1", b"Camera 1"), (text[b"Version"], text[b"Number"], text[b"Name"]))
        for size, width in ("med", "352"), ("lo", "176"):
            self.assertIn(width, probe(self.unit.get(f"/display_pic.cgi?cam=1&fields=1&res={size}")[2]))

    def test_cameras_move_over_one_connection(self):
        def attempt():
            with Push(self.unit, "seq=7&fields=60&res=med") as push:
                self.assertIn(b"multipart/x-mixed-replace;boundary=" + BOUNDARY, push.header)
                begin = time.monotonic()
                pictures = list(push)
                self.assertLess(time.monotonic() - begin, 5)
            self.assertEqual(60, len(pictures))
            for camera in b"1", b"2", b"3":
                own = [jpeg for jpeg in pictures if text_of(jpeg)[b"Number"] == camera]
                frames = [int(text_of(jpeg)[b"FrameNum"]) for jpeg in own]
                self.assertGreater(len(own), 10)
                self.assertEqual(list(range(frames[0], frames[0] + len(own))), frames)
                self.assertEqual(len(own), len(set(own)))

        self.plug_in("test:320x240", "test:320x240", "test:320x240", "none")
        eventually(attempt)

    def test_pictures_as_datagrams(self):
        still_there = bytes([128, 0])
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as viewer, self.unit.connect(80) as control:
            viewer.settimeout(PATIENCE)
            viewer.bind(("127.0.0.1", 0))
            port = viewer.getsockname()[1]
            control.sendall(f"GET /display_pic.cgi?cam=1&udp_port={port}&pkt_size=1000 HTTP/1.0\r\n\r\n".encode())

            def comes_whole():  # unless so many wait here that some are lost
                packets = {}
                while len({picture for picture, _ in packets}) < 3:
                    packet = viewer.recv(2000)
                    packets[packet[0], packet[1]] = packet[2:]
                    control.sendall(still_there)
                second = list(dict.fromkeys(number for number, _ in packets))[1]
                picture = b"".join(data for (number, _), data in sorted(packets.items()) if number == second)
                return picture.startswith(b"\xff\xd8") and picture.endswith(b"\xff\xd9") and "mjpeg" in probe(picture)

            self.assertTrue(becomes_true(comes_whole))

            def comes_again():
                for _ in range(1000):  # the unit keeps only the newest, and many old ones may wait here
                    packet = viewer.recv(2000)
                    control.sendall(still_there)
                control.sendall(packet[:2])  # as if it had been lost
                return any(viewer.recv(2000) == packet for _ in range(500))

            self.assertTrue(becomes_true(comes_again))

    def test_video_for_a_decoder(self):
        with Push(self.unit, "cam=1&fields=30&res=hi&format=mp4") as push:
            video = b"".join(part for part in push if push.type.startswith(b"image/zqmp4; xres=704; yres=576"))
        decoded = subprocess.run(
            ["ffprobe", "-v", "error", "-f", "m4v", "-count_frames", "-show_entries",
             "stream=width,height,nb_read_frames", "-of", "csv=p=0", "-"],
            input=video, capture_output=True, check=True)
        self.assertEqual((b"704,576,30", b""), (decoded.stdout.strip(), decoded.stderr))

    def test_a_lost_signal_is_told_and_the_other_cameras_go_on(self):
        with Push(self.unit, "seq=3&res=lo&repcamfail=1") as push:
            next(push)
            self.assertEqual("ok", self.unit.control("camera 2 none"))
            self.assertTrue(push.reaches(lambda jpeg: text_of(jpeg)[b"Number"] == b"2" and b"Camera-fail" in text_of(jpeg)))
            self.assertTrue(becomes_true(lambda: [push.next_number() for _ in range(10)].count(b"1") >= 8))
            self.unit.control("camera 2 test:320x240")
            self.assertTrue(push.reaches(lambda jpeg: size_of(jpeg) == (80, 60)))

    def test_a_source_of_rubbish_gives_no_signal(self):
        with tempfile.NamedTemporaryFile(suffix=".mp4") as file:
            file.write(bytes(range(256)) * 4000)
            file.flush()
            self.unit.control(f"camera 3 {file.name}")
            self.assertTrue(becomes_true(
                lambda: probe(self.unit.get("/display_pic.cgi?cam=3&fields=1")[2]) == "mjpeg,704,576,yuvj420p"))

    def test_a_file_of_one_picture_plays_at_its_own_speed(self):
        with tempfile.NamedTemporaryFile(suffix=".jpg") as file:
            file.write(self.unit.get("/display_pic.cgi?cam=1&fields=1&res=hi")[2])
            file.flush()
            self.unit.control(f"camera 3 {file.name}")

            def plays():
                begin = time.monotonic()
                with Push(self.unit, "cam=3&res=lo&fields=30") as push:
                    frames = [text_of(jpeg)[b"FrameNum"] for jpeg in push]
                self.assertEqual(30, len(frames))
                playing = list(itertools.dropwhile(lambda number: number == b"0", frames))  # once the file is open
                self.assertGreater(len(playing), 20)
                self.assertNotIn(b"0", playing)  # of the picture that tells of a lost signal
                self.assertGreater(time.monotonic() - begin, 1)

            eventually(plays)

    def test_black_is_black_and_white_is_white(self):
        with tempfile.NamedTemporaryFile(suffix=".mp4") as film:
            subprocess.run(
                ["ffmpeg", "-v", "error", "-y", "-f", "lavfi", "-i",
                 "color=black:s=352x576:r=25:d=1[a];color=white:s=352x576:r=25:d=1[b];[a][b]hstack", "-pix_fmt",
                 "yuv420p", film.name], check=True)
            self.unit.control(f"camera 3 {film.name}")
            single = "/display_pic.cgi?cam=3&fields=1&res=hi"
            self.assertTrue(becomes_true(lambda: text_of(self.unit.get(single)[2])[b"FrameNum"] != b"0"))
            seen = {"mjpeg": shown("mjpeg", self.unit.get(single)[2])}
            for kind, codec in ("m4v", 3), ("h264", 4):
                self.unit.console(f"svars trans_codec[3] {codec}")
                with Push(self.unit, "cam=3&fields=8&res=hi&format=mp4") as push:
                    seen[kind] = shown(kind, b"".join(part for part in push if not push.type.startswith(b"text")))
        for kind, (left, right) in seen.items():
            self.assertLess(left, 5, kind)
            self.assertGreater(right, 250, kind)

    def test_a_bit_rate_holds_pictures_back(self):
        begin = time.monotonic()
        with Push(self.unit, "cam=1&res=med&fields=12&rate=800") as push:  # kbit/s
            sizes = [len(jpeg) for jpeg in push]
        self.assertEqual(12, len(sizes))
        self.assertGreaterEqual(time.monotonic() - begin, sum(sizes[:-1]) * 8 / 800000)

    def test_a_fast_camera_keeps_to_the_wanted_rate(self):
        def usual_step():
            with Push(self.unit, "cam=3&res=med&format=mp4&fields=30") as push:
                texts = [text_of(part) for part in push if push.type == b"text/plain"]
            times, numbers = ([int(text[name]) for text in texts] for name in (b"MSec", b"FrameNum"))
            steps = [(later - earlier) % 1000 for earlier, later in itertools.pairwise(times)]
            return sum(steps) / max(1, numbers[-1] - numbers[0])  # which count those for which there was no time

        with tempfile.NamedTemporaryFile(suffix=".mp4") as film:
            subprocess.run(["ffmpeg", "-v", "error", "-y", "-f", "lavfi", "-i", "testsrc=s=320x240:r=60:d=2", film.name],
                           check=True)
            self.plug_in("none", "none", film.name, "none")
            for rate, least, most in (25, 37, 43), (50, 18.5, 22), (60, 15, 18):  # ms
                self.unit.console(f"svars trans_rate[4] {rate}")
                self.assertTrue(becomes_true(lambda: least <= usual_step() <= most), rate)

    def test_a_camera_that_is_switched_off_is_shown_to_nobody(self):
        with Push(self.unit, "seq=3&res=lo") as push:
            next(push)
            self.unit.console("svars cam_mode[1] 0")
            self.assertEqual(404, self.unit.get("/display_pic.cgi?cam=2&fields=1")[0])
            # Some may have been on their way.
            self.assertTrue(becomes_true(lambda: {push.next_number() for _ in range(10)} == {b"1"}))
            self.unit.console("svars cam_mode[1] 2")
            self.assertTrue(push.reaches(lambda jpeg: text_of(jpeg)[b"Number"] == b"2"))

    def test_a_network_camera_comes_and_goes(self):
        camera = RtspCamera()
        with Push(self.unit, "cam=3&res=hi&repcamfail=1") as push:
            self.unit.control(f"camera 3 {camera.address}")
            self.assertTrue(push.reaches(lambda jpeg: size_of(jpeg) == (480, 272)))
            camera.close()
            self.assertTrue(push.reaches(lambda jpeg: b"Camera-fail" in text_of(jpeg)))

    def test_a_network_cameras_picture_is_shown_when_it_is_there(self):
        camera = StepCamera((40, 100, 160, 220), login=("guard", "a:b/c"))
        address = camera.address.replace("//", "//guard:a%3Ab%2Fc@")
        self.unit.control(f"camera 3 {address}")  # first: to look at each picture of the one before takes long
        with Push(self.unit, "cam=3&res=hi&repcamfail=1") as push:
            seen = {}

            def brightness_of(jpeg):  # many are alike but for their text
                scan = jpeg[jpeg.index(b"\xff\xda"):]
                if scan not in seen:
                    seen[scan] = shown("mjpeg", jpeg)[0]
                return seen[scan]

            def shows(brightness):
                end = time.monotonic() + 10
                return any(b"FrameNum: 00000000" not in jpeg[:1200] and abs(brightness_of(jpeg) - brightness) < 6
                           for jpeg in itertools.takewhile(lambda _: time.monotonic() < end, push))

            def attempt():  # a busy machine may have no time for one
                for index, brightness in enumerate((28, 98, 168, 238)):  # of values from 0 to 255
                    camera.show(index)  # and no other one behind it
                    self.assertTrue(shows(brightness))

            eventually(attempt)
            # What follows says that the camera is silent, and never shows an old picture.
            self.assertTrue(push.reaches(lambda jpeg: text_of(jpeg)[b"Camera-fail"] == b"the camera sends nothing any more"))
        camera.close()

    def test_a_network_camera_may_begin_before_it_answers(self):
        camera = StepCamera((160,))
        camera.early = b"".join(camera.packets(0))  # and no other one comes
        self.unit.control(f"camera 3 {camera.address}")
        with Push(self.unit, "cam=3&res=lo") as push:
            self.assertTrue(push.reaches(lambda jpeg: abs(shown("mjpeg", jpeg)[0] - 168) < 6))
        camera.close()

    def test_a_camera_that_fails_says_why(self):
        camera = StepCamera((40,), login=("guard", "secret"))
        closed = self.enterContext(socket.socket())
        closed.bind(("127.0.0.1", 0))  # and doesn't listen
        refusing = closed.getsockname()[1]
        with tempfile.NamedTemporaryFile(suffix=".mp4") as rubbish:
            rubbish.write(bytes(range(256)) * 4000)
            rubbish.flush()
            for source, reason in (
                    (f"rtsp://127.0.0.1:{refusing}/", "nothing answers at this port"),
                    (f"http://127.0.0.1:{refusing}/", "nothing answers at this port"),
                    ("rtsp://no..name/", "there is no host of this name"),
                    (camera.address.replace("//", "//guard:wrong@"), "the log-in is refused"),
                    ("/no/such/film.mp4", "there is no such file"),
                    (rubbish.name, "there is no video in it"),
                    ("none", "nothing is connected")):
                self.unit.control(f"camera 3 {source}")
                self.assertTrue(becomes_true(lambda: reason in self.unit.console("CAMERAS")), (source, reason))
                jpeg = self.unit.get("/display_pic.cgi?cam=3&fields=1")[2]
                self.assertIn(f"Camera-fail: {reason}\r\n".encode(), jpeg, source)
        self.assertTrue(becomes_true(lambda: b"Camera 3 has no picture: " in self.unit.get("/logs/log.txt")[2]))
        camera.close()

    def test_a_profile_can_be_set_while_it_is_watched(self):
        with Push(self.unit, "cam=1&res=med&format=mp4") as push:
            next(push)
            self.unit.console("svars trans_codec[4] 4", "svars trans_rate[4] 10")
            self.assertTrue(push.reaches(lambda _: push.type == b"video/h264; xres=352; yres=288"))

            def takes_its_time():
                begin = time.monotonic()
                for _ in range(40):  # each with its text
                    next(push)
                return time.monotonic() - begin > 1.5

            self.assertTrue(becomes_true(takes_its_time))  # once those that may wait here are read

    def test_a_viewer_who_hardly_reads_disturbs_nobody(self):
        def attempt():
            with Push(self.unit, "cam=1&res=hi", receive_buffer=4096) as slow, Push(self.unit, "cam=1&res=hi") as fast:
                frames = [int(text_of(next(fast))[b"FrameNum"]) for _ in range(100)]
                slow.socket.recv(1)
                self.assertEqual(list(range(frames[0], frames[0] + 100)), frames)

        self.unit.console("svars trans_rate[3] 8")  # a busy machine has no time for more
        self.addCleanup(self.unit.console, "svars trans_rate[3] 25")
        eventually(attempt)

    def test_a_slow_viewer_sees_the_present(self):
        def attempt():
            with Push(self.unit, "cam=1&res=hi", receive_buffer=32768) as slow:
                begin = time.monotonic()
                while time.monotonic() < begin + 5:
                    text = text_of(next(slow))
                    time.sleep(0.25)
                shown = time.strptime(f"{text[b'Date'].decode()} {text[b'Time'].decode()}", "%d/%m/%Y %H:%M:%S")
                self.assertLess(time.time() - calendar.timegm(shown), 3)

        eventually(attempt)

    def test_vlc_finds_the_first_part(self):
        with self.unit.connect(80) as player:
            player.sendall(b"GET /display_pic.cgi?cam=1 HTTP/1.1\r\nUser-Agent: VLC/3.0.18 LibVLC/3.0.18\r\n\r\n")
            self.assertIn(b"\r\n\r\n\r\n--" + BOUNDARY, receive_until(player, BOUNDARY + b"\n"))

    def test_cameras_take_turns(self):
        def attempt():
            with Push(self.unit, "seq=5&dwell=1&duration=3&res=lo") as push:
                numbers = [text_of(jpeg)[b"Number"] for jpeg in push]
            self.assertEqual([b"1", b"3", b"1"], [number for number, _ in itertools.groupby(numbers)])

        eventually(attempt)

    def test_a_camera_unit_shows_its_own_picture(self):
        with Unit(product="wmt5") as unit:
            self.assertEqual("mjpeg,704,576,yuvj420p", probe(unit.get("/display_pic.cgi?cam=1&fields=1&res=hi")[2]))
            self.assertEqual(404, unit.get("/display_pic.cgi?cam=2&fields=1")[0])
            self.assertIn("WMT5> ", unit.console())

    def test_a_camera_is_remembered_and_brings_no_others(self):
        with Unit(*NO_CAMERAS, "--camera", "6=test:160x120") as unit:
            for _ in "as it was named", "without its name":
                self.assertEqual(b"47,0", unit.get("/variable.cgi?variable=live_cam")[2])  # 1 to 4, and 6
                unit.stop()
                unit.options = ()
                unit.start()
            unit.stop()
            unit.options = "--camera", "6=test:352x288"
            unit.start()
            self.assertIn("352,288", probe(unit.get("/display_pic.cgi?cam=6&fields=1&res=hi")[2]))
            unit.stop()
            unit.options = ()
            os.remove(f"{unit.data}/cameras")
            os.mkdir(f"{unit.data}/cameras")  # it can't be read: no street stands in for a camera
            unit.start()
            self.assertIn("The cameras at this machine are missing until the next start", unit.output())
            self.assertEqual(4, unit.console("CAMERAS").count("nothing is connected"))

    def test_what_is_not_there(self):
        for query in "cam=77", "cam=0", "cam=1&res=huge", "seq=0000000000000000&cam=-5":
            self.assertEqual(404, self.unit.get(f"/display_pic.cgi?{query}&fields=1")[0], query)

    def test_the_last_viewer_ends_the_encoding(self):
        with Push(self.unit, "cam=1&res=lo") as first, Push(self.unit, "cam=1&res=lo") as second:
            next(first), next(second)
            self.assertIn("Camera 1 (1, 2)", self.unit.console("IMG_STREAMS"))
            first.__exit__()
            next(second)
        self.assertTrue(becomes_true(lambda: "Camera 1 (1, 2)" not in self.unit.console("IMG_STREAMS")))


if __name__ == "__main__":
    unittest.main()
