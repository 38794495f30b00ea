"""Cameras on the network, played by a small web server."""

import base64
import http.server
import re
import struct
import subprocess
import threading
import time
import unittest

from rtspcamera import BusyTalker, RtspCamera, StepCamera, Talker
from test_listening import ADPCM, CHANNEL, TONE
from unit import CARD_VOLUME, NO_CAMERAS, Unit, becomes_true, put, receive_until


def login_of(name, password="secret"):
    return "Basic " + base64.b64encode(f"{name}:{password}".encode()).decode()


LOGIN = login_of("op")
SIZE_OF_RTSP = b"\x01\x10\x01\xe0"  # its pictures are 272 high and 480 wide


def make_picture(colour):
    made = subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i", f"color={colour}:s=320x240", "-frames:v", "1",
                           "-f", "mjpeg", "-"], capture_output=True, check=True)
    return made.stdout


class Camera(http.server.BaseHTTPRequestHandler):
    """Each address answers as one kind of camera does."""

    picture = make_picture("red")
    scan = picture[-300:]  # the unit adds its lines in front of it
    huge = picture[:-2] + bytes(7 << 20) + picture[-2:]
    lines = b"UTCoffset: 0\r\n" + b"Remark: too much\r\n" * (len(huge) // 18)

    def log_message(self, *_):
        pass

    def answer(self, kind, length=None):
        self.send_response(200)
        self.send_header("Content-Type", kind)
        if length is not None:
            self.send_header("content-length", str(length))
        self.end_headers()

    def send_stream(self):
        while not self.server.ended.wait(0.1) and self.server.gives.wait():
            if "lines" in self.path:
                self.wfile.write(b"--edge\r\nContent-Type: text/plain\r\n\r\n" + self.lines +
                                 b"--edge\r\nContent-Type: video/h264; xres=320; yres=240\r\n\r\n\0\0\0\1\x65tiny\r\n")
                continue
            picture = self.picture[:-200] if "cut" in self.path else self.huge if "huge" in self.path else self.picture
            length = f"Content-Length: {len(picture)}\r\n" if "length" in self.path else ""
            self.wfile.write(b"--edge\r\nContent-Type: image/jpeg\r\n" + length.encode() + b"\r\n" + picture + b"\r\n")

    def is_logged_in(self, login):
        if self.headers["Authorization"] == login:
            return True
        self.server.refused += 1
        self.send_response(401)
        self.send_header("WWW-Authenticate", 'Basic realm="camera"')
        self.end_headers()
        return False

    def do_GET(self):
        is_again = self.requestline in self.server.asked
        self.server.asked.add(self.requestline)
        if "once" in self.path and is_again:
            self.send_error(503)  # the connection before is still known
        elif self.path == "/single" and self.server.gives.wait():
            self.answer("image/jpeg")
            self.wfile.write(self.picture)
        elif self.path == "/locked?c=2" or self.path.startswith("/of/"):
            if self.is_logged_in(login_of(self.path[4:]) if self.path.startswith("/of/") else LOGIN):
                self.answer("image/jpeg", len(self.picture))
                self.wfile.write(self.picture)
        elif self.path == "/unit":  # it writes lines of its own into the picture, and a small one, but no end
            self.answer("image/jpeg")
            self.wfile.write(self.picture[:20])
            for marker, remark in ((0xFE, b"Version: 00.02\r\nNumber: 1\r\nName: Elsewhere\r\n"),
                                   (0xE1, b"\xff\xd8small\xff\xd9")):
                self.wfile.write(bytes([0xFF, marker]) + (len(remark) + 2).to_bytes(2, "big") + remark)
            self.wfile.write(self.picture[20:-2])
        elif self.path.startswith("/stream"):
            self.answer('multipart/x-mixed-replace; boundary="--edge"')
            self.server.watchers.add(self)
            try:
                self.send_stream()
            finally:
                self.server.watchers.remove(self)
        elif self.path == "/liar":
            self.answer("image/jpeg", 1 << 40)
        elif self.path == "/cut":
            self.answer("image/jpeg")
            self.wfile.write(self.picture[:-200])
        elif self.path == "/moved":
            self.send_response(302)
            self.send_header("Location", "/single")
            self.end_headers()
        else:
            self.send_error(404)


class NetworkCameras(unittest.TestCase):
    def setUp(self):
        self.server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Camera)
        self.server.handle_error = lambda *_: None  # the unit hangs up when it has seen enough
        self.server.daemon_threads = True
        self.server.asked = set()
        self.server.refused = 0
        self.server.watchers = set()  # of streams
        self.server.ended = threading.Event()
        self.server.gives = threading.Event()
        self.server.gives.set()
        threading.Thread(target=self.server.serve_forever, daemon=True).start()

    def tearDown(self):
        self.server.ended.set()
        self.server.gives.set()
        self.server.shutdown()
        self.server.server_close()

    def show(self, unit, camera, path, *settings, login=""):
        port = self.server.server_port
        unit.console(f"svars ip_cam_url[{camera - 1}] {login}127.0.0.1:{port}/{path}", f"svars cam_mode[{camera - 1}] 3",
                     *settings)

    def picture(self, unit, camera):
        return unit.get(f"/display_pic.cgi?cam={camera}&fields=1")[2]

    def test_every_kind_gives_its_pictures(self):
        with Unit() as unit:
            scan = Camera.scan
            for camera, path in enumerate(("single", "stream", "streamlengthonce", "unit"), 5):
                self.show(unit, camera, path)
                with self.subTest(path):
                    picture = becomes_true(lambda: scan in (shown := self.picture(unit, camera)) and shown)
                    self.assertTrue(picture)
                    self.assertIn(f"Number: {camera}\r\nName: Camera {camera}\r\n".encode(), picture)
                    self.assertNotRegex(picture, b"Elsewhere|small")
            recorded = "/variable.cgi?variable=record_active"
            self.assertTrue(becomes_true(lambda: int(unit.get(recorded)[2].split(b",")[0]) >> 4 & 15 == 15))

            unit.console("svars trans_rate[0] 1")  # the camera sends ten
            def skips_some():
                answer = unit.get("/display_pic.cgi?cam=6&fields=3&res=hi")[2]
                numbers = [int(number) for number in re.findall(rb"FrameNum: (\d+)", answer)]
                return any(after > before + 1 for before, after in zip(numbers, numbers[1:]))
            self.assertTrue(becomes_true(skips_some))

            # Through an input of the unit it has every size.
            self.show(unit, 9, "stream", "svars ipc_recode_mask 256,0")
            small = lambda: unit.get("/display_pic.cgi?cam=9&fields=1&res=lo")[2]
            self.assertTrue(becomes_true(lambda: scan not in small() and b"Camera-fail" not in small()))

    def test_is_left_alone_when_nobody_watches_any_more(self):
        with Unit("--movable-time") as unit:
            self.show(unit, 5, "stream", "svars ipc_unset_rec_mask 0,0")
            self.assertTrue(becomes_true(lambda: Camera.scan in self.picture(unit, 5)))
            self.assertTrue(becomes_true(lambda: len(self.server.watchers) == 1))  # it hears late that an earlier one left
            unit.control("time +60")
            self.assertTrue(becomes_true(lambda: not self.server.watchers))

    def test_waits_for_a_slow_camera_but_not_for_a_quick_one(self):
        with Unit("--movable-time") as unit:
            now = lambda: int(unit.get("/variable.cgi?variable=current_julian")[2])
            self.server.gives.clear()
            begun = now()
            self.show(unit, 5, "single")
            self.assertTrue(becomes_true(lambda: any("single" in one for one in self.server.asked)))
            unit.control("time +8")
            self.assertTrue(becomes_true(lambda: now() > begun + 11))  # it has looked at the camera meanwhile
            cameras = unit.console("CAMERAS")
            self.assertTrue("sends nothing" not in cameras or now() >= begun + 16, cameras)
            events = unit.get("/events.cgi?format=csv")[2]
            self.assertTrue(b", 5, Camera%20fail" not in events or now() >= begun + 16, events)
            self.server.gives.set()
            self.assertTrue(becomes_true(lambda: Camera.scan in self.picture(unit, 5)))
            self.show(unit, 5, "stream")
            received = lambda: unit.get("/variable.cgi?variable=ip_cam_pic_rx")[2].split(b",")
            self.assertTrue(becomes_true(lambda: self.server.watchers and int(received()[4]) > 4))
            self.server.gives.clear()
            unit.control("time +6")
            self.assertTrue(becomes_true(lambda: "the camera sends nothing" in unit.console("CAMERAS")))
            before = set(self.server.watchers)
            self.server.gives.set()  # what comes first may be as old as the silence
            self.assertTrue(becomes_true(lambda: self.server.watchers - before))

    def test_says_why_there_is_no_picture(self):
        with Unit() as unit:
            reasons = {"nothing": "the camera doesn't know the address", "locked?c=2": "the camera refuses the log-in, or asks for one",
                       "liar": "there is no picture at this address", "cut": "its pictures can't be read",
                       "streamcut": "its pictures can't be read",
                       "moved": "the camera sends its pictures at another address: /single"}
            for camera, (path, reason) in enumerate(reasons.items(), 5):
                self.show(unit, camera, path)
                with self.subTest(path):
                    self.assertTrue(becomes_true(lambda: re.search(rf"(?m)^ *{camera} .*{reason}", unit.console("CAMERAS"))))

    def test_logs_in_as_its_kind_says(self):
        with Unit() as unit:
            unit.stop()
            put(unit, {"ETC/IP_CAMS.INI": b"[Gate]\nimage_url=<ip>/locked?c=<cam>\nuser=op\npass=secret\n"})
            unit.start()
            port = self.server.server_port
            unit.console("svars ip_cam_url[4] 127.0.0.1", f"svars ip_cam_port[4] {port}", "svars ip_cam_number[4] 2",
                         "svars cam_mode[4] 3")
            self.assertTrue(becomes_true(lambda: Camera.scan in self.picture(unit, 5)))
            self.assertIn("GET /locked?c=2 HTTP/1.0", self.server.asked)
            self.assertNotIn("secret", unit.console("IPCAMS", "DEBUG"))

    def test_a_log_in_goes_to_its_camera_only(self):
        with Unit() as unit:
            unit.stop()
            put(unit, {"ETC/IP_CAMS.INI": b"[Gate]\nimage_url=<ip>\nuser=op\npass=secret\n[Yard]\nimage_url=<ip>\n"})
            unit.start()
            self.show(unit, 5, "locked?c=2")
            self.assertTrue(becomes_true(lambda: Camera.scan in self.picture(unit, 5)))
            neighbour = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Camera)
            neighbour.asked = set()
            neighbour.refused = 0
            threading.Thread(target=neighbour.serve_forever, daemon=True).start()
            self.addCleanup(neighbour.server_close)
            self.addCleanup(neighbour.shutdown)
            refused = lambda: unit.console("CAMERAS").count("refuses the log-in")
            unit.console("svars ip_cam_type[5] Yard", f"svars ip_cam_url[5] 127.0.0.1:{neighbour.server_port}/locked?c=2",
                         "svars cam_mode[5] 3")
            self.assertTrue(becomes_true(lambda: refused() == 1))
            unit.console("svars cam_mode[4] 0", "svars ip_cam_type[6] Yard")
            self.show(unit, 7, "locked?c=2")
            self.assertTrue(becomes_true(lambda: refused() == 2))

    def test_a_camera_can_have_a_kind_with_a_log_in_of_its_own(self):
        def kinds():
            return re.findall(r'"(\w+)"', unit.get("/variable.cgi?variable=ip_cams")[2].decode())
        def all_show():
            return all(Camera.scan in self.picture(unit, camera) for camera in (5, 6, 7, 12))
        with Unit() as unit:
            for camera, name in enumerate(("anna", "ben", "cara"), 5):
                self.show(unit, camera, f"of/{name}")
            self.show(unit, 12, "of/dora", login="dora:secret@")  # in the address it goes before that of the kind
            unit.get("/settings.frm?ip_cam_type_user[0]=anna&ip_cam_type_password[0]=secret")
            for place, (camera, name) in enumerate(((6, "ben"), (7, "cara")), len(kinds())):
                unit.get(f"/settings.frm?ip_cam_type_user[{place}]={name}&ip_cam_type_password[{place}]=secret"
                         f"&ip_cam_type[{camera - 1}]=JPEG_{camera}")
                self.assertTrue(becomes_true(lambda: f"JPEG_{camera}" in kinds()))
            self.assertTrue(becomes_true(all_show))
            # Neither another camera's kind is made nor one without a model.
            unit.get("/settings.frm?ip_cam_type[7]=JPEG_9&ip_cam_type[8]=OTHER_9&ip_cam_type[9]=JPEG_10")
            self.assertTrue(becomes_true(lambda: "JPEG_10" in kinds()))
            self.assertEqual(kinds(), ["JPEG", "MJPEG", "JPEG_6", "JPEG_7", "JPEG_10"])
            unit.stop()
            unit.start()
            self.assertTrue(becomes_true(all_show))

    def test_takes_a_log_in_at_once_and_keeps_it(self):
        with Unit() as unit:
            self.show(unit, 5, "locked?c=2")
            self.assertTrue(becomes_true(lambda: "refuses the log-in" in unit.console("CAMERAS")))
            unit.get("/settings.frm?ip_cam_type_user[0]=op&ip_cam_type_password[0]=secret")
            self.assertTrue(becomes_true(lambda: Camera.scan in self.picture(unit, 5)))
            self.assertNotIn(b"secret", unit.get("/variable.cgi?variable=ip_cam_type_password")[2])
            unit.stop()
            unit.start()
            self.assertTrue(becomes_true(lambda: Camera.scan in self.picture(unit, 5)))
            unit.stop()
            file = ["-i", f"{unit.data}/card.img@@{CARD_VOLUME}", "::/ETC/IP_CAMS.INI"]
            subprocess.run(["mdel", *file], check=True)
            subprocess.run(["mmd", *file], check=True)  # now nothing can be written there
            unit.start()
            unit.get("/settings.frm?ip_cam_type_user[0]=op")
            self.assertTrue(becomes_true(lambda: "can't be saved" in unit.console("type /logdrive/logs/log.txt")))

    def test_a_camera_that_refuses_the_log_in_is_asked_seldom(self):
        with Unit("--movable-time") as unit:
            self.show(unit, 5, "locked?c=2")
            self.assertTrue(becomes_true(lambda: "refuses the log-in" in unit.console("CAMERAS")))
            camera = RtspCamera(login=("op", "secret"))
            self.addCleanup(camera.close)
            unit.get(f"/settings.frm?ip_cam_url[6]={camera.address.replace('//', '//op:wrong@')}&cam_mode[6]=3&aud_rec_mask[0]=1024")
            self.assertTrue(becomes_true(lambda: "the log-in is refused" in unit.console("CAMERAS")))
            refused = self.server.refused
            unit.control("time +10")  # once it is asked soon, since it may only be starting
            self.assertTrue(becomes_true(lambda: self.server.refused > refused))
            refused = self.server.refused
            self.show(unit, 6, "nothing")  # which is asked every two seconds
            for _ in range(3):
                self.server.asked.clear()
                self.picture(unit, 5)  # whoever looks changes nothing
                self.assertTrue(becomes_true(lambda: "GET /nothing HTTP/1.0" in self.server.asked))
            self.assertEqual(self.server.refused, refused)
            self.assertLess(camera.refused, 12)  # asked every second for its picture or its sound it would be more
            unit.control("time +60")
            self.assertTrue(becomes_true(lambda: self.server.refused > refused))

    def test_a_camera_that_refuses_the_log_in_while_it_starts_is_soon_back(self):
        camera = RtspCamera(login=("nobody", "yet"))
        self.addCleanup(camera.close)
        with Unit(*NO_CAMERAS) as unit:
            unit.get(f"/settings.frm?ip_cam_url[4]={camera.address.replace('//', '//op:secret@')}&cam_mode[4]=3")
            self.assertTrue(becomes_true(lambda: "the log-in is refused" in unit.console("CAMERAS")))
            camera.login = "op", "secret"
            begun = time.monotonic()
            self.assertTrue(becomes_true(lambda: SIZE_OF_RTSP in unit.get("/display_pic.cgi?cam=5&fields=1&res=hi")[2]))
            self.assertLess(time.monotonic() - begun, 50)

    def test_rtsp_cameras_may_encrypt_or_send_datagrams_alone(self):
        """But nobody else sends pictures in the place of one."""
        with Unit(*NO_CAMERAS) as unit:
            other = RtspCamera(by_datagrams=True)
            self.addCleanup(other.close)
            other.datagrams.bind(("127.0.0.9", 0))
            unit.get(f"/settings.frm?ip_cam_url[8]={other.address}&cam_mode[8]=3")
            for number, how in enumerate(({"encrypts": True}, {"by_datagrams": True}, {"patience": 3}), 5):
                camera = RtspCamera(**how)
                self.addCleanup(camera.close)
                unit.get(f"/settings.frm?ip_cam_url[{number - 1}]={camera.address}&cam_mode[{number - 1}]=3")
                with self.subTest(how):
                    large = f"/display_pic.cgi?cam={number}&fields=1&res=hi"
                    self.assertTrue(becomes_true(lambda: SIZE_OF_RTSP in unit.get(large)[2]))
            self.assertNotIn(SIZE_OF_RTSP, unit.get("/display_pic.cgi?cam=9&fields=1&res=hi")[2])
            time.sleep(2 * camera.patience)
            self.assertLess(camera.begun, time.monotonic() - 2 * camera.patience)  # it was asked in time

    def test_who_sends_too_much_writes_over_nothing(self):
        for path in "streamhugelength", "streamlines":
            with self.subTest(path), Unit(*NO_CAMERAS) as unit:
                begun = time.monotonic()
                self.show(unit, 5, path)
                unit.wait_line(f"Pictures are lost: 127.0.0.1:{self.server.server_port} sends too much.")
                stored = int(re.search(r"(\d+) pictures stored", unit.console("record_stats"))[1])
                self.assertGreater(stored, 0)
                self.assertLess(stored * len(Camera.huge), (time.monotonic() - begun + 3) * (16 << 20))

    def test_an_rtsp_camera_is_heard(self):
        """Unless the unit has a microphone there"""
        for number, channel, *options in (5, 9), (1, CHANNEL, *TONE):
            camera = Talker()
            self.addCleanup(camera.close)
            with Unit(*NO_CAMERAS, *options) as unit:
                unit.get(f"/settings.frm?ip_cam_url[{number - 1}]={camera.address}&cam_mode[{number - 1}]=3")
                self.assertTrue(becomes_true(lambda: camera.client))
                with unit.connect(80) as client:
                    client.sendall(f"GET /display_pic.cgi?cam={number}&fields=0&repcamfail=1&audio=1&audmode=inline "
                                   "HTTP/1.0\r\n\r\n".encode())
                    receive_until(client, struct.pack(">3I", 0xABCDEF, ADPCM, channel))

    def test_the_only_connection_is_for_pictures(self):
        camera = BusyTalker()
        self.addCleanup(camera.close)
        with Unit(*NO_CAMERAS) as unit:
            unit.get(f"/settings.frm?aud_rec_mask[0]={1 << 8}&ip_cam_url[4]={camera.address}&cam_mode[4]=3")
            self.assertTrue(becomes_true(lambda: SIZE_OF_RTSP in unit.get("/display_pic.cgi?cam=5&fields=1&res=hi")[2]))

    def test_a_drawn_street_is_never_taken_for_a_real_camera(self):
        camera = RtspCamera()
        self.addCleanup(camera.close)
        with Unit(*NO_CAMERAS[2:]) as unit:
            def sizes(path):
                return set(re.findall(rb"\xff\xc0\0\x11\x08(....)", unit.get(path)[2], re.DOTALL))
            unit.get(f"/settings.frm?ip_cam_url[0]={camera.address}&cam_mode[0]=3")
            self.assertTrue(becomes_true(lambda: sizes("/display_pic.cgi?cam=1&fields=1&res=hi") == {SIZE_OF_RTSP}))
            begun = int(time.time()) + 1
            for _ in range(2):
                unit.stop()
                unit.start()
                self.assertTrue(becomes_true(lambda: sizes("/display_pic.cgi?cam=1&fields=1&res=hi") == {SIZE_OF_RTSP}))
            recorded = f"/replay_pic.cgi?seq=1&control=PLAY&fields=40&time={begun}"
            self.assertTrue(becomes_true(lambda: sizes(recorded) == {SIZE_OF_RTSP}))

    def test_an_rtsp_camera_is_one_like_any_other(self):
        camera = RtspCamera(login=("op", "a+b/c"))
        self.addCleanup(camera.close)
        with Unit(*NO_CAMERAS) as unit:
            def tells(reason):
                return becomes_true(lambda: re.search(f"(?m)^ *5 .*{reason}", unit.console("CAMERAS")))
            def gives(path):
                return becomes_true(lambda: SIZE_OF_RTSP in unit.get(path)[2])
            unit.get(f"/settings.frm?ip_cam_url[4]={camera.address}%250aPAUSE&cam_mode[4]=3")
            self.assertTrue(tells("its address makes no sense"))
            unit.get(f"/settings.frm?ip_cam_url[4]={camera.address}")
            self.assertTrue(tells("the camera asks for a log-in"))
            unit.get("/settings.frm?ip_cam_type_user[0]=op&ip_cam_type_password[0]=wrong")
            self.assertTrue(tells("the log-in is refused"))
            unit.get("/settings.frm?ip_cam_type_password[0]=a%2Bb/c")
            self.assertTrue(gives("/display_pic.cgi?cam=5&fields=1&res=hi"))
            self.assertEqual(unit.get("/variable.cgi?variable=ipc_recode_mask")[2], b"16,0")  # so motion is looked for
            self.assertTrue(becomes_true(lambda: re.search(
                r"image number=[1-9]\d*\r\n\tLast image used \d seconds", unit.console("IPCAMS"))))
            begun = int(time.time())
            unit.stop()
            unit.options = ()  # what its inputs showed, nothing, stays as well
            unit.start()
            self.assertTrue(gives("/display_pic.cgi?cam=5&fields=1&res=hi"))
            self.assertTrue(gives(f"/replay_pic.cgi?seq=10&fields=1&time={begun}"))
            self.assertEqual(unit.console("CAMERAS").count("nothing is connected"), 4)
            unit.get("/settings.frm?cam_mode[4]=0")
            self.assertTrue(becomes_true(lambda: camera.client.fileno() < 0))  # it has ended the connection

    def test_an_rtsp_camera_that_sends_all_but_pictures_is_asked_again(self):
        camera = StepCamera((40,))
        camera.report = struct.pack(">cBHBBHI", b"$", 3, 8, 0x80, 201, 1, 1)
        self.addCleanup(camera.close)
        with Unit(*NO_CAMERAS) as unit:
            unit.get(f"/settings.frm?ip_cam_url[4]={camera.address}&cam_mode[4]=3")
            camera.show(0)
            self.assertTrue(becomes_true(lambda: "the camera sends no more pictures" in unit.console("CAMERAS")))
            camera.show(0)
            self.assertTrue(becomes_true(lambda: "image number=2\r\n" in unit.console("IPCAMS")))

    def test_takes_over_from_another_unit(self):
        with Unit() as unit:
            unit.console("svars ip_cam_url[4] op:secret@127.0.0.9/snap.jpg", "svars cam_mode[4] 4")
            self.assertTrue(becomes_true(lambda: " 127.0.0.9 can't be reached" in unit.console("CAMERAS")))
            self.show(unit, 5, "single")
            self.assertTrue(becomes_true(lambda: Camera.scan in self.picture(unit, 5)))
