"""Two units, one of which shows and records the other's camera."""

import contextlib
import ftplib
import io
import itertools
import pathlib
import re
import socket
import struct
import subprocess
import time
import threading
import unittest

from test_monitors import MEADOW, RED, Viewer
from test_pages import SHOWING, not_shown
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, enter_own_network, eventually, put, receive_all, receive_until

CAMERA = 5  # of the recorder; 1 of the other unit
MAGIC = 0xFAB1
STREAM_REQUEST, TEXT, CAPABILITY, MOTION, KEEP_ALIVE = 0, 1, 2, 5, 6
WATCHED, RECORDED = 0, 6  # streams that a recorder asks for
CHANGES, KEY = 2, 3  # pictures of a video: such a one needs the one before


def command(unit, kind, body, size=None, magic=MAGIC, source="127.0.0.1"):
    with socket.create_connection((unit.address, unit.port(50002)), PATIENCE, (source, 0)) as connection:
        connection.sendall(struct.pack("<III", kind, len(body) if size is None else size, magic) + body)
        try:
            return receive_all(connection)
        except ConnectionResetError:  # it didn't read everything
            return b""


def stream_request(stream, shown, source, state=1, flags=0):
    return struct.pack("<19I", stream, shown, source, state, *[0] * 7, flags, *[0] * 7)


def read_all(pictures):
    """As somebody who watches: who doesn't read is sent away."""
    with contextlib.suppress(ConnectionResetError):
        while pictures.recv(1 << 20):
            pass


def receive_much(pictures):
    """Some seconds of them, without the sound that nobody has asked for"""
    missing = 4 << 20
    while missing > 0:
        piece = pictures.recv(1 << 20)
        assert piece
        assert struct.pack("<III", 0xAB12EF89, 1, 1) not in piece
        missing -= len(piece)


def block(kind, camera, stream, text, data, second=0, form=KEY, interval=40):
    """Something on its way to another unit, behind the header of a picture"""
    header = struct.pack("<13I116x", 0xDECADE11, 0, camera, form, len(text), len(data), 0, interval, 0, 0, 0, second, 0)
    message = struct.pack("<5I", 0xAB12EF89, 1, kind, 1, stream) + header + text + data
    return struct.pack("<4I", len(message), 0, len(message), len(message)) + message + bytes(-len(message) % 4)


def picture_block(camera, stream, number, second, form=KEY):
    """A picture as small as one can be"""
    return block(0, camera, stream, f"FrameNum: {number:08}\r\n".encode(), bytes(100), second, form)


def analytics_block(camera, text, length=None):
    return block(4, camera, RECORDED, struct.pack("<I", len(text) if length is None else length), text)


# It hands on what the analytics of camera 5 tell.
LISTENER = b"""int main(void)
{
    char text[80];
    int *pipe = fopen("/tool/pipe/va_events_04", "r");
    setsysvar("va_script_running_04", "1");
    fgets(text, 80, pipe);
    setsysvar("user_type", text);
    return 0;
}
"""


class Branch:
    """In place of a unit: it sends these pictures to whoever records its camera, and then nothing more."""

    def __init__(self, address, offset, blocks):
        self.blocks = blocks
        self.is_recorded = threading.Event()
        self.asked_to_record = self.asked_to_watch = 0
        self.hears = True  # commands
        self.hears_of_motion = threading.Event()
        self.motion = []  # whether it was to be watched, in the order in which that took effect
        self.stack = contextlib.ExitStack()
        for port, serve in ((50002, self.answer), (50000, self.send)):
            listener = self.stack.enter_context(socket.create_server((address, offset + port)))
            self.stack.callback(listener.shutdown, socket.SHUT_RDWR)  # else it listens on while its thread waits
            threading.Thread(target=self.listen, args=(listener, serve), daemon=True).start()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stack.close()

    def listen(self, listener, serve):
        with contextlib.suppress(OSError):  # until it is closed
            while True:
                connection = self.stack.enter_context(listener.accept()[0])
                with contextlib.suppress(ConnectionError, struct.error):  # who came too late has left again
                    serve(connection)

    def answer(self, connection):
        kind, size, _ = struct.unpack("<III", connection.recv(12, socket.MSG_WAITALL))
        body = connection.recv(size, socket.MSG_WAITALL)
        if kind == MOTION:
            threading.Thread(target=self.watch_motion, args=(connection, body[4]), daemon=True).start()
            return
        with connection:
            if self.hears and kind in (STREAM_REQUEST, CAPABILITY):
                connection.sendall(b"width=704;height=576;rate=25;lens_type=1;lens_ratio=1.25;".ljust(512, b"\0"))
        if kind == STREAM_REQUEST and body[0] == RECORDED:
            self.asked_to_record += 1
            self.is_recorded.set()
        elif kind == STREAM_REQUEST:
            self.asked_to_watch += 1

    def watch_motion(self, connection, enable):
        with connection:
            self.hears_of_motion.set()
            time.sleep(not enable)  # to stop it takes a second
            self.motion.append(enable)

    def send(self, connection):
        self.is_recorded.wait(PATIENCE)
        for block in self.blocks:
            connection.sendall(block)


def bytes_in_a_second():
    """Of this network, which only these tests use"""
    received = lambda: int(re.search(r"lo: *(\d+)", pathlib.Path("/proc/thread-self/net/dev").read_text())[1])
    before = received()
    time.sleep(1)
    return received() - before


def setUpModule():
    enter_own_network()  # the ports at which units send pictures are among those that others may have at any time


class Units(unittest.TestCase):
    def setUp(self):
        self.camera = self.enterContext(Unit("--movable-time", "--microphone", "1=tone", product="wmt5",
                                             address="127.0.0.2", meets_others=True))

    def show_camera(self):
        self.recorder = self.enterContext(Unit(*NO_CAMERAS, "--movable-time", beside=self.camera))
        self.recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]={self.camera.address}&cam_mode[{CAMERA - 1}]=4")
        self.assertTrue(becomes_true(lambda: self.picture()[0] == 200))

    def picture(self):
        return self.recorder.get(f"/display_pic.cgi?cam={CAMERA}&fields=1&res=hi")

    def frames(self, count):
        """The numbers that the other unit gave to so many pictures, one after the other."""
        connection = self.recorder.connect(80)
        with connection:
            connection.sendall(f"GET /display_pic.cgi?cam={CAMERA}&res=hi HTTP/1.0\r\n\r\n".encode())
            data, found = b"", []
            while len(found) < count:
                piece = connection.recv(1 << 20)
                self.assertTrue(piece, "the unit hung up")
                data += piece
                found = [int(number) for number in re.findall(rb"FrameNum: (\d+)\r", data)]
        return found

    def state(self):
        """The recorder's line about the camera"""
        return next(line for line in self.recorder.console("cameras").splitlines()
                    if line.strip().startswith(f"{CAMERA} "))

    def variable(self, unit, name):
        return unit.get(f"/variable.cgi?variable={name}")[2].decode()

    def test_is_heard_where_it_is_shown(self):
        self.show_camera()
        with self.camera.connect(5201) as log:  # it is asked for while somebody listens
            log.settimeout(PATIENCE)
            self.heard(1)
            asked = rb"stream 6, state 1, flags 0x....0008(?s:.*)stream 6, state 1, flags 0x....0000"
            told = b""
            while not re.search(asked, told):
                told += log.recv(65536)
        for transport in 0, 1:
            self.recorder.console(f"svars enable_udp_streams[0] {transport << CAMERA - 1}")
            self.assertTrue(becomes_true(lambda: self.heard(3) > 40), transport)
        self.recorder.console(f"svars aud_rec_mask[0] {1 << 3 + CAMERA}")
        begun = int(time.time())
        self.assertTrue(becomes_true(lambda: self.heard(3, f"replay_pic.cgi?control=PLAY&time={begun}&audio=on&seq={1 << CAMERA - 1:x}")))

    def heard(self, seconds, pictures=f"display_pic.cgi?cam={CAMERA}&audio=1"):
        """So many blocks of sound come with the pictures."""
        answer = self.recorder.get(f"/{pictures}&audmode=inline&duration={seconds}")[2]
        return answer.count(struct.pack(">III", 0xABCDEF, 5, 4 + CAMERA))

    def test_shows_and_records_the_other_units_camera(self):
        self.show_camera()
        recorded = lambda: int(self.variable(self.recorder, "record_active").split(",")[0]) & 1 << CAMERA - 1
        self.assertTrue(becomes_true(recorded))
        for mask, path in ((0, "/ip/"), (1 << CAMERA - 1, "/udp/")):
            self.recorder.get(f"/settings.frm?enable_udp_streams[0]={mask}")
            self.assertTrue(becomes_true(
                lambda: f"{path}{self.camera.address}" in self.recorder.console("img_streams")), path)
            frames = self.frames(50)
            # A busy unit may begin a stream anew, which then counts from 1.
            self.assertTrue(all(later > earlier or later == 1 for earlier, later in itertools.pairwise(frames)), (path, frames))
        # The unit that makes the pictures hears what to look for in them.
        self.recorder.get(f"/settings.frm?act_mask{CAMERA}[3]=77")
        self.assertTrue(becomes_true(lambda: self.variable(self.camera, "act_mask1").split(",")[3] == "77"))
        stranger = bytes.fromhex("021122334455 0000")  # the camera serves one unit at a time
        self.assertEqual(command(self.camera, CAPABILITY, struct.pack("<I", 1) + stranger), bytes(512))

    def test_goes_on_over_tcp_when_no_datagrams_come(self):
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as taken:
            taken.bind(("127.0.0.1", 39000 + self.camera.offset))
            self.show_camera()
            self.recorder.get(f"/settings.frm?enable_udp_streams[0]={1 << CAMERA - 1}")
            self.assertTrue(becomes_true(lambda: "/udp/" in self.recorder.console("img_streams")))
            self.assertTrue(becomes_true(lambda: "/ip/" in self.recorder.console("img_streams")))
            self.assertTrue(self.frames(5))

    def test_keeps_what_the_other_unit_knows_of_its_camera(self):
        self.show_camera()
        self.camera.console("svars c_title[0] Far-gate")
        recordings = pathlib.Path(self.recorder.data, "disk0.img")
        self.assertTrue(becomes_true(lambda: b"<title>Far-gate</title>" in recordings.read_bytes()))

    def say(self, pipe, line):
        """Writes a line into a pipe of the recorder, as programs do."""
        with ftplib.FTP() as files:
            files.connect(self.recorder.address, self.recorder.port(21), PATIENCE)
            files.login()
            files.storbinary("STOR line", io.BytesIO(line + b"\r\n"))
        self.recorder.console(f"copy /appdrive/line /tool/spipe/{pipe}")

    def test_tells_the_other_unit_what_belongs_to_its_camera(self):
        self.show_camera()
        self.say(f"text{CAMERA - 1:02}", b"COFFEE 2.40")
        self.assertTrue(becomes_true(lambda: b"COFFEE 2.40" in self.camera.get("/display_pic.cgi?cam=1&fields=1")[2]))
        with socket.socket(type=socket.SOCK_DGRAM) as head:
            head.settimeout(PATIENCE)
            head.bind((self.camera.address, self.camera.port(8001)))
            self.say("udptlm", f"{CAMERA},8001,left".encode())
            self.assertEqual(head.recv(100), b"left")

        # Other settings there don't change what this unit gets; and it hangs up when it shows nothing of there.
        self.camera.console("svars rec_bit_rate[0] 300")
        self.assertTrue(becomes_true(lambda: "(1, 14)" in self.camera.console("img_streams")))
        self.recorder.get(f"/settings.frm?cam_mode[{CAMERA - 1}]=0")
        self.recorder.control("time +31")
        self.assertTrue(becomes_true(lambda: "Ether TCP" not in self.recorder.console("ehost_streams")))

    def test_follows_the_clock_of_the_unit_that_shows_it(self):
        self.show_camera()
        time_of = lambda unit: int(self.variable(unit, "current_julian"))

        def ahead(seconds):  # of the camera is the recorder
            self.recorder.get(f"/settings.frm?current_julian={time_of(self.camera) + seconds}")

        def follows():
            self.camera.control("time +61")  # the last time it may have compared just before, or in vain
            end = time.monotonic() + 10
            while (apart := abs(time_of(self.recorder) - time_of(self.camera))) >= 5 and time.monotonic() < end:
                time.sleep(0.05)
            return apart < 5

        ahead(10_000)
        self.assertTrue(becomes_true(follows))
        self.assertTrue(becomes_true(lambda: "The clock was set" in self.camera.console("type /logdrive/logs/log.txt")))
        self.camera.console("svars sntp_server 127.0.0.9")  # which would tell it
        ahead(20_000)
        self.camera.control("time +61")
        time.sleep(2)
        self.assertGreater(time_of(self.recorder) - time_of(self.camera), 19_000)
        self.camera.control("time +301")  # but it never answers
        self.assertTrue(becomes_true(follows))

    def test_a_picture_of_another_time_says_so(self):
        self.camera.console("svars sntp_server 127.0.0.9", "svars utc_offset 7200", "svars locale CEST")
        self.camera.get(f"/settings.frm?current_julian={int(self.variable(self.camera, 'current_julian')) + 3600}")
        self.show_camera()
        self.recorder.stop()
        put(self.recorder, {"showing.html": SHOWING})
        self.recorder.start()
        tile = r'(?s)class="camera[^"]* far.*<time>\d\d:\d\d:\d\d CEST</time>'
        self.assertIsNone(not_shown(self.recorder, {f"/camera.html?cam={CAMERA}": tile}))

    def test_hears_of_motion_that_the_other_unit_has_found(self):
        """Also a third unit, which shows the camera of the recorder"""
        self.show_camera()
        with Unit(*NO_CAMERAS, address="127.0.0.3", beside=self.camera) as third:
            third.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]={self.recorder.address}"
                      f"&ip_cam_number[{CAMERA - 1}]={CAMERA}&cam_mode[{CAMERA - 1}]=4")
            for unit in (third, self.recorder):
                unit.console(f"svars vmd_mode[{CAMERA - 1}] 17", f"svars vmd_enable[0] {1 << CAMERA - 1}")
                self.assertTrue(becomes_true(lambda: b"VMD%20Zone" in unit.get(
                    f"/events.cgi?format=csv&vmdmask={1 << CAMERA - 1:x}")[2]))
            third.console(f"svars ip_cam_number[{CAMERA - 1}] 1")  # which has no picture
            self.assertTrue(becomes_true(lambda: "gets no picture of it" in third.console("cameras")))

    def test_asks_for_what_it_needs_alone(self):
        self.show_camera()
        with self.recorder.connect(80) as viewer:
            viewer.sendall(f"GET /display_pic.cgi?cam={CAMERA}&res=med HTTP/1.0\r\n\r\n".encode())
            threading.Thread(target=read_all, args=(viewer,)).start()
            watched = lambda: "(1, 1)" in self.camera.console("img_streams")
            self.assertTrue(becomes_true(watched))
            self.recorder.get(f"/settings.frm?enable_udp_streams[0]={3 << CAMERA - 1}")
            self.assertTrue(becomes_true(lambda: "/udp/" in self.recorder.console("img_streams") and watched()))
            self.recorder.stop()
        self.recorder.start()
        self.assertTrue(becomes_true(lambda: not watched()))

        # The same camera twice: when one goes, the other one keeps its stream.
        twin = CAMERA + 1
        self.recorder.get(f"/settings.frm?ip_cam_url[{twin - 1}]={self.camera.address}&cam_mode[{twin - 1}]=4")
        asked = f"camera {CAMERA}->1, stream 6, state 1".encode()
        with self.camera.connect(5201) as log:
            log.settimeout(PATIENCE)
            receive_until(log, f"camera {twin}->1, stream 6, state 1".encode())
            self.recorder.get(f"/settings.frm?cam_mode[{twin - 1}]=0")
            self.assertNotIn(b"stream 6, state 0", receive_until(log, asked))

            # What the other unit no longer sends, for whatever reason, is asked for again.
            recorder = bytes(map(int, self.variable(self.camera, "ip_stream_remote_mac").split(",")))
            for transport in 0, 0x4000:  # it goes over TCP where datagrams come too late
                command(self.camera, STREAM_REQUEST, stream_request(6, CAMERA, 1, state=0, flags=transport) + recorder + b"\0\0")
            receive_until(log, asked)

    def test_comes_back_with_the_other_unit(self):
        self.show_camera()
        self.camera.stop()
        self.assertTrue(becomes_true(lambda: self.camera.address in self.state()), self.state())
        self.camera.start()
        self.assertTrue(becomes_true(lambda: self.camera.address not in self.state()), self.state())
        self.assertTrue(self.frames(5))

    def test_answers_commands(self):
        sender = bytes.fromhex("021122334455 0000")
        answer = command(self.camera, CAPABILITY, struct.pack("<I", 1) + sender)
        self.assertEqual(len(answer), 512)
        self.assertIn(b"width=704;height=576;", answer)
        self.assertEqual(command(self.camera, KEEP_ALIVE, sender), b"\0")
        request = lambda *asked: stream_request(*asked) + sender
        self.assertIn(b"width=", command(self.camera, STREAM_REQUEST, request(0, 32, 1)))
        for body in (request(0, 33, 1), request(0, 0, 1), request(0, 1, 2), request(0, 1, 0), request(23, 1, 1),
                     request(0xFFFFFFFF, 1, 1), request(0, 1, 1)[:-1]):
            self.assertEqual(command(self.camera, STREAM_REQUEST, body), bytes(512))
        self.assertEqual(command(self.camera, CAPABILITY, struct.pack("<I", 99) + sender), bytes(512))
        self.assertEqual(command(self.camera, CAPABILITY, b""), bytes(512))
        for wrong in ({"magic": 1}, {"size": 1025}):
            self.assertEqual(command(self.camera, KEEP_ALIVE, sender, **wrong), b"")

        text = b"COFFEE 2.40"
        shown = lambda: text in self.camera.get("/display_pic.cgi?cam=1&fields=1&res=hi")[2]
        head = struct.pack("<10xHHH", 0, len(text), 0)
        command(self.camera, TEXT, head + text + b"\0\0" + sender)  # one byte too many
        self.assertFalse(shown())
        self.camera.console("svars ip_stream_setup_lock 1")
        command(self.camera, TEXT, head + text + b"\0" + sender)
        self.assertFalse(shown())
        self.camera.console("svars ip_stream_setup_lock 0")
        command(self.camera, TEXT, head + text + b"\0" + sender)
        self.assertTrue(becomes_true(shown))

    def test_serves_one_unit_at_a_time(self):
        first, second = (bytes([2, 0, 0, 0, 0, number, 0, 0]) for number in (1, 2))
        may = lambda sender: command(self.camera, CAPABILITY, struct.pack("<I", 1) + sender) != bytes(512)
        self.assertTrue(may(first))
        self.assertFalse(may(second))
        self.camera.control("time +21")  # it took no pictures
        self.assertTrue(may(second))
        self.assertFalse(may(first))

        request = lambda number, state: command(self.camera, STREAM_REQUEST, stream_request(
            0, 7, 1, state=state, flags=number << 16) + second)
        with self.camera.connect(50000) as pictures:
            pictures.settimeout(PATIENCE)
            request(7, 1)
            request(5, 0)  # an older one that comes late
            with socket.create_connection((self.camera.address, self.camera.port(50000)),
                                          source_address=("127.0.0.9", 0)) as stranger:
                receive_much(pictures)
                self.camera.control("time +21")
                self.assertEqual(stranger.recv(1), b"")
            receive_much(pictures)
            self.assertFalse(may(first))
            with self.camera.connect(50000) as again:  # it may have lost a connection that the camera still has
                self.assertTrue(becomes_true(lambda: not pictures.recv(1 << 20)))
                request(8, 1)
                again.settimeout(PATIENCE)
                receive_much(again)
                self.camera.get("/settings.frm?cam_mode[0]=0")
                request(9, 0)  # who wants no more gets no more, also once the camera is on again
                self.camera.get("/settings.frm?cam_mode[0]=1")
                again.settimeout(3)
                end = time.monotonic() + PATIENCE
                with self.assertRaises(TimeoutError):
                    while time.monotonic() < end:
                        again.recv(1 << 20)
        self.assertTrue(becomes_true(lambda: may(first)))

        command(self.camera, STREAM_REQUEST, stream_request(0, 7, 1, flags=0x4000) + first)
        self.assertFalse(may(second))
        self.camera.control("time +16")  # datagrams that nobody confirms
        self.assertTrue(becomes_true(lambda: may(second)))

        self.camera.console("svars ip_stream_locked_mac 2,0,0,0,0,1")
        self.assertFalse(may(second))
        self.assertTrue(may(first))

    def test_a_full_line_is_for_the_recordings(self):
        """Of what is only watched there comes little, but the latest."""
        for stream in WATCHED, RECORDED:
            command(self.camera, STREAM_REQUEST, stream_request(stream, 7, 1) + bytes.fromhex("021122334455 0000"))
        with socket.socket() as line:
            line.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4096)
            line.settimeout(PATIENCE)
            line.connect((self.camera.address, self.camera.port(50000)))
            received = line.makefile("rb")

            def keeps_order():
                time.sleep(4)  # the line takes nothing
                pictures = re.findall(rb"(?s)\x89\xef\x12\xab\x01\0{7}.{4}(.).{47}(.{4})", received.read(1 << 20))
                watched, recorded = ([struct.unpack("<I", second) for number, second in pictures if number[0] == stream]
                                     for stream in (WATCHED, RECORDED))
                return 0 < 3 * len(watched) < len(recorded) and watched[-1] > recorded[-1]
            self.assertTrue(becomes_true(keeps_order))

    def test_a_watched_picture_follows_one_that_is_still_leaving(self):
        """Cameras deliver at the same moments."""
        def follows():
            command(self.camera, STREAM_REQUEST, stream_request(WATCHED, 7, 1) + bytes.fromhex("021122334455 0000"))
            with socket.socket() as line:
                line.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4096)
                line.settimeout(PATIENCE)
                line.connect((self.camera.address, self.camera.port(50000)))
                time.sleep(1)  # the line takes nothing
                numbers = [int(number) for number in re.findall(rb"FrameNum: (\d+)\r", line.makefile("rb").read(100_000))]
                return numbers[1:2] == [numbers[0] + 1]
        self.assertTrue(becomes_true(follows))

    def test_once_the_pages_have_accounts_one_unit_is_let_in(self):
        first, second = (bytes([2, 0, 0, 0, 0, number, 0, 0]) for number in (1, 2))
        may = lambda sender, source: command(
            self.camera, CAPABILITY, struct.pack("<I", 1) + sender, source=source) != bytes(512)
        svars = lambda *settings: self.camera.console(*(f"svars {setting}" for setting in settings))
        self.assertTrue(may(first, "127.0.0.1"))
        account = "/useradmin.cgi?realm=Web&username=owner&password=x&format=csv"
        self.assertEqual(self.camera.get(account)[2], b"OK")
        self.camera.control("time +21")
        self.assertFalse(may(second, "127.0.0.8"))
        self.assertTrue(may(first, "127.0.0.1"))  # it was connected
        self.camera.control("time +21")
        self.assertFalse(may(first, "127.0.0.9"))  # everybody can see its MAC in the network
        self.assertFalse(may(second, "127.0.0.1"))
        self.assertFalse(may(second, "127.0.0.9"))
        asking = lambda: re.findall(r"asking_\w+ = (\S+)", svars("ip_stream_asking_mac", "ip_stream_asking_ip"))
        self.assertEqual(asking(), ["2,0,0,0,0,1", "127.0.0.9"])  # nobody takes his place while somebody looks at it
        self.camera.control("time +21")
        self.assertFalse(may(first, "127.0.0.9"))  # and he can't keep it
        self.assertFalse(may(second, "127.0.0.9"))
        self.assertEqual(asking(), ["2,0,0,0,0,2", "127.0.0.9"])
        self.assertFalse(may(first, "127.0.0.8"))  # nor with a MAC that he changes
        self.assertEqual(asking(), ["2,0,0,0,0,1", "127.0.0.8"])
        svars("ip_stream_locked_ip 127.0.0.9", "ip_stream_locked_mac 2,0,0,0,0,2")  # as the page does
        self.assertTrue(may(second, "127.0.0.9"))
        self.assertFalse(may(first, "127.0.0.1"))

        # The log would tell strangers the MAC that opens the door.
        curl = ["curl", "-sg", "--digest", "-u", "owner:x", f"http://{self.camera.address}:{self.camera.port(80)}"
                f"/useradmin.cgi?realm=Telnet&username=owner&password=x&format=csv"]
        self.assertEqual(subprocess.run(curl, capture_output=True, check=True).stdout, b"OK")
        for source, listens in (("127.0.0.1", True), ("127.0.0.9", True), ("127.0.0.8", False)):
            with socket.create_connection((self.camera.address, self.camera.port(5201)), PATIENCE, (source, 0)) as log:
                self.assertEqual(b"only this machine" not in log.recv(100), listens, source)

    def test_sends_pictures_as_datagrams(self):
        """From the first byte on, and again what somebody misses"""
        sender = bytes.fromhex("021122334455 0000")
        with socket.socket(type=socket.SOCK_DGRAM) as pictures, socket.socket(type=socket.SOCK_DGRAM) as reports:
            pictures.settimeout(PATIENCE)
            pictures.bind(("127.0.0.1", self.camera.port(39000)))
            body = stream_request(0, 7, 1, flags=0x4000) + sender
            self.assertIn(b"width=", command(self.camera, STREAM_REQUEST, body))
            first = pictures.recv(2000)
            position, length, _, same, _, magic = struct.unpack_from("<6I", first)
            self.assertEqual((position, length, magic), (0, same, 0xAB12EF89))
            self.assertEqual(struct.unpack_from("<I", first, 4 + 16 + 20 + 8)[0], 7)  # the number that was asked for
            while len(pictures.recv(2000)) != 1440:  # a picture needs full ones, unlike what is known of its camera
                pass

            report = struct.pack("<IIIIIi", 7, 20, MAGIC, 0, 0, 100) + sender
            reports.sendto(report + b"!", (self.camera.address, self.camera.port(39001)))
            pictures.settimeout(1)

            def comes_again():  # unless so many wait here that it is lost
                reports.sendto(report, (self.camera.address, self.camera.port(39001)))
                with contextlib.suppress(TimeoutError):
                    return any(pictures.recv(2000) == first[:104] for _ in range(100))

            self.assertTrue(becomes_true(comes_again))


class Branches(unittest.TestCase):
    def test_what_a_slow_line_leaves_out_counts_as_lost(self):
        with Unit(*NO_CAMERAS, meets_others=True) as recorder:
            numbers = [1, 2, 3, 504, 505]
            blocks = [picture_block(CAMERA, RECORDED, number, 1_800_000_000 + number // 25) for number in numbers]
            with Branch("127.0.0.2", recorder.offset, blocks):
                recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
                recorder.wait_line("Pictures are lost: 127.0.0.2 or the line to it is too slow.")
                self.assertIn("500 lost", recorder.console("record_stats"))
                self.assertIn("record_loss = 1", recorder.console("svars record_loss"))
                self.assertTrue(becomes_true(
                    lambda: b"Too%20slow:%20127.0.0.2," in recorder.get("/events.cgi?format=csv")[2]))

    def test_who_sends_too_much_writes_over_nothing(self):
        """But what had to wait for the line finds its place."""
        size, waited, count = 1 << 20, 16, 200
        has_stored = threading.Event()

        def blocks():
            for number in range(1, count + 1):
                if number > waited:
                    has_stored.wait(PATIENCE)
                    yield block(5, CAMERA, RECORDED, b"", struct.pack("<I", number) + bytes(size))  # a document
                yield block(0, CAMERA, RECORDED, f"FrameNum: {number:08}\r\n".encode(), bytes(size),
                            1_800_000_000 + number // 25, interval=1000)

        with Unit(*NO_CAMERAS, meets_others=True) as recorder, Branch("127.0.0.2", recorder.offset, blocks()):
            stored = lambda: int(re.search(r"(\d+) pictures stored", recorder.console("record_stats"))[1])
            begun = time.monotonic()
            recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
            self.assertTrue(becomes_true(lambda: stored() == waited))
            has_stored.set()
            self.assertTrue(becomes_true(  # a slow machine takes its time for nearly all of them
                lambda: "Pictures are lost: 127.0.0.2 sends too much." in recorder.output() or stored() > count - 5))
            partitions = recorder.get("/vparts.cgi?format=csv")[2].decode().splitlines()
            blocks_stored = sum(int(partition.split(",")[4]) for partition in partitions)
            self.assertLess(blocks_stored * size, (time.monotonic() - begun + 3) * (16 << 20))

    def test_who_refuses_every_connection_fills_no_events(self):
        class Refusing(Branch):
            refused = 0

            def send(self, connection):
                connection.shutdown(socket.SHUT_RDWR)
                self.refused += 1

        with Unit(*NO_CAMERAS, meets_others=True) as recorder, Refusing("127.0.0.2", recorder.offset, []) as branch:
            recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
            self.assertTrue(becomes_true(lambda: branch.refused > 3))
            self.assertNotIn(b"disconnect", recorder.get("/events.cgi?format=csv")[2])

    def test_countless_tiny_pictures_write_over_nothing(self):
        def blocks():
            many = b"".join(picture_block(CAMERA, RECORDED, number, 1_800_000_000) for number in range(1000))
            while True:
                yield many

        with Unit(*NO_CAMERAS, meets_others=True) as recorder, Branch("127.0.0.2", recorder.offset, blocks()):
            begun = time.monotonic()
            recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
            recorder.wait_line("Pictures are lost: 127.0.0.2 sends too much.")
            stored = int(re.search(r"(\d+) pictures stored", recorder.console("record_stats"))[1])
            self.assertGreater(stored, 0)
            self.assertLess(stored, (time.monotonic() - begun + 3) * 250)

    def test_who_watches_may_wait_for_what_is_recorded_but_hears_of_silence(self):
        silent = threading.Event()

        def blocks():
            for number in itertools.count(1):
                if silent.wait(0.2):
                    return
                yield picture_block(CAMERA, RECORDED, number, 1_800_000_000 + number // 5)

        with Unit(*NO_CAMERAS, meets_others=True) as recorder, Branch("127.0.0.2", recorder.offset, blocks()) as branch:
            recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
            branch.is_recorded.wait(PATIENCE)
            with recorder.connect(80) as viewer:
                viewer.sendall(f"GET /display_pic.cgi?cam={CAMERA}&res=lo&repcamfail=1 HTTP/1.0\r\n\r\n".encode())
                self.assertTrue(becomes_true(lambda: branch.asked_to_watch > 1))  # again, since nothing has come
                viewer.settimeout(1)
                seen = b""
                with contextlib.suppress(TimeoutError):
                    while piece := viewer.recv(65536):
                        seen += piece
                self.assertNotIn(b"sends no pictures of it", seen)
                silent.set()
                viewer.settimeout(PATIENCE)
                receive_until(viewer, b"127.0.0.2 sends no pictures of it")

    def test_a_line_that_was_broken_for_a_while_goes_on(self):
        is_mended = threading.Event()

        def blocks():
            yield picture_block(CAMERA, RECORDED, 1, 1_800_000_000)
            is_mended.wait(PATIENCE)
            yield picture_block(CAMERA, RECORDED, 2, 1_800_000_001)

        with Unit(*NO_CAMERAS, "--movable-time", meets_others=True) as recorder, \
                Branch("127.0.0.2", recorder.offset, blocks()) as branch:
            stored = lambda: int(re.search(r"(\d+) pictures stored", recorder.console("record_stats"))[1])
            recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
            self.assertTrue(becomes_true(lambda: stored() == 1))
            asked = branch.asked_to_record
            recorder.control("time +10")
            self.assertTrue(becomes_true(lambda: branch.asked_to_record > asked + 1))  # for some seconds in vain
            is_mended.set()
            self.assertTrue(becomes_true(lambda: stored() == 2))

    def test_who_misses_commands_but_sends_pictures_can_be_reached(self):
        is_missed = threading.Event()

        def blocks():
            is_missed.wait(PATIENCE)
            for number in itertools.count(1):
                yield picture_block(CAMERA, RECORDED, number, 1_800_000_000 + 2 * number)
                time.sleep(2)

        with Unit(*NO_CAMERAS, meets_others=True) as recorder, Branch("127.0.0.2", recorder.offset, blocks()) as branch:
            recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
            branch.is_recorded.wait(PATIENCE)
            branch.hears = False
            recorder.console(f"svars unset_rec_cam[0] {1 << CAMERA - 1}")
            for camera in CAMERA + 1, CAMERA + 2:  # nobody looks at the second one
                recorder.get(f"/settings.frm?ip_cam_url[{camera - 1}]=127.0.0.2&cam_mode[{camera - 1}]=4")
            with recorder.connect(80) as viewer:
                viewer.sendall(f"GET /display_pic.cgi?cam={CAMERA + 1}&res=lo HTTP/1.0\r\n\r\n".encode())
                self.assertTrue(becomes_true(lambda: recorder.console("cameras").count("can't be reached") >= 2))
                self.assertTrue(becomes_true(lambda: branch.asked_to_record > 1))  # which holds up nobody who watches
                is_missed.set()

                def is_there():
                    last = branch.asked_to_watch + 4

                    def is_asked_on():
                        self.assertNotIn("can't be reached", recorder.console("cameras"))
                        return branch.asked_to_watch >= last
                    self.assertTrue(becomes_true(is_asked_on))
                eventually(is_there)

    def test_settings_take_effect_in_their_order(self):
        with Unit(*NO_CAMERAS, meets_others=True) as recorder, Branch("127.0.0.2", recorder.offset, ()) as branch:
            recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
            self.assertTrue(branch.hears_of_motion.wait(PATIENCE))
            recorder.console(f"svars vmd_enable[0] {1 << CAMERA - 1}")
            self.assertTrue(becomes_true(lambda: branch.motion[:1] == [0] and branch.motion[-1] == 1), branch.motion)

    def test_no_picture_is_kept_whose_beginning_never_came(self):
        with (Unit(*NO_CAMERAS, meets_others=True) as recorder, Branch("127.0.0.2", recorder.offset, ()) as branch,
              socket.socket(type=socket.SOCK_DGRAM) as pictures):
            pictures.bind(("127.0.0.2", 0))
            recorder.get(f"/settings.frm?enable_udp_streams[0]={1 << CAMERA - 1}"
                         f"&ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
            branch.is_recorded.wait(PATIENCE)
            numbers, position = itertools.count(1), 0

            def comes():
                nonlocal position
                for form in KEY, CHANGES:
                    number = next(numbers)
                    content = picture_block(CAMERA, RECORDED, number, 1_800_000_000 + number, form)
                    pictures.sendto(struct.pack("<I", position) + content, ("127.0.0.1", recorder.port(39000)))
                    position += len(content) + 1000 * (form == KEY)  # what was between them is lost
                time.sleep(0.2)
                return int(re.search(r"(\d+) pictures stored", recorder.console("record_stats"))[1]) > 2

            self.assertTrue(becomes_true(comes))
            recorder.stop()
            recordings = pathlib.Path(recorder.data, "disk0.img").read_bytes()
            kept = {int(number) for number in re.findall(rb"FrameNum: (\d{8})", recordings)} - {0}
            self.assertEqual({number % 2 for number in kept}, {1}, kept)

    def test_a_wide_angle_lens_is_known_to_whoever_asks(self):
        with Unit(*NO_CAMERAS, meets_others=True) as recorder, Branch("127.0.0.2", recorder.offset, []):
            recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
            asked = struct.pack("<I", CAMERA) + bytes.fromhex("021122334455 0000")
            self.assertTrue(becomes_true(lambda: b"lens_type=1;lens_pitch=0;lens_ratio=1.25;" in command(recorder, CAPABILITY, asked)))

    def test_what_a_cameras_analytics_find_goes_to_the_program_for_it(self):
        with Unit(*NO_CAMERAS, meets_others=True) as recorder:
            recorder.console("mkdir /appdrive/qnc")
            recorder.stop()
            put(recorder, {"qnc/listener.c": LISTENER})
            recorder.start()
            self.assertIn("va_run = 1", recorder.console("svars va_run"))
            recorder.console("qncexec /appdrive/qnc/listener")
            self.assertTrue(becomes_true(lambda: "04 = 1" in recorder.console("svars va_script_running_04")))
            blocks = [analytics_block(CAMERA, b"cut off", 100), analytics_block(CAMERA, b"long" * 2000),
                      analytics_block(CAMERA + 1, b"another's\n"), analytics_block(CAMERA, b"a car at the gate\n")]

            def again_and_again():  # the first may come before the recorder knows that it has the camera
                while True:
                    yield from blocks
                    time.sleep(0.2)

            with Branch("127.0.0.2", recorder.offset, again_and_again()):
                recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]=127.0.0.2&cam_mode[{CAMERA - 1}]=4")
                self.assertTrue(becomes_true(lambda: "= a car at the gate" in recorder.console("svars user_type")))

    def test_the_monitor_frames_a_camera_that_is_in_alarm_at_its_unit(self):
        with (Unit("--camera", "1=test:352x288", *NO_CAMERAS[2:], address="127.0.0.2", meets_others=True) as other,
              Unit(*NO_CAMERAS, beside=other) as recorder, Viewer(recorder) as viewer):
            recorder.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]={other.address}&cam_mode[{CAMERA - 1}]=4")
            recorder.console("svars layouts[0] 0", f"svars connections[0] localhost/imgtext.cgi?cam={CAMERA}")
            other.console("svars zone_base[0] 1", "svars alarm_mode[0] 16", "svars zone_cams_lo[0] 1")
            self.assertTrue(viewer.shows(640, 700, MEADOW))
            self.assertFalse(viewer.has(640, 718, RED))
            other.control("contact 1 closed")
            self.assertTrue(viewer.shows(640, 718, RED))
            other.control("contact 1 open")
            self.assertTrue(viewer.becomes(lambda: not viewer.has(640, 718, RED)))

    def show_each_other(self, *units):
        for unit, other in zip(units, units[1:] + units[:1]):
            unit.get(f"/settings.frm?ip_cam_url[{CAMERA - 1}]={other.address}"
                     f"&ip_cam_number[{CAMERA - 1}]={CAMERA}&cam_mode[{CAMERA - 1}]=4")

    def test_units_that_show_each_other_the_same_camera_say_so(self):
        with (Unit(*NO_CAMERAS, address="127.0.0.2", meets_others=True) as first,
              Unit(*NO_CAMERAS, address="127.0.0.3", beside=first) as second):
            self.show_each_other(first, second)
            for unit, other in ((first, second), (second, first)):
                why = f"{other.address} gets its camera {CAMERA} from this unit"
                self.assertTrue(becomes_true(lambda: why in unit.console("cameras")))

            # Three don't notice it, but send hardly anything round.
            with Unit(*NO_CAMERAS, address="127.0.0.4", beside=first) as third:
                self.show_each_other(first, second, third)
                for unit in (first, second, third):
                    self.assertTrue(becomes_true(lambda: "gets no picture of it" in unit.console("cameras")))
                self.assertTrue(becomes_true(lambda: bytes_in_a_second() < 100_000))

if __name__ == "__main__":
    unittest.main()
