"""Cameras that move: over a serial line and over the network, by pages, other programs and alarms."""

import base64
import contextlib
import http.server
import itertools
import json
import os
import re
import select
import socket
import threading
import time
import unittest
import urllib.parse

from test_pages import SHOWING, not_shown
from test_web import curl
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, put

PELCO_D, AXIS, SONY, CANON = 17, 34, 36, 37
LOGIN = "Basic " + base64.b64encode(b"op:secret").decode()
REFUSALS = {"refuses": 500, "forbids": 403}
STILL = bytes.fromhex("ff 01 00 00 00 00 01")
LEFT = bytes.fromhex("ff 01 00 04 3f 00 44")

# Chooses a protocol for camera 2 as a person does, and tells after how many minutes the camera goes home.
CHOOSING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe src="/settings/ptz.html?camera=2"></iframe>
<script type="module">
import { variables } from "/unit.js";
for (let chosen = false;; await new Promise(done => setTimeout(done, 200))) {
    const kinds = document.querySelector("iframe").contentDocument.querySelectorAll("select")[1];
    if (kinds?.querySelector("[value='34']") && !chosen) {
        chosen = true;
        kinds.value = 34;
        kinds.dispatchEvent(new Event("change"));
    }
    const values = await variables(["telm_cam_protocol", "telm_park_timeout"]);
    document.querySelector("pre").textContent = [...values.values()].map(([, second]) => second).join(" ");
}
</script>"""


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
        if trouble := next((one for one in self.server.missed if one[0] in path), None):
            self.server.missed.remove(trouble)
            _, how = trouble
            self.server.asked.append(how)
            if how == "keeps the connection":
                self.send_response(204)
                self.end_headers()
            if how == "never ends":
                self.send_response(200)
                self.flush_headers()
                while not self.server.ended.wait(0.1):
                    self.wfile.write(b"And: so on\r\n")
            if how in ("hangs", "keeps the connection"):
                self.server.ended.wait(PATIENCE)
            elif how in REFUSALS:
                self.send_error(REFUSALS[how])
            elif how == "denies":  # which is a good answer to HTTP
                self.send_response(200)
                self.end_headers()
                self.wfile.write(b"--- No right to control")
            return
        if "127.0.0.9" in self.server.server_address and self.headers["Authorization"] != LOGIN:
            self.server.refused.append(path)
            self.send_response(401)
            self.send_header("WWW-Authenticate", 'Basic realm="camera"')
            self.end_headers()
            return
        if "picture" not in path:
            self.server.asked.append(path)
            time.sleep(self.server.pause)
        answer = next((text for word, text in (("Open", "connection_id=ab"), ("Priority", "priority=10"))
                       if word in path), "OK.")
        self.send_response(200 if "picture" not in path else 404)
        self.end_headers()
        self.wfile.write(answer.encode())


class Telemetry(unittest.TestCase):
    def setUp(self):
        self.unit = self.enterContext(Unit(*NO_CAMERAS, "--movable-time", "--camera", "7=rtsp://op:secret@127.0.0.9:1/film"))
        self.line = Line(self.unit, 4)
        self.addCleanup(lambda: self.line.close())
        self.steps = itertools.count()

    def set(self, **values):
        for name, value in values.items():
            name = re.sub(r"_at(\d+)$", r"[\1]", name)
            status, _, _ = self.unit.get("/settings.frm?" + urllib.parse.urlencode({name: value, "NOCACHE": 1}))
            self.assertEqual(status, 200)

    def move(self, **asked):
        status, _, answer = self.unit.get("/telemetry.cgi?" + urllib.parse.urlencode(asked))
        self.assertEqual(status, 200)
        return json.loads(answer)

    def press(self, **asked):
        """A page says which of its buttons are down: those of camera 5."""
        return self.move(cam=5, page=1, step=next(self.steps), **asked)

    @contextlib.contextmanager
    def held(self, server, moves, **asked):
        """Camera 5 has begun to turn for somebody who holds the buttons, and in the end lets go."""
        let_go = threading.Event()

        def hold():
            while not let_go.is_set():
                self.press(**asked)
                let_go.wait(0.3)
        finger = threading.Thread(target=hold)
        finger.start()
        try:
            self.assert_asked(server, moves)
            yield
        finally:
            let_go.set()
            finger.join()
        self.press()

    def use_serial_camera(self):
        # The speed comes before the use: a port that is open would be opened again, and hear nothing meanwhile.
        self.set(telm_port_protocol_at3=PELCO_D, baudrate_at3=4800, port_type_at3=3, telm_cam_protocol_at0=PELCO_D)
        self.assertTrue(self.line.hears(STILL + bytes.fromhex("ff 01 00 21 00 00 22")))
        self.assertTrue(self.line.hears(STILL))

    def test_a_page_moves_a_camera_and_may_go_away(self):
        self.use_serial_camera()
        self.assertIn("4800", self.unit.control("serial 4"))
        steps = itertools.count(2)

        def keeps_others_out():  # for a second, which may be short for a busy machine
            answer = self.move(cam=1, page=7, step=next(steps), pan=-15)
            return (answer["status"], answer["motion_off"]) == ("Success", True) and \
                self.move(cam=1, page="another", step=next(steps), pan=15)["status"] == "Camera Busy"
        self.assertTrue(becomes_true(keeps_others_out))
        self.assertTrue(self.line.hears(LEFT))
        self.move(cam=1, page=7, step=1, pan=0)  # an older one that comes late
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
        self.move(cam=1, page=8, step=3, zoom=5)
        self.assertTrue(self.line.hears(bytes.fromhex("ff 01 00 20 00 00 21")))
        begun = time.monotonic()
        self.assertTrue(self.line.hears(STILL))
        self.assertLess(time.monotonic() - begun, 60)
        self.assertEqual(self.move(cam=2, page=8, step=4, pan=15)["status"], "Telemetry Off")
        steps = itertools.count()

        def is_free():  # though somebody looks on
            self.move(cam=1, page="guest", step=next(steps))
            return self.move(cam=1, page="owner", step=next(steps), pan=-15)["status"] == "Success"
        self.assertTrue(becomes_true(is_free))

    def test_pages_tell_that_motion_detection_waits_for_the_camera(self):
        self.line.close()
        self.unit.stop()
        put(self.unit, {"showing.html": SHOWING, "choosing.html": CHOOSING})
        self.unit.start()
        self.line = Line(self.unit, 4)
        self.use_serial_camera()
        self.move(cam=1, page=7, step=1, preset=5)
        self.assertIsNone(not_shown(self.unit, {
            "/settings/motion.html": "Motion detection is off until the camera is home", "/choosing.html": "<pre>34 5<"}))

    def test_a_camera_turns_without_a_stop_while_the_finger_is_down(self):
        self.use_serial_camera()
        steps = itertools.count()

        def turns_on():
            self.line.unread = b""
            for _ in range(8):
                self.move(cam=1, page=7, step=next(steps), pan=-15)
                self.line.read(0.3)
                time.sleep(0.3)
            return LEFT in self.line.unread and STILL not in self.line.unread
        self.assertTrue(becomes_true(turns_on))
        self.assertTrue(self.line.hears(STILL))  # he has let go, or his browser has died

    def test_a_camera_whose_port_was_unplugged_stands_still_afterwards(self):
        self.use_serial_camera()
        self.move(cam=1, page=7, step=1, pan=-15)
        self.assertTrue(self.line.hears(LEFT))
        self.line.close()
        self.assertTrue(becomes_true(lambda: self.move(cam=1)["status"] == "Internal Comms Failure"))
        self.move(cam=1, page=7, step=2)  # it can't hear that
        time.sleep(0.5)
        self.line = Line(self.unit, 4)
        self.assertTrue(self.line.hears(STILL))
        self.assertTrue(becomes_true(lambda: self.move(cam=1)["status"] == "Success"))

    def test_a_port_follows_its_settings_and_is_given_back(self):
        self.use_serial_camera()
        self.set(baudrate_at3=9600)
        self.assertTrue(becomes_true(lambda: "9600" in self.unit.control("serial 4")))
        self.set(port_type_at3=5, telm_cam_protocol_at1=2)
        for name, value in (("telm_open_ports", b"0"), ("coax_telm_enable_mask", b"2,0"), ("rs485_telm_enable_mask", b"1,0")):
            self.assertTrue(becomes_true(lambda: self.unit.get(f"/variable.cgi?variable={name}")[2] == value), name)

    def test_the_first_port_moves_cameras_from_the_next_start_on(self):
        self.set(port_type_at0=3, telm_port_protocol_at0=PELCO_D)
        self.unit.stop()
        self.unit.start()
        self.assertTrue(becomes_true(lambda: self.unit.get("/variable.cgi?variable=telm_open_ports")[2] == b"1"))

    def test_an_account_moves_the_cameras_that_it_sees(self):
        self.use_serial_camera()
        self.set(telm_cam_protocol_at1=PELCO_D, telm_park_preset_at0=40)
        owner, guest = (["--digest", "-u", f"{name}:pass"] for name in ("owner", "guest"))
        for options, account in (([], f"username=owner&password=pass&livecams={'f' * 16}&replaycams={'f' * 16}"),
                                 (owner, f"username=guest&password=pass&livecams={1:016x}")):
            curl(self.unit, "/useradmin.cgi", "-d", account + "&realm=Web&format=csv", *options)
        # 95 opens the camera's menu, 40 is its home.
        for step, (asked, user, status) in enumerate((
                ("cam=1&preset=5", guest, 200), ("cam=2&preset=5", guest, 403), ("cam=1&store=6", guest, 403),
                ("cam=1&store=6", owner, 200), ("cam=1&preset=95", guest, 403), ("cam=1&menu=open", guest, 403))):
            self.assertEqual(curl(self.unit, f"/telemetry.cgi?page=1&step={step}&{asked}", *user)[0], status, asked)
        self.assertTrue(self.line.hears(bytes.fromhex("ff 01 00 07 00 05 0d")))
        steps = itertools.count(10)

        def gets(user, asked, answer):  # once the other one has let go
            return becomes_true(lambda: answer in curl(
                self.unit, f"/telemetry.cgi?page=1&step={next(steps)}&cam=1&{asked}", *user)[1])
        self.assertTrue(gets(guest, "preset=40", b'"Success"'))
        self.assertTrue(self.line.hears(bytes.fromhex("ff 01 00 07 00 28 30")))
        self.assertTrue(gets(owner, "menu=open", b'"open"'))
        self.assertTrue(self.line.hears(bytes.fromhex("ff 01 00 03 00 5f 63")))

    def test_other_programs_and_keys_move_a_camera(self):
        self.use_serial_camera()
        self.unit.console("tlmcmd *201~*907~")
        self.assertTrue(self.line.hears(bytes.fromhex("ff 01 00 07 00 07 0f")))
        self.assertIn("At preset 7", self.unit.console("tlm_cam_status 1"))

    def test_a_stop_of_the_unit_stops_its_cameras(self):
        server = self.use_network_camera(AXIS)
        self.use_serial_camera()
        server.missed.append(("move=0,0", "hangs up"))
        self.move(cam=5, page=8, step=1, pan=5)
        self.move(cam=1, page=7, step=1, pan=-15)
        self.assertTrue(self.line.hears(LEFT))
        self.assert_asked(server, "move=33,0")
        stop = threading.Thread(target=self.unit.stop)  # what is unread afterwards goes with the unit
        stop.start()
        self.assertTrue(self.line.hears(STILL))
        stop.join()
        self.assert_asked(server, "hangs up", "move=0,0")

    def serve(self, address):
        server = http.server.ThreadingHTTPServer(address, Camera)
        server.handle_error = lambda *_: None  # the unit hangs up when a picture is none
        server.daemon_threads = True
        server.asked, server.missed, server.deaf, server.ended = [], [], threading.Event(), threading.Event()
        server.pause, server.refused = 0, []
        threading.Thread(target=server.serve_forever, daemon=True).start()
        self.addCleanup(server.server_close)
        self.addCleanup(server.shutdown)
        self.addCleanup(server.ended.set)
        return server

    def test_a_camera_behind_an_input_is_asked_with_its_log_in(self):
        server = self.serve(("127.0.0.9", self.unit.port(80)))
        self.set(telm_cam_protocol_at4=AXIS, telm_cam_protocol_at6=AXIS, ip_cam_url_at4="rtsp://op:secret@127.0.0.9:1/film", cam_mode_at4=3)
        for camera in 5, 7:
            self.assertTrue(becomes_true(lambda: self.move(cam=camera)["protocol"] == AXIS))
            self.move(cam=camera, page=camera, step=1, preset=camera)
            asked = f"/axis-cgi/com/ptz.cgi?gotodevicepreset={camera}&camera=1"
            self.assertTrue(becomes_true(lambda: asked in server.asked))

    def use_network_camera(self, protocol, host="127.0.0.1"):
        """Camera 5, and all that it is asked from now on"""
        server = self.serve((host, 0))
        self.set(ip_cam_url_at4=f"{host}:{server.server_port}/picture", cam_mode_at4=3, telm_cam_protocol_at4=protocol)
        self.assertTrue(becomes_true(lambda: server.asked))

        def is_quiet():
            before = len(server.asked)
            time.sleep(0.8)
            return len(server.asked) == before
        self.assertTrue(becomes_true(is_quiet))
        server.asked.clear()
        return server

    def assert_asked(self, server, *requests):
        def in_order():
            rest = iter(list(server.asked))
            return all(any(request in one for one in rest) for request in requests)
        self.assertTrue(becomes_true(in_order), server.asked)

    def test_a_stop_that_a_camera_missed_is_said_again(self):
        for protocol, moves, stops in ((AXIS, "move=33,0", "move=0,0"), (SONY, "=right,8", "=stop,motor"),
                                       (CANON, "&p=right", "&p=stop")):
            server = self.use_network_camera(protocol)
            for how in "hangs up", "refuses", "hangs":
                with self.subTest(protocol=protocol, how=how):
                    with self.held(server, moves, pan=5):
                        server.asked.clear()
                        server.missed.append((stops, how))
                    self.assert_asked(server, how, stops)
                    time.sleep(0.8)
                    # Not for ever: a second time only where this machine has kept the camera from answering
                    self.assertLessEqual(sum(stops in one for one in server.asked), 2, server.asked)
                    server.asked.clear()

    def test_a_stop_reaches_a_camera_however_long_it_was_silent(self):
        server = self.use_network_camera(AXIS)
        with self.held(server, "=33,0", pan=5):
            server.missed += [("=0,0", "hangs up")] * 10000
        for _ in range(4):
            server.asked.clear()
            self.assert_asked(server, "hangs up")
            self.unit.control("time +60")
        server.missed.clear()
        self.assert_asked(server, "=0,0")

    def test_a_stop_that_a_camera_refuses_is_said_again(self):
        for protocol, how, *axes in (
                (AXIS, "forbids", ("pan", "move=33,0", "move=0,0"), ("zoom", "zoommove=33", "zoommove=0")),
                (SONY, "forbids", ("pan", "=right,8", "=stop,motor"), ("zoom", "=tele", "=stop,zoom")),
                (CANON, "denies", ("pan", "&p=right", "&p=stop"))):
            server = self.use_network_camera(protocol)
            for axis, moves, stops in axes:
                with self.subTest(protocol=protocol, axis=axis):
                    server.asked.clear()
                    with self.held(server, moves, **{axis: 5}):
                        server.missed += [(stops, how)] * 3
                    self.assert_asked(server, moves, how, how, how, stops)

    def test_a_stop_that_a_camera_refuses_is_said_again_when_it_refuses_the_position_too(self):
        server = self.use_network_camera(AXIS)
        with self.held(server, "=33,0", pan=5):
            server.missed += [("preset=2", "forbids")] + [("move=0,0", "refuses")] * 10000
        self.press(preset=2)
        self.assert_asked(server, "refuses", "forbids", "refuses")
        server.missed.clear()
        self.assert_asked(server, "forbids", "move=0,0")

    def test_a_slow_camera_is_asked_to_stop_for_two_minutes(self):
        server = self.use_network_camera(AXIS)
        with self.held(server, "=33,0", pan=5):
            server.missed += [("move=0,0", "hangs")] * 1000
        self.assert_asked(server, "hangs", "hangs")
        self.assertTrue(becomes_true(lambda: self.move(cam=5)["status"] == "Response timeout"))

        def is_left_alone():
            before = len(server.asked)
            for _ in range(2):  # during the first one may be under way
                self.unit.control("time +60")
                time.sleep(4)  # longer than the unit waits for an answer
            return len(server.asked) == before
        self.assertTrue(becomes_true(is_left_alone))

    def test_a_stop_that_may_have_overtaken_a_movement_is_said_again(self):
        server = self.use_network_camera(AXIS)
        server.missed.append(("=33,0", "hangs"))  # who knows when it turns
        self.move(cam=5, page=1, step=1, pan=5)
        self.assert_asked(server, "hangs")
        self.move(cam=5, page=1, step=2)
        self.assert_asked(server, "hangs", "move=0,0")
        self.unit.control("time +11")
        self.assert_asked(server, "hangs", "move=0,0", "move=0,0")

    def test_a_slow_camera_turns_for_nobody_who_has_let_go(self):
        server = self.use_network_camera(CANON)
        server.pause = 0.6
        steps = itertools.count(1)

        def turns():  # for who holds the button
            self.move(cam=5, page=1, step=next(steps), pan=5)
            return any("&p=right" in one for one in server.asked)
        self.assertTrue(becomes_true(turns))
        self.move(cam=5, page=1, step=next(steps))
        self.assert_asked(server, "&p=right", "&p=stop", "CloseCameraServer")
        server.asked.clear()
        self.move(cam=5, page=1, step=next(steps), pan=5)
        self.assert_asked(server, "OpenCameraServer")
        self.move(cam=5, page=1, step=next(steps))
        self.assert_asked(server, "OpenCameraServer", "&p=stop", "CloseCameraServer")
        self.assertFalse(any("&p=right" in one for one in server.asked), server.asked)

    def test_a_camera_stops_whose_operator_is_lost(self):
        self.line.close()
        self.unit.stop()
        put(self.unit, {"etc/daemons.ini": b"[keys]\nport=9001\npath=/tool/spipe/tlm\ninput_format=text\ndelim=10\n"
                                           b"total_field_size=1000\npersistent=1\n"})
        self.unit.start()
        self.line = Line(self.unit, 4)
        self.use_serial_camera()
        self.set(telm_port_protocol_at2=16, port_type_at2=3)
        with socket.create_connection(("127.0.0.1", self.unit.port(9001))) as keys:
            keys.sendall(b"42,1,167772161,7\n112,15,167772161,7\n109,256,167772161,7\n")
            self.assertTrue(self.line.hears(LEFT))
        self.set(baudrate_at2=2400)  # of others
        self.assertTrue(becomes_true(lambda: "2400" in self.unit.control("serial 3")))
        self.assertIn("Panning left", self.unit.console("tlm_cam_status 1"))
        self.unit.control("time +121")
        self.assertTrue(self.line.hears(STILL))

    def test_an_alarm_waits_for_whoever_moves_the_camera(self):
        self.use_serial_camera()
        self.set(alarm_title_at0="Door", zone_base_at0=1, zone_cams_lo_at0=1, acam_bitmask_at0=1, alarm_preset_at0=5,
                 alarm_mode_at0=0x90)
        self.move(cam=1, page=7, step=1, pan=-15)
        self.assertTrue(self.line.hears(LEFT))
        self.unit.control("contact 1 closed")
        for step in range(2, 6):
            self.move(cam=1, page=7, step=step, pan=-15)
            time.sleep(0.4)
        self.move(cam=1, page=7, step=6)
        self.assertTrue(self.line.hears(bytes.fromhex("ff 01 00 07 00 05 0d")))

    def test_new_addresses_leave_no_camera_turning(self):
        self.use_serial_camera()
        self.move(cam=1, page=7, step=1, pan=-15)
        self.assertTrue(self.line.hears(LEFT))
        self.set(telm_offset=3)
        self.assertTrue(self.line.hears(STILL))

    def test_a_camera_that_refuses_the_log_in_is_asked_seldom(self):
        server = self.serve(("127.0.0.9", 0))
        self.set(ip_cam_url_at4=f"127.0.0.9:{server.server_port}/picture", cam_mode_at4=3, telm_cam_protocol_at4=AXIS)
        self.assertTrue(becomes_true(lambda: any("move=0,0" in one for one in server.refused)))
        time.sleep(3)  # in which it would be asked five times more
        self.assertLess(sum("move=0,0" in one for one in server.refused), 4)
        self.unit.control("time +60")
        before = len(server.refused)
        self.assertTrue(becomes_true(lambda: any("move=0,0" in one for one in server.refused[before:])))
        begun = time.monotonic()
        self.set(ip_cam_type_user_at0="op", ip_cam_type_password_at0="secret")
        self.assert_asked(server, "move=0,0")
        self.assertLess(time.monotonic() - begun, 50)  # not when it would be asked again

    def test_a_camera_that_is_left_while_it_turns_stands_still(self):
        self.set(ip_cam_type_user_at0="op", ip_cam_type_password_at0="secret")
        for protocol, moves, stops, other in ((AXIS, "move=33,0", "move=0,0&camera=1", SONY),
                                              (SONY, "=right,8", "=on", CANON), (CANON, "&p=right", "&p=stop", AXIS)):
            for setting in ({"cam_mode_at4": 0}, {"ip_cam_url_at4": "127.0.0.1:9/picture"}, {"ip_cam_number_at4": 2},
                            {"telm_cam_protocol_at4": other}):
                with self.subTest(protocol=protocol, setting=setting):
                    server = self.use_network_camera(protocol, "127.0.0.9")
                    with self.held(server, moves, pan=5):
                        server.missed += [(stops, "hangs up")] * 3
                        self.set(**setting)
                        self.assert_asked(server, "hangs up", "hangs up", "hangs up", stops)
                    self.set(telm_cam_protocol_at4=0, ip_cam_number_at4=1)

    def test_a_camera_that_was_left_and_is_dead_holds_up_no_other(self):
        old, new = self.use_network_camera(AXIS), self.serve(("127.0.0.1", 0))
        with self.held(old, "=33,0", pan=5):
            old.missed += [("move=0,0", "hangs")] * 1000
            self.set(ip_cam_url_at4=f"127.0.0.1:{new.server_port}/picture")
            self.assert_asked(old, "hangs")
        for _ in range(10):
            with self.held(new, "=33,0", pan=5):
                new.asked.clear()
            self.assert_asked(new, "=0,0")
            self.assertEqual(self.move(cam=5)["status"], "Success")
            self.unit.control("time +60")
        self.assertLess(old.asked.count("hangs"), 4, old.asked)  # for two minutes: each attempt takes 3 seconds

    def test_a_camera_that_turned_when_its_address_changed_stops_at_the_new_one(self):
        for protocol, axis, moves, stops in (AXIS, "pan", "move=33,0", "move=0,0"), (SONY, "zoom", "=tele", "=stop,zoom"):
            with self.subTest(protocol=protocol):
                old = self.use_network_camera(protocol)
                with self.held(old, moves, **{axis: 5}):
                    old.missed += [("", "hangs up")] * 10000  # it has left
                self.assert_asked(old, "hangs up")
                new = self.serve(("127.0.0.1", 0))
                self.set(ip_cam_url_at4=f"127.0.0.1:{new.server_port}/picture")
                self.assert_asked(new, stops)

    def test_a_stop_that_a_camera_missed_is_said_after_a_restart(self):
        server = self.use_network_camera(SONY)
        self.move(cam=5, page=1, step=1, zoom=5)
        self.assert_asked(server, "=tele")
        server.missed += [("=stop", "hangs up")] * 10000
        self.unit.stop()
        server.asked.clear()
        server.missed.clear()
        self.unit.start()
        self.assert_asked(server, "=stop,zoom")

    def test_a_stop_does_not_wait_for_a_connection_that_a_camera_keeps(self):
        server = self.use_network_camera(AXIS)
        steps = itertools.count()

        def stops_at_once():
            server.asked.clear()
            server.missed.append(("=33,0", "keeps the connection"))
            self.move(cam=5, page=1, step=next(steps), pan=5)
            begun = time.monotonic()
            self.move(cam=5, page=1, step=next(steps))
            self.assert_asked(server, "keeps the connection", "=0,0")
            return time.monotonic() - begun < 2.5
        self.assertTrue(becomes_true(stops_at_once))

    def test_a_stop_does_not_wait_for_an_answer_without_end(self):
        server = self.use_network_camera(AXIS)
        server.missed.append(("=33,0", "never ends"))
        self.press(pan=5)
        self.assert_asked(server, "never ends")
        self.press()
        self.assert_asked(server, "never ends", "=0,0")

    def test_what_a_camera_refuses_holds_up_nothing_else_and_the_newest_wish_holds(self):
        server = self.use_network_camera(AXIS)
        with self.held(server, "=33,0", pan=5, zoom=5):
            server.missed += [("zoommove=0", "refuses")] * 3 + [("move=0,0", "hangs up")]
        self.assert_asked(server, "refuses", "refuses", "refuses", "zoommove=0")
        self.assert_asked(server, "=33,0", "hangs up", "=0,0")
        for how in ("hangs up", "hangs"):  # the new wish comes after the failure, or before it
            server.asked.clear()
            with self.held(server, "=33,0", pan=5):
                server.missed.append(("move=0,0", how))
            self.assert_asked(server, "=33,0", how)
            with self.held(server, "=-100,0", pan=-15):
                time.sleep(1)  # in which the stop would be said again
                self.assertTrue(becomes_true(lambda: "=-100,0" in server.asked[-1]), server.asked)
            self.assert_asked(server, "=-100,0", "=0,0")

    def test_a_page_is_told_that_a_camera_forbids_it(self):
        server = self.use_network_camera(AXIS)
        server.missed.append(("preset=2", "forbids"))
        self.move(cam=5, page=1, step=1, preset=2)
        self.assertTrue(becomes_true(lambda: self.move(cam=5)["status"] == "Unexpected type of response"))
        self.move(cam=5, page=1, step=2, preset=3)
        self.assertTrue(becomes_true(lambda: self.move(cam=5)["status"] == "Success"))
        self.assertFalse(any("preset=2" in one for one in server.asked), server.asked)

    def test_a_camera_that_refuses_to_go_home_is_asked_again(self):
        server = self.use_network_camera(AXIS)
        self.set(telm_park_timeout_at4=1)
        self.move(cam=5, page=1, step=1, preset=2)
        self.assert_asked(server, "preset=2")
        server.missed.append(("preset=1", "forbids"))
        self.unit.control("time +61")
        self.assert_asked(server, "forbids")
        self.assertTrue(becomes_true(lambda: self.move(cam=5)["status"] == "Unexpected type of response"))
        self.unit.control("time +61")
        self.assert_asked(server, "forbids", "preset=1")
        self.assertTrue(becomes_true(lambda: self.move(cam=5)["status"] == "Success"))
        self.unit.control("time +61")
        self.move(cam=5, page=1, step=2, preset=3)  # later than what would be asked by now
        self.assert_asked(server, "preset=3")
        self.assertEqual(sum("preset=1" in one for one in server.asked), 1, server.asked)

    def test_a_sony_camera_hears_where_to_turn_over_both_axes(self):
        server = self.use_network_camera(SONY)
        heard = []
        for step, (asked, *requests) in enumerate((
                ({"pan": 10}, "Move=right,16"), ({"pan": 10, "tilt": 10}, "Move=up-right,16"),
                ({"tilt": 10}, "Move=stop,motor", "Move=up,16"), ({"zoom": 7}, "Move=stop,motor", "Move=tele,3"),
                ({"zoom": -7}, "Move=stop,zoom", "Move=wide,3"),
                ({"focus": -15}, "Move=stop,zoom", "Move=near,8"), ({}, "Move=stop,focus"),
                ({"preset": 3}, "PresetCall=3,24"), ({"store": 3}, "PresetSet=3,preset3"),
                ({"clear": 3}, "PresetClear=3"))):
            self.assertEqual(self.move(cam=5, page=1, step=step, **asked)["status"], "Success")
            heard += ["/command/ptzf.cgi?" + request for request in requests]
            self.assert_asked(server, *heard)

    def test_cameras_on_the_network_are_asked_one_after_the_other(self):
        server = self.serve(("127.0.0.1", 0))
        address = f"127.0.0.1:{server.server_port}/picture"
        # Nobody looks at them. The second one has the number 3 there.
        self.set(ip_cam_url_at4=address, ip_cam_url_at5=address, ip_cam_number_at5=3, cam_mode_at4=3, cam_mode_at5=3,
                 telm_cam_protocol_at4=CANON, telm_cam_protocol_at5=AXIS)

        def asked(*requests):
            self.assert_asked(server, *requests)

        close = "CloseCameraServer?connection_id=ab"
        asked(close, close)
        asked("camera=3")

        def turns_by_a_tap():  # unless this machine is so busy that a session takes seconds
            server.asked.clear()
            self.press(pan=1)
            self.press()
            asked(close)
            return any("&p=right" in one for one in server.asked)
        self.assertTrue(becomes_true(turns_by_a_tap))
        asked("OpenCameraServer", "Priority?connection_id=ab&priority=10", "GetCameraControl?connection_id=ab",
              "SetPTZSpeed?connection_id=ab&mode=direction&pan=400&tilt=400&zoom=1", "&mode=manual", "&p=right", "&p=stop",
              close)
        server.asked.clear()
        self.move(cam=6, page=2, step=1, pan=-15, tilt=3)
        asked("/axis-cgi/com/ptz.cgi?continuouspantiltmove=-100,20&camera=3")
        self.move(cam=6, page=2, step=2, preset=4)
        asked("/axis-cgi/com/ptz.cgi?continuouspantiltmove=-100,20&camera=3", "continuouspantiltmove=0,0&camera=3",
              "gotodevicepreset=4&camera=3")

        # One that doesn't answer holds up nobody.
        server.deaf.set()
        self.press(pan=1)
        self.assertEqual(self.move(cam=6, page=2, step=3, preset=1)["status"], "Success")
        asked("gotodevicepreset=1&camera=3")
        server.ended.set()
        self.assertTrue(becomes_true(lambda: self.move(cam=5)["status"] == "Response timeout"))


if __name__ == "__main__":
    unittest.main()
