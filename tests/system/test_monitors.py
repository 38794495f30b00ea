"""The unit's monitor, as its viewers and the units that it asks see it."""

import contextlib
import ftplib
import pathlib
import resource
import socket
import struct
import subprocess
import threading
import time
import unittest

from test_web import curl
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, eventually, put, receive_all, receive_until

IMAGES = pathlib.Path(__file__).resolve().parents[2] / "web/webpages/images"
RED, GREEN, BLUE = (255, 0, 0), (0, 255, 0), (0, 0, 255)
MEADOW = (74, 117, 60)  # in front of the street that test cameras show
RECORDED_ALARM = 0x20
PAIR = b"""\xef\xbb\xbf[Two cameras]
Width=1280
height=720
video_mode=hd720p
pixel_aspect_x=1
pixel_aspect_y=1
layout=PAIR,2, 0,180,640,360,520,0,any,half,0, 640,180,640,360,520,0,any,half,0
"""
PACKETS = b"HTTP/1.0 200 OK\r\nContent-type: video/kwvbinary\r\n\r\n"


def jpeg(colour):
    text = "0x%02X%02X%02X" % colour
    return subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i", f"color={text}:s=320x240", "-frames:v", "1",
                           "-f", "mjpeg", "-"], stdout=subprocess.PIPE, check=True).stdout


def packet(kind, data):
    return struct.pack(">BBI", kind, 0, len(data)) + data


def picture(camera, data=b"data", size=None, width=320, height=240, flags=0):
    """A packet with the header that all pictures have between units."""
    header = struct.pack(">2Ii2Ii", 0xDECADE11, 0, camera, 0, 0, len(data) if size is None else size) + \
        struct.pack(">16xI74x", flags) + struct.pack(">4H", width, height, width, height) + bytes(42)
    return packet(0, header + data)


def grey(data, size, *form):
    return subprocess.run(["ffmpeg", "-v", "error", *form, "-i", "-", "-vf", f"scale={size}", "-f", "rawvideo", "-pix_fmt", "gray",
                           "-"], input=data, stdout=subprocess.PIPE, check=True).stdout


def exactly(connection, size):
    data = bytearray()
    while len(data) < size:
        piece = connection.recv(size - len(data))
        if not piece:
            raise EOFError
        data += piece
    return bytes(data)


class Viewer:
    """A VNC client that keeps what it is sent."""

    def __init__(self, unit):
        self.connection = socket.socket(socket.AF_UNIX)
        self.connection.settimeout(PATIENCE)
        self.connection.connect(f"{unit.data}/monitor.sock")
        exactly(self.connection, 12)
        self.connection.sendall(b"RFB 003.008\n")
        exactly(self.connection, exactly(self.connection, 1)[0])
        self.connection.sendall(b"\x01")
        assert exactly(self.connection, 4) == bytes(4)
        self.connection.sendall(b"\x01")
        self.width, self.height = struct.unpack(">HH16x", exactly(self.connection, 20))
        self.name = exactly(self.connection, struct.unpack(">I", exactly(self.connection, 4))[0]).decode()
        self.connection.sendall(struct.pack(">BxxxBBBBHHHBBBxxx", 0, 32, 24, 0, 1, 255, 255, 255, 16, 8, 0))
        self.connection.sendall(struct.pack(">BxHi", 2, 1, 0))
        self.pixels = bytearray(self.width * self.height * 4)
        self.ask(False)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.connection.close()

    def ask(self, changes):
        self.connection.sendall(struct.pack(">BBHHHH", 3, changes, 0, 0, self.width, self.height))

    def update(self):
        (count,) = struct.unpack(">xxH", exactly(self.connection, 4))
        for _ in range(count):
            x, y, width, height, _ = struct.unpack(">HHHHi", exactly(self.connection, 12))
            for line in range(y, y + height):
                at = (line * self.width + x) * 4
                self.pixels[at:at + width * 4] = exactly(self.connection, width * 4)
        self.ask(True)

    def read_all(self):
        with contextlib.suppress(OSError):  # when it is closed
            while self.connection.recv(1 << 20):
                pass

    def colour(self, x, y):
        at = (y * self.width + x) * 4
        blue, green, red = self.pixels[at:at + 3]
        return red, green, blue

    def becomes(self, condition):
        """Whether it holds for what is seen before patience ends."""
        end = time.monotonic() + PATIENCE
        while not condition():
            if time.monotonic() > end:
                return False
            self.update()
        return True

    def has(self, x, y, wanted):
        return all(abs(a - b) <= 24 for a, b in zip(self.colour(x, y), wanted))

    def shows(self, x, y, wanted):
        return self.becomes(lambda: self.has(x, y, wanted))


class Peer:
    """Another unit that gives each connection the same answer, and keeps what it was asked."""

    def __init__(self, unit, answer, stays=True):
        self.answer, self.stays, self.requests, self.clients = answer, stays, [], set()
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.address = f"127.0.0.1:{self.listener.getsockname()[1]}"
        threading.Thread(target=self.serve, daemon=True).start()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.listener.close()

    @property
    def open(self):
        return len(self.clients)

    def serve(self):
        with contextlib.suppress(OSError):
            while True:
                threading.Thread(target=self.talk, args=self.listener.accept()[:1], daemon=True).start()

    def talk(self, connection):
        with connection, contextlib.suppress(OSError):
            request = b""
            while not request.endswith(b"\r\n\r\n"):
                request += connection.recv(4096) or b"\r\n\r\n"
            self.requests.append(request.decode())
            answer = self.answer(request) if callable(self.answer) else self.answer
            self.clients.add(connection)
            with contextlib.suppress(OSError):
                connection.sendall(answer)
                while self.stays and connection.recv(4096):
                    pass
            self.clients.remove(connection)


def connect(unit, *sources):
    unit.console(*(f"svars connections[{segment}] {source}" for segment, source in enumerate(sources)))


class Monitors(unittest.TestCase):
    def test_own_cameras(self):
        """A new unit shows its cameras to all viewers, though one of them doesn't read."""
        with Unit() as unit:
            unit.wait_line("vncviewer")
            mute = self.enterContext(socket.socket(socket.AF_UNIX))
            mute.connect(f"{unit.data}/monitor.sock")
            self.assertIn("Failed to write", unit.console("SAVEDISPLAY /nowhere/screen.tga"))
            eventually(lambda: self.save(unit))
            for _ in range(2):
                with Viewer(unit) as brief:
                    self.assertTrue(brief.shows(300, 345, MEADOW))
            self.watch(unit)
            self.turn_away_web_page(unit)
            self.give_nothing(unit)
            self.change_pixels(unit)
            mute.settimeout(PATIENCE)
            receive_all(mute)  # which ends: many of them would keep out all others

    def change_pixels(self, unit):
        """Viewers who want other pixels while they are being sent, as some do when the line is slow, get these."""
        formats = [struct.pack(">BxxxBBBBHHHBBBxxx", 0, bits, bits, 0, 1, 7, 7, 3, 0, 3, 6) for bits in (8, 32)]
        with Viewer(unit) as other, contextlib.ExitStack() as many:
            for encoding in (0, 5, 6, 16) * 3:
                fickle = many.enter_context(Viewer(unit))
                fickle.connection.sendall(struct.pack(">BxHi", 2, 1, encoding))
                threading.Thread(target=fickle.read_all, daemon=True).start()
                for number in range(1000):
                    fickle.connection.sendall(formats[number % 2])
                    fickle.ask(False)
            for _ in range(20):
                other.update()

    def give_nothing(self, unit):
        """A viewer may ask for a part of the screen without any width: nobody suffers for it."""
        class Strange(Viewer):
            def ask(self, changes):
                self.connection.sendall(struct.pack(">BxHi", 2, 1, 6) + struct.pack(">BBHHHH", 3, changes, 100, 100, 0, 100))

        with Viewer(unit) as other, Strange(unit):
            for _ in range(50):
                other.update()

    def save(self, unit):
        self.assertIn("Wrote 18 bytes of TGA header", unit.console("SAVEDISPLAY /mdd0/screen.tga", "dir /mdd0"))
        with contextlib.closing(ftplib.FTP()) as files:
            files.connect("127.0.0.1", unit.port(21), PATIENCE)
            files.login()
            image = bytearray()
            files.retrbinary("RETR /mdd0/screen.tga", image.extend)
        self.assertEqual(len(image), 18 + 1280 * 720 * 4)
        self.assertEqual(image[:18].hex(), "000002000000000000000000" + "0005" + "d002" + "2020")
        self.assertEqual(image[18 + 3::4].count(255), 1280 * 720)
        at = 18 + (345 * 1280 + 300) * 4
        self.assertLess(max(abs(a - b) for a, b in zip(image[at:at + 3], reversed(MEADOW))), 24)  # though nobody looks

    def turn_away_web_page(self, unit):
        """A browser lets the page of any site speak to the end of a tunnel."""
        with socket.socket(socket.AF_UNIX) as page:
            page.settimeout(PATIENCE)
            page.connect(f"{unit.data}/monitor.sock")
            page.sendall(b"GET / HTTP/1.1\r\nHost: localhost:5900\r\nOrigin: http://example.com\r\nUpgrade: websocket\r\n"
                         b"Connection: Upgrade\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n"
                         b"Sec-WebSocket-Protocol: binary\r\nSec-WebSocket-Version: 13\r\n\r\n")
            receive_all(page)  # which ends, before the page could ask for pictures

    def watch(self, unit):
        resource.setrlimit(resource.RLIMIT_NOFILE, (4096, resource.getrlimit(resource.RLIMIT_NOFILE)[1]))
        with contextlib.ExitStack() as many, Viewer(unit) as idle:
            for _ in range(1100):  # more than fit into a set of descriptors
                many.enter_context(unit.connect(80))
            with Viewer(unit) as viewer:
                self.assertEqual((viewer.width, viewer.height), (1280, 720))
                self.assertTrue(viewer.shows(300, 345, MEADOW))
                for _ in range(100):
                    viewer.update()
            self.assertEqual(idle.name, "HXR2")

    def test_cameras_come_and_go(self):
        """Own inputs and cameras on the network: nobody takes an old picture for what there is, and when nobody looks any
        more, nothing is asked for."""
        with Unit(*NO_CAMERAS[2:], "--camera", "1=test:352x288", "--movable-time") as unit, \
                Peer(unit, b"HTTP/1.0 200 OK\r\nContent-type: multipart/x-mixed-replace; boundary=x\r\n\r\n--x\r\n"
                           b"Content-Type: image/jpeg\r\n\r\n" + jpeg(RED) + b"\r\n--x\r\n") as camera, \
                Peer(unit, PACKETS + packet(1, jpeg(BLUE))) as other:
            unit.console(f"svars ip_cam_url[1] {camera.address}/film", "svars cam_mode[1] 3")
            connect(unit, "localhost/imgtext.cgi?cam=1", "localhost/imgtext.cgi?cam=2", f"{other.address}/display_pic.cgi?cam=1")
            lost = 23, 27, 33  # behind the text
            with Viewer(unit) as viewer:
                self.assertTrue(viewer.shows(960, 180, RED))
                for _ in range(2):
                    self.assertTrue(viewer.shows(320, 350, MEADOW))
                    unit.control("camera 1 none")
                    self.assertTrue(viewer.shows(320, 350, lost))
                    unit.control("camera 1 test:352x288")
                camera.answer = b"HTTP/1.0 404 Not found\r\n\r\n"
                unit.console("svars ip_cam_number[1] 2")  # it is asked anew
                self.assertTrue(viewer.shows(960, 350, lost))
                self.assertTrue(viewer.shows(320, 540, BLUE))
            unit.control("time +11")
            self.assertTrue(becomes_true(lambda: "not plugged in, 0 viewers" in unit.control("monitor")))
            self.assertTrue(becomes_true(lambda: other.open == 0))

    def test_shows_the_cameras_that_there_are(self):
        """As large as it can, until somebody arranges it"""
        with Unit(*NO_CAMERAS[2:], "--camera", "1=test:352x288") as unit:
            with Viewer(unit) as viewer:
                self.assertTrue(viewer.shows(320, 350, MEADOW))
                unit.console("svars cam_mode 2,0,0,0")
                self.assertTrue(viewer.shows(640, 700, MEADOW))
            unit.stop()
            unit.options = ["--camera", "1=test:352x288", "--camera", "5=test:352x288"]
            unit.start()
            self.assertTrue(becomes_true(lambda: "cam=5" in unit.console("svars connections[1]")))
            unit.console("svars layouts[0] 0", "svars cam_mode[1] 2")
            unit.stop()
            unit.start()
            self.assertNotIn("cam=2", unit.console("svars connections[1]"))

    def test_modes(self):
        """Pages find the layouts by name, and a selected mode holds from the next start on."""
        with Unit(*NO_CAMERAS) as unit:
            values = unit.console("svars vo_layout_count[3]", "svars vo_layout_count[4]", "svars vo_layout_width[816]", "svars vo_layout_title_x[816]",
                                  "svars vo_layout_top_left_x[843]", "svars vo_active_config[0]",
                                  "svars vo_selected_config[0] 4", "svars vo_active_config[0]")
            for wanted in ("vo_layout_count[3] = 7", "[4] = 9", "[816] = 424", "[816] = 304", "[843] = 960"):
                self.assertIn(wanted, values)
            with contextlib.closing(ftplib.FTP()) as files:
                files.connect("127.0.0.1", unit.port(21), PATIENCE)
                files.login()
                kept = bytearray()
                self.assertTrue(becomes_true(lambda: "vo_conf.dat" in " ".join(files.nlst("/mdd0/ETC")).lower()))
                files.retrbinary("RETR /mdd0/ETC/vo_conf.dat", kept.extend)
            self.assertEqual(bytes(kept), b"\x04" + bytes(71))
            unit.stop()
            put(unit, {"etc/voutconfig.ini": PAIR})
            pathlib.Path(unit.data, "monitor.edid").write_bytes(bytes(128))  # what the monitor says of itself
            unit.start()
            with unit.connect(5201) as log:
                unit.control("monitor plug")
                receive_until(log, b"supported formats 0x00000000")
            self.assertRegex(unit.console("svars vo_active_config[0]"), r"= ?4\b")
            values = unit.console("svars vo_name[5]", "svars vo_video_mode[5]", "svars vo_layout_segments[50]", "svars vo_layout_top_left_x[1201]",
                                  "svars vo_selected_config_str[0] Two cameras")
            for wanted in ("vo_name[5] = Two cameras", "vo_video_mode[5] = 5", "[50] = 2", "[1201] = 640"):
                self.assertIn(wanted, values)
            unit.stop()
            unit.start()
            self.assertRegex(unit.console("svars vo_active_config[0]"), r"= ?5\b")
            self.assertIn("vo_active_width[5] = 1280", unit.console("svars vo_active_width[5]", "svars vo_selected_config_str[0] No such"))
            unit.stop()
            unit.start()
            self.assertRegex(unit.console("svars vo_active_config[0]"), r"= ?3\b")
            self.assertIn('The monitor shows "HD Default", since "Safe mode" has no visible place',
                          unit.console("type /logdrive/logs/log.txt"))

    def test_other_units(self):
        """Segments that show the same unit ask it once, and its pictures come where they belong."""
        with Unit(*NO_CAMERAS) as unit, Viewer(unit) as viewer, \
                Peer(unit, PACKETS + packet(1, jpeg(RED))) as one, Peer(unit, PACKETS + packet(1, jpeg(BLUE))) as two:
            connect(unit, f"slaveip={one.address},cam=3", f"slaveip={two.address};user;secret,cam=1")
            self.assertTrue(viewer.shows(320, 180, RED))
            self.assertTrue(viewer.shows(960, 180, BLUE))
            self.assertEqual(one.requests[-1], "GET /zq_display_pic.cgi?seq=4 HTTP/1.0\r\n\r\n")
            self.assertIn("user;********,", unit.console("svars connections[1]"))
            connect(unit, f"slaveip={one.address},cam=3", f"slaveip={one.address},cam=1")
            self.assertTrue(becomes_true(lambda: "seq=5 " in one.requests[-1]), one.requests)

    def test_cameras_of_a_unit(self):
        """Each comes where it belongs, also when they change places or there are more places, and the connection is there as
        long as somebody looks."""
        both = PACKETS + picture(1, jpeg(RED)) + picture(3, jpeg(BLUE))
        with Unit(*NO_CAMERAS) as unit, Peer(unit, both) as peer, Peer(unit, PACKETS + picture(1, jpeg(GREEN), flags=RECORDED_ALARM)) as other:
            one, three = (f"{peer.address}/display_pic.cgi?cam={camera}" for camera in (1, 3))
            unit.control("monitor plug")
            with Viewer(unit) as viewer:
                connect(unit, three, one, f"{other.address}/display_pic.cgi?cam=1")
                self.assertTrue(viewer.shows(320, 180, BLUE))
                self.assertTrue(viewer.shows(960, 180, RED))
                self.assertTrue(becomes_true(lambda: "seq=5 " in peer.requests[-1]), peer.requests)
                before = len(peer.requests)
                unit.console(f'svars connections[0] "{one}","{three}"')
                self.assertTrue(viewer.shows(320, 180, RED))
                self.assertTrue(viewer.shows(960, 180, BLUE))
                self.assertEqual(len(peer.requests), before)
                self.assertTrue(viewer.shows(320, 540, GREEN))
                self.assertTrue(viewer.shows(320, 718, RED))
                unit.console("svars layouts[0] 0", "svars layouts[0] 99", "svars layouts[0] -1")
                self.assertTrue(viewer.shows(960, 360, RED))
                self.assertTrue(becomes_true(lambda: other.open == 0 and "seq=1 " in peer.requests[-1]), peer.requests)
                unit.console(f"svars connections[1] {one}", "svars layouts[0] 1")
                self.assertTrue(viewer.shows(960, 180, RED))
                self.assertTrue(viewer.shows(320, 540, GREEN))
                self.assertTrue(becomes_true(lambda: peer.open == 1))
            unit.control("monitor unplug")
            self.assertTrue(becomes_true(lambda: peer.open + other.open == 0))

    def test_a_slow_viewer(self):
        """He sees no two moments in one picture, and nobody waits for him."""
        cameras = PACKETS + b"".join(picture(camera, jpeg(colour)) for camera, colour in enumerate((RED, GREEN, BLUE), 1))
        with Unit(*NO_CAMERAS) as unit, Peer(unit, cameras) as peer, Viewer(unit) as slow, Viewer(unit) as other:
            one, two, three = (f"{peer.address}/display_pic.cgi?cam={camera}" for camera in (1, 2, 3))
            unit.console("svars layouts[0] 0")
            connect(unit, one)
            self.assertTrue(slow.shows(640, 700, RED))
            connect(unit, two)
            slow.connection.recv(1, socket.MSG_PEEK)  # the next picture begins
            connect(unit, three)
            self.assertTrue(other.shows(640, 700, BLUE))
            slow.update()
            self.assertTrue(slow.has(640, 20, slow.colour(640, 700)), slow.colour(640, 20))
            self.assertTrue(slow.shows(640, 700, BLUE))

    def test_who_does_not_read_makes_room(self):
        with Unit(*NO_CAMERAS, "--movable-time") as unit, Viewer(unit) as guard, contextlib.ExitStack() as others:
            guard.update()
            for _ in range(31):
                others.enter_context(Viewer(unit))
            unit.control("time +10")
            for _ in range(2):  # the first one may have been sent before
                guard.ask(False)
                guard.update()
            with Viewer(unit) as last:
                last.update()
                self.assertTrue(becomes_true(lambda: "32 viewers" in unit.control("monitor")))
                guard.ask(False)
                guard.update()

    def test_others_use_it(self):
        """Who sees all cameras may show pictures of a unit there while he looks at them, and an alarm shows its camera."""
        with Unit(*NO_CAMERAS[2:], "--camera", "1=test:352x288") as unit, Viewer(unit) as viewer, \
                Peer(unit, PACKETS + packet(1, jpeg(RED))) as one, Peer(unit, PACKETS + packet(1, jpeg(BLUE))) as two:
            accounts = [f"username={name}&password=pass&livecams={cameras}&replaycams={cameras}&realm=Web"
                        for name, cameras in (("owner", "f" * 16), ("two", "2"))]
            owner = ["--digest", "-u", "owner:pass"]
            for account in accounts:
                curl(unit, "/useradmin.cgi", "-d", account, *owner)
            connect(unit, *(f"{peer.address}/display_pic.cgi?cam=1" for peer in (one, two)))
            unit.console("svars layouts[0] 0", "svars zone_base[0] 1,2", f"svars alarm_mode[0] {0x1010},{0x1010}",
                         "svars zone_cams_lo[0] 1")
            self.assertTrue(viewer.shows(640, 700, RED))
            path = f"/display_pic.cgi?cam=2&slaveip={two.address}&opchan=0"  # "two" sees that camera here, but not there
            self.assertEqual(curl(unit, path, "--digest", "-u", "two:pass")[0], 403)
            self.assertEqual(curl(unit, path, "-H", "Origin: http://elsewhere.example", *owner)[0], 403)
            address = f"http://127.0.0.1:{unit.port(80)}{path}"
            with subprocess.Popen(["curl", "-s", *owner, address], stdout=subprocess.DEVNULL) as client:
                self.assertTrue(viewer.shows(640, 700, BLUE))
                client.terminate()
            self.assertTrue(viewer.shows(640, 700, RED))
            self.assertTrue(becomes_true(lambda: two.open == 0))
            unit.control("contact 1 closed")
            self.assertTrue(viewer.shows(640, 700, MEADOW))
            self.assertTrue(viewer.shows(640, 718, RED))  # the frame of a camera in alarm
            unit.control("contact 2 closed")  # both are shown
            self.assertTrue(viewer.shows(320, 350, MEADOW))
            unit.control("contact 2 open")
            self.assertTrue(viewer.shows(640, 700, MEADOW))
            unit.control("contact 1 open")
            self.assertTrue(viewer.shows(640, 700, RED))

    def test_why_there_is_no_picture(self):
        pictures = {file.stem: grey(file.read_bytes(), "80:45") for file in IMAGES.glob("*.jpg")}
        with Unit(*NO_CAMERAS, "--movable-time") as unit, Peer(unit, PACKETS) as silent, Peer(unit, PACKETS, False) as brief, \
                Peer(unit, b"HTTP/1.0 200 OK\r\nContent-type: text/html\r\n\r\n<html>") as strange, Viewer(unit) as viewer:
            video = subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i", "testsrc=s=320x240", "-frames:v", "2", "-bf", "0",
                                    "-f", "h264", "-"], stdout=subprocess.PIPE, check=True).stdout
            units = video.split(b"\0\0\1")[1:]
            silent.answer += packet(6, b"".join(b"\0\0\0\1" + unit for unit in units if unit[0] & 31 in (7, 8)) +
                                    b"\0\0\0\1" + units[-1])  # all but the picture with which a decoder can begin
            expected = {"localhost/imgtext.cgi?cam=1": "camfail", "127.0.0.1:1/display_pic.cgi?cam=1": "failedcon",
                        f"{silent.address}/display_pic.cgi?cam=1": "connected", f"{brief.address}/display_pic.cgi?cam=1": "slaveclosed",
                        f"{strange.address}/display_pic.cgi?cam=1": "lostcon",
                        "localhost/replay_pic.cgi?control=play&time=1&cam=1": "noimage", "": "notconn"}
            unit.console("svars disp_aspect_conv 0", "svars layouts[0] 3")
            connect(unit, *expected)

            def told():
                """In each of sixteen places: who looks too long is sent away."""
                screen = grey(bytes(viewer.pixels), "320:180", "-f", "rawvideo", "-pix_fmt", "bgr0", "-s", "1280x720")
                for place in range(len(expected)):
                    left, top = place % 4 * 80, place // 4 * 45
                    seen = b"".join(screen[line * 320 + left:][:80] for line in range(top, top + 45))
                    yield min(pictures, key=lambda name: sum(abs(a - b) for a, b in zip(seen, pictures[name])))
            self.assertTrue(viewer.becomes(lambda: list(told()) == list(expected.values())), list(told()))
            unit.console("svars connections[1] localhost/imgtext.cgi?cam=1")  # which is shown already, and has long told
            self.assertTrue(viewer.becomes(lambda: list(told())[:2] == ["camfail"] * 2), list(told()))
            self.leave_one_of_two(unit, silent, brief)
            self.assertTrue(viewer.becomes(lambda: list(told())[:2] == ["connected", "notconn"]), list(told()))

    def leave_one_of_two(self, unit, silent, other):
        """What the silent unit still has to tell comes only where it is shown."""
        connect(unit, *[f"{silent.address}/display_pic.cgi?pps=3&cam=1"] * 2)
        self.assertTrue(becomes_true(lambda: "pps=3" in silent.requests[-1]))
        unit.console('svars connections[1] ""', f"svars connections[7] {other.address}/display_pic.cgi?pps=3&cam=1")
        self.assertTrue(becomes_true(lambda: any("pps=3" in request for request in other.requests)))  # now it holds
        unit.control("time +3")

    def test_login(self):
        """A unit that asks for a log-in gets the one of the connection; nobody here gets to see it."""
        refusal = b'HTTP/1.0 401 Unauthorized\r\nWWW-Authenticate: Basic realm="x"\r\n\r\n'
        picture = PACKETS + packet(1, jpeg(GREEN))
        with Unit(*NO_CAMERAS) as unit, Viewer(unit) as viewer, \
                Peer(unit, lambda request: picture if b"Authorization" in request else refusal) as peer:
            connect(unit, f"slaveip={peer.address};user;secret,cam=1")
            self.assertTrue(viewer.shows(320, 180, GREEN))
            self.assertIn("Authorization: Basic dXNlcjpzZWNyZXQ=", peer.requests[-1])
            with unit.connect(5201) as log:
                unit.console("logger all is said")
                self.assertNotIn(b"secret", receive_until(log, b"all is said"))
            text = unit.get("/notify.cgi?format=jsdeclare&groups=SV_VIDOUT")[2]
            self.assertIn(b"user;********,", text)
            self.assertNotIn(b"secret", text)
            unit.stop()
            unit.start()
            with Viewer(unit) as again, Peer(unit, refusal, False) as stranger:
                self.assertTrue(again.shows(320, 180, GREEN))
                # It is for that unit alone, and only as long as the settings name it.
                connect(unit, f"slaveip={peer.address};user;secret,cam=1", f"{stranger.address}/display_pic.cgi?cam=1")
                self.assertTrue(becomes_true(lambda: len(stranger.requests) > 1))
                unit.console(f"svars connections[2] slaveip={peer.address};user;secret,cam=1",
                             f"svars connections[2] slaveip={stranger.address};user;********,cam=3")  # as a page writes it back
                self.assertTrue(becomes_true(lambda: sum("seq=4 " in request for request in stranger.requests) > 1))
                connect(unit, f"{peer.address}/display_pic.cgi?cam=2")
                self.assertTrue(becomes_true(lambda: sum("seq=2 " in request for request in peer.requests) > 1))
            for request in stranger.requests + [request for request in peer.requests if "seq=2 " in request]:
                self.assertNotIn("Basic dXNlcjpzZWNyZXQ=", request)

    def test_accounts_of_one_unit(self):
        """Each place shows what its own account may see there."""
        seen = {b"Basic b25lOnNlY3JldA==": jpeg(RED), b"Basic dHdvOnNlY3JldA==": jpeg(BLUE)}

        def answer(request):
            picture = next((picture for account, picture in seen.items() if account in request), None)
            return PACKETS + packet(1, picture) if picture else \
                b'HTTP/1.0 401 Unauthorized\r\nWWW-Authenticate: Basic realm="x"\r\n\r\n'

        with Unit(*NO_CAMERAS) as unit, Viewer(unit) as viewer, Peer(unit, answer) as peer:
            connect(unit, f"slaveip={peer.address};one;secret,cam=1", f"slaveip={peer.address};two;secret,cam=1")
            self.assertTrue(viewer.shows(320, 180, RED))
            self.assertTrue(viewer.shows(960, 180, BLUE))

    def test_pictures_for_others(self):
        """A client here gets the pictures of a unit that the monitor shows, and they can be recorded."""
        red, unasked = jpeg(RED), picture(2, jpeg(BLUE))
        with Unit(*NO_CAMERAS) as unit, Peer(unit, PACKETS + unasked + packet(1, red), False) as peer:
            connect(unit, f"{peer.address}/display_pic.cgi?cam=1")
            path = "/display_pic.cgi?cam=4&fields=1&slaveip="
            self.assertTrue(becomes_true(lambda: unit.get(path + peer.address)[0] == 200))
            _, headers, body = unit.get(path + peer.address)
            self.assertEqual(body, unasked + packet(1, red))
            self.assertEqual(headers["Content-Security-Policy"], "sandbox")  # else its pages would be the unit's own
            self.assertIn("GET /display_pic.cgi?cam=4&fields=1 ", peer.requests[-1])
            self.assertEqual(unit.get(path + "10.9.9.9")[0], 403)
            unit.console("svars vout_record_mask 1")  # among the recordings of this unit's camera 1, while there are none
            self.assertTrue(becomes_true(lambda: "Monitor 1 isn't recorded: camera 1 is" in unit.console("type /logdrive/logs/log.txt")))
            unit.console("svars unset_rec_cam[0] 0,0")
            scan = red[red.index(b"\xff\xda"):]
            self.assertTrue(becomes_true(lambda: scan in unit.get(
                f"/replay_pic.cgi?seq=1&fields=1&time={int(time.time()) - 60}")[2]))

    def test_hostile_units(self):
        """Whatever another unit sends, the other segments go on, and so does that one with the next good answer."""
        red = PACKETS + packet(1, jpeg(RED))
        with Unit(*NO_CAMERAS) as unit, Viewer(unit) as viewer, Peer(unit, red) as good, Peer(unit, red, False) as bad:
            connect(unit, f"{good.address}/display_pic.cgi?cam=1", f"{bad.address}/display_pic.cgi?cam=1")
            self.assertTrue(viewer.shows(960, 180, RED))
            for answer in (PACKETS + bytes.fromhex("08007fffffff"), PACKETS + packet(0, b""), PACKETS + picture(33),
                           PACKETS + picture(0), PACKETS + picture(-1), PACKETS + picture(1, size=1 << 30),
                           PACKETS + picture(1, width=65535, height=65535),
                           b"HTTP/1.0 200 OK\r\n" + b"x" * 2000, PACKETS + packet(6, b"\0\0\1\xB6\x50data"),
                           b"HTTP/1.0 200 OK\r\nContent-type: text/html\r\n\r\n<html>"):
                bad.answer = answer
                before = len(bad.requests)
                self.assertTrue(becomes_true(lambda: len(bad.requests) > before), answer[:80])
                connect(unit, f"{good.address}/display_pic.cgi?cam=1", f"{bad.address}/display_pic.cgi?cam=1&x={before}")
            bad.answer = PACKETS + packet(1, jpeg(BLUE))
            self.assertTrue(viewer.shows(960, 180, BLUE))
            self.assertTrue(viewer.shows(320, 180, RED))


if __name__ == "__main__":
    unittest.main()
