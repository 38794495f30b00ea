"""Cameras that move: over a serial line and over the network, by pages, other programs and alarms."""

import base64
import http.server
import json
import os
import re
import select
import threading
import time
import unittest
import urllib.parse

from test_web import curl
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true

PELCO_D, AXIS, CANON = 17, 34, 37
LOGIN = "Basic " + base64.b64encode(b"op:secret").decode()
STILL = bytes.fromhex("ff 01 00 00 00 00 01")
LEFT = bytes.fromhex("ff 01 00 04 3f 00 44")


class Line:
    """What cameras at a serial port hear."""

    def __init__(self, unit, port):
        self.file = os.open(f"{unit.data}/serial/com{port}", os.O_RDWR | os.O_NOCTTY | os.O_NONBLOCK)
        self.unread = b""

    def close(self):
        os.close(self.file)

    def read(self, seconds=0.05):
        while select.select([self.file], [], [], seconds)[0] and (data := self.take()):
            self.unread += data
            seconds = 0

    def take(self):
        try:
            return os.read(self.file, 4096)
        except OSError:  # the unit has gone
            return b""

    def hears(self, packet):
        """Whether it comes, and forgets all up to it."""
        def heard():
            self.read()
            return packet in self.unread
        found = becomes_true(heard)
        self.unread = self.unread.partition(packet)[2]
        return found


class Camera(http.server.BaseHTTPRequestHandler):
    """Notes what it is asked, and answers as a camera does that wants a session."""

    def log_message(self, *_):
        pass

    def do_GET(self):
        path = urllib.parse.unquote(self.path)
        if self.server.deaf.is_set() and "wvhttp" in path:
            self.server.ended.wait(PATIENCE)
            return
        if "127.0.0.9" in self.server.server_address and self.headers["Authorization"] != LOGIN:
            self.send_response(401)
            self.send_header("WWW-Authenticate", 'Basic realm="camera"')
            self.end_headers()
            return
        if "picture" not in path:
            self.server.asked.append(path)
        answer = next((text for word, text in (("Open", "connection_id=ab"), ("Priority", "priority=10"))
                       if word in path), "OK.")
        self.send_response(200 if "picture" not in path else 404)
        self.end_headers()
        self.wfile.write(answer.encode())


class Telemetry(unittest.TestCase):
    def setUp(self):
        self.unit = self.enterContext(Unit(*NO_CAMERAS, "--camera", "7=rtsp://op:secret@127.0.0.9:1/film"))
        self.line = Line(self.unit, 4)
        self.addCleanup(self.line.close)

    def set(self, **values):
        for name, value in values.items():
            name = re.sub(r"_at(\d+)$", r"[\1]", name)
            status, _, _ = self.unit.get("/settings.frm?" + urllib.parse.urlencode({name: value, "NOCACHE": 1}))
            self.assertEqual(status, 200)

    def move(self, **asked):
        status, _, answer = self.unit.get("/telemetry.cgi?" + urllib.parse.urlencode(asked))
        self.assertEqual(status, 200)
        return json.loads(answer)

    def use_serial_camera(self):
        self.set(telm_port_protocol_at3=PELCO_D, port_type_at3=3, baudrate_at3=4800, telm_cam_protocol_at0=PELCO_D)
        self.assertTrue(self.line.hears(STILL + bytes.fromhex("ff 01 00 21 00 00 22")))
        self.assertTrue(self.line.hears(STILL))

    def test_a_page_moves_a_camera_and_may_go_away(self):
        self.use_serial_camera()
        self.assertIn("4800", self.unit.control("serial 4"))
        answer = self.move(cam=1, page=7, step=2, pan=-15)
        self.assertEqual((answer["status"], answer["motion_off"]), ("Success", True))
        self.assertTrue(self.line.hears(LEFT))
        self.move(cam=1, page=7, step=1, pan=0)  # an older one that comes late
        self.assertEqual(self.move(cam=1, page=8, step=1, pan=15)["status"], "Camera Busy")
        for other in range(1001):
            self.move(cam=1, page=f"other {other}", step=1, pan=0)
        self.assertTrue(self.line.hears(LEFT))
        begun = time.monotonic()
        self.assertTrue(self.line.hears(STILL))  # nobody has asked for more
        self.assertLess(time.monotonic() - begun, 60)
        self.line.read(1.2)
        self.assertEqual(self.line.unread, b"")
        self.assertEqual(self.move(cam=1, page=8, step=2, preset=5)["preset"], 5)
        self.assertTrue(self.line.hears(bytes.fromhex("ff 01 00 07 00 05 0d")))
        self.assertEqual(self.move(cam=2, page=8, step=3, pan=15)["status"], "Telemetry Off")

    def test_an_account_moves_the_cameras_that_it_sees(self):
        self.use_serial_camera()
        self.set(telm_cam_protocol_at1=PELCO_D)
        owner, guest = (["--digest", "-u", f"{name}:pass"] for name in ("owner", "guest"))
        for options, account in (([], f"username=owner&password=pass&livecams={'f' * 16}&replaycams={'f' * 16}"),
                                 (owner, f"username=guest&password=pass&livecams={1:016x}")):
            curl(self.unit, "/useradmin.cgi", "-d", account + "&realm=Web&format=csv", *options)
        for step, (asked, user, status) in enumerate((("cam=1&preset=5", guest, 200), ("cam=2&preset=5", guest, 403),
                                                      ("cam=1&store=6", guest, 403), ("cam=1&store=6", owner, 200))):
            self.assertEqual(curl(self.unit, f"/telemetry.cgi?page=1&step={step}&{asked}", *user)[0], status, asked)
        self.assertTrue(self.line.hears(bytes.fromhex("ff 01 00 07 00 05 0d")))

    def test_other_programs_and_keys_move_a_camera(self):
        self.use_serial_camera()
        self.unit.console("tlmcmd *201~*907~")
        self.assertTrue(self.line.hears(bytes.fromhex("ff 01 00 07 00 07 0f")))
        self.assertIn("At preset 7", self.unit.console("tlm_cam_status 1"))

    def test_a_stop_of_the_unit_stops_its_cameras(self):
        self.use_serial_camera()
        self.move(cam=1, page=7, step=1, pan=-15)
        self.assertTrue(self.line.hears(LEFT))
        stop = threading.Thread(target=self.unit.stop)  # what is unread afterwards goes with the unit
        stop.start()
        self.assertTrue(self.line.hears(STILL))
        stop.join()

    def serve(self, address):
        server = http.server.ThreadingHTTPServer(address, Camera)
        server.handle_error = lambda *_: None  # the unit hangs up when a picture is none
        server.daemon_threads = True
        server.asked, server.deaf, server.ended = [], threading.Event(), threading.Event()
        threading.Thread(target=server.serve_forever, daemon=True).start()
        self.addCleanup(server.server_close)
        self.addCleanup(server.shutdown)
        self.addCleanup(server.ended.set)
        return server

    def test_a_camera_behind_an_input_is_asked_with_its_log_in(self):
        server = self.serve(("127.0.0.9", self.unit.port(80)))
        self.set(telm_cam_protocol_at6=AXIS)
        self.assertTrue(becomes_true(lambda: self.move(cam=7)["protocol"] == AXIS))
        self.move(cam=7, page=1, step=1, preset=2)
        self.assertTrue(becomes_true(lambda: "/axis-cgi/com/ptz.cgi?gotodevicepreset=2&camera=1" in server.asked))

    def test_cameras_on_the_network_are_asked_one_after_the_other(self):
        server = self.serve(("127.0.0.1", 0))
        address = f"127.0.0.1:{server.server_port}/picture"
        # Nobody looks at them. The second one has the number 3 there.
        self.set(ip_cam_url_at4=address, ip_cam_url_at5=address, ip_cam_number_at5=3, cam_mode_at4=3, cam_mode_at5=3,
                 telm_cam_protocol_at4=CANON, telm_cam_protocol_at5=AXIS)

        def asked(*requests):
            def in_order():
                rest = iter(list(server.asked))
                return all(any(request in one for one in rest) for request in requests)
            self.assertTrue(becomes_true(in_order), server.asked)

        close = "CloseCameraServer?connection_id=ab"
        asked(close, close)
        asked("camera=3")
        server.asked.clear()
        self.move(cam=5, page=1, step=1, pan=1)
        self.move(cam=5, page=1, step=2, pan=0)
        asked("OpenCameraServer", "Priority?connection_id=ab&priority=10", "GetCameraControl?connection_id=ab",
              "SetPTZSpeed?connection_id=ab&mode=direction&pan=400&tilt=400&zoom=1", "&mode=manual", "&p=right", "&p=stop",
              close)
        server.asked.clear()
        self.move(cam=6, page=1, step=3, pan=-15, tilt=3)
        self.move(cam=6, page=1, step=4, preset=4)
        asked("/axis-cgi/com/ptz.cgi?continuouspantiltmove=-100,20&camera=3", "continuouspantiltmove=0,0&camera=3",
              "gotodevicepreset=4&camera=3")

        # One that doesn't answer holds up nobody.
        server.deaf.set()
        self.move(cam=5, page=1, step=5, pan=1)
        self.assertEqual(self.move(cam=6, page=2, step=1, preset=1)["status"], "Success")
        asked("gotodevicepreset=1&camera=3")
        server.ended.set()
        self.assertTrue(becomes_true(lambda: self.move(cam=5)["status"] == "Response timeout"))


if __name__ == "__main__":
    unittest.main()
