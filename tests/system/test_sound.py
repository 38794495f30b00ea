import array
import contextlib
import ftplib
import http.client
import io
import itertools
import math
import pathlib
import socket
import subprocess
import time
import unittest
import wave

from test_listening import Part, parts
from test_monitors import Viewer
from test_recorder import seconds_shown
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, eventually, receive_until

TONE = 440  # of the source "tone"


def pitch(samples, rate):
    """Hertz, counted at the zero crossings."""
    ups = [at for at in range(1, len(samples)) if samples[at - 1] < 0 <= samples[at]]
    return (len(ups) - 1) * rate / (ups[-1] - ups[0]) if len(ups) > 1 else 0


def read_wav(source):
    with wave.open(source) as file:
        return file.getframerate(), array.array("h", file.readframes(file.getnframes()))


def make_wav(frequency, seconds, rate=16000, extra=b""):
    samples = array.array("h", (int(12000 * math.sin(2 * math.pi * frequency * at / rate))
                                for at in range(int(seconds * rate))))
    file = io.BytesIO()
    with wave.open(file, "wb") as target:
        target.setparams((1, 2, rate, 0, "NONE", ""))
        target.writeframes(samples.tobytes())
    data = file.getvalue()
    return data[:36] + extra + data[36:]  # between the form and the samples


class Sound(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.unit = Unit(*NO_CAMERAS, "--microphone", "1=tone")
        cls.played = pathlib.Path(cls.unit.data, "out.wav")
        cls.unit.options += ("--loudspeaker", f"1={cls.played}")
        cls.enterClassContext(cls.unit)

    def record(self, length):
        status, _, body = self.unit.get(f"/audio.cgi?channel=0&length={length}")
        self.assertEqual(status, 200, body)
        rate, samples = read_wav(io.BytesIO(body))
        self.assertEqual(len(samples), length)
        return rate, samples

    def test_what_a_microphone_hears_comes_without_gaps(self):
        self.unit.console("svars aud_record_agc 0")
        for setting, rate in ((8000, 8000), (22050, 22050), (48000, 48000), (8000, 8000)):
            self.unit.console(f"svars aud_record_fs {setting}")
            heard, samples = self.record(rate)
            self.assertEqual(heard, rate)
            self.assertAlmostEqual(pitch(samples, rate), TONE, delta=0.5)
            settled = samples[rate // 50:]
            steepest = max(abs(later - sample) for sample, later in zip(settled, settled[1:]))
            self.assertLess(steepest, 8000 * 2 * math.pi * TONE / rate * 1.1)
        self.assertEqual(self.unit.get("/audio.cgi?channel=1")[0], 404)

    def test_messages_are_heard_one_after_the_other(self):
        with ftplib.FTP() as ftp:
            ftp.connect("127.0.0.1", self.unit.port(21))
            ftp.login()
            ftp.mkd("/appdrive/messages")
            for number, frequency, extra in ((0, 300, b"LIST\3\0\0\0abc\0"), (1, 700, b"")):
                ftp.storbinary(f"STOR /appdrive/messages/message{number:02}.wav",
                               io.BytesIO(make_wav(frequency, 0.5, extra=extra)))
            ftp.storbinary("STOR /appdrive/messages/message02.wav", io.BytesIO(make_wav(500, 0.5, rate=9000)))
        self.assertEqual(self.unit.get("/messages.cgi")[2], b"1\n2\n3\n")
        self.unit.console("svars message_radio 1", "zone_message 2", "svars message_radio 1")  # again while it is heard
        self.assertTrue(becomes_true(lambda: self.played.exists() and self.played.stat().st_size > 96000))
        rate, samples = read_wav(str(self.played))
        self.assertAlmostEqual(len(samples) / rate, 1.5, delta=0.02)
        for begin, frequency in ((0.1, 300), (0.6, 700), (1.1, 300)):
            part = samples[int(begin * rate):int((begin + 0.3) * rate)]
            self.assertAlmostEqual(pitch(part, rate), frequency, delta=1)
        self.assertIn("There is no message 9", self.unit.console("zone_message 9", "zone_message 3"))
        self.assertTrue(becomes_true(lambda: "message02.wav isn't heard: its sample rate is unknown" in
                                     self.unit.console("type /logdrive/logs/log.txt")))

        before = len(samples)
        self.unit.console("svars aud_play_volume 44", "zone_message 1")
        self.assertTrue(becomes_true(lambda: len(read_wav(str(self.played))[1]) >= before + rate // 2))
        end = rate // 20  # of what was still heard when it was read
        self.assertLess(max(read_wav(str(self.played))[1][before + end:]), 1000)

    def test_a_source_that_is_missing_is_tried_again(self):
        def is_open():
            parent = self.unit.process.pid
            firmware = pathlib.Path(f"/proc/{parent}/task/{parent}/children").read_text().split()[0]
            return str(source) in subprocess.run(["ls", "-l", f"/proc/{firmware}/fd"], capture_output=True, text=True).stdout

        def trouble():
            return self.unit.get("/variable.cgi?variable=microphone_trouble")[2].decode()

        source = pathlib.Path(self.unit.data, "gate.wav")
        self.assertEqual(trouble(), "")
        self.unit.control("microphone 1 none")
        self.assertEqual(trouble(), "no microphone is connected")
        self.unit.control(f"microphone 1 {source}")
        self.assertEqual(self.unit.get("/audio.cgi")[0], 503)
        self.assertTrue(becomes_true(lambda: trouble() == "there is no such file"))
        source.write_bytes(make_wav(600, 0.5))
        rate, samples = eventually(lambda: self.record(32000))  # the file begins again at its end
        self.assertAlmostEqual(pitch(samples, rate), 600, delta=3)
        told = lambda: self.unit.console("type /logdrive/logs/log.txt")
        self.assertTrue(becomes_true(lambda: "Sound input 1 is back" in told()))
        self.assertEqual(trouble(), "")
        self.assertEqual(told().count("Sound input 1 is silent: there is no such file"), 1)
        self.assertTrue(becomes_true(lambda: not is_open()))  # nobody listens any more
        self.unit.control("microphone 1 tone")


class MonitorSound(unittest.TestCase):
    def test_whoever_looks_at_the_monitor_hears_its_camera(self):
        unit = Unit(*NO_CAMERAS[2:], "--camera", "1=test:160x120", "--microphone", "1=tone")
        played = pathlib.Path(unit.data, "out.wav")
        unit.options += ("--loudspeaker", f"1={played}")

        def is_heard_whole():  # recorded sound comes a second at a time
            before = len(read_wav(str(played))[1])
            time.sleep(4)
            rate, samples = read_wav(str(played))
            return sum(sample != 0 for sample in samples[before:]) > 3.5 * rate

        with unit, Viewer(unit):
            unit.console("svars aud_rec_mask[0] 1")
            begun = int(time.time())
            self.assertTrue(becomes_true(lambda: played.exists() and played.stat().st_size > 64000))
            rate, samples = read_wav(str(played))
            self.assertTrue(becomes_true(lambda: seconds_shown(unit, 1, begun)))
            unit.console(f"svars connections[0] localhost/replay_pic.cgi?control=play&time={begun}&audio=on&audmode=inline&cam=1",
                         "svars layouts[0] 0")
            self.assertTrue(becomes_true(is_heard_whole))
        self.assertAlmostEqual(pitch(samples[rate // 5:rate], rate), TONE, delta=5)


HELLO = (b"\x80\xc9\0\1unit\xa1\xca\0\x0aunit\x10\0\3\0\6\x18Speak Freely for Windows"
         b"\0\0\0\0\0\4")  # with the four bytes of who speaks


class Talker:
    """Another unit: it speaks and hears at the ports of the network's sound."""

    marks = itertools.count(1)

    def __init__(self, unit, address):
        self.unit = unit
        self.sound, self.reports = (self._open(address, port) for port in (2074, 2075))

    def _open(self, address, port):
        opened = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        opened.bind((address, self.unit.port(port)))
        opened.settimeout(PATIENCE)
        return opened

    def say(self, packets):
        for packet in packets:
            self.sound.sendto(packet, ("127.0.0.1", self.unit.port(2074)))
            time.sleep(0.05)

    def report(self, packet):
        self.reports.sendto(packet, ("127.0.0.1", self.unit.port(2075)))

    def greet(self, hello):
        """Waits until the unit has taken notice: it tells of the strange report that comes next."""
        mark = next(self.marks)
        with self.unit.connect(5201) as log:
            self.report(hello)
            self.report(bytes([0x80, mark]))
            receive_until(log, f"AUDIO: unknown type {mark}\r\n".encode())

    def forget(self):
        """What has come and nobody wants to hear"""
        self.sound.settimeout(0.5)
        with contextlib.suppress(TimeoutError):
            while self.sound.recv(2000):
                pass
        self.sound.settimeout(PATIENCE)

    def goodbye(self):
        while len(report := self.reports.recv(100)) == 52:  # greetings are repeated
            pass
        return report

    def close(self):
        self.sound.close()
        self.reports.close()


class NetworkSound(unittest.TestCase):
    def setUp(self):
        self.unit = Unit(*NO_CAMERAS[2:], "--camera", "1=test:160x120", "--microphone", "1=tone",
                         "--movable-time")
        self.played = pathlib.Path(self.unit.data, "out.wav")
        self.unit.options += ("--loudspeaker", f"0={self.played}", "--loudspeaker", "1=/missing/out.wav")
        self.enterContext(self.unit)
        self.peer = Talker(self.unit, "127.0.0.2")
        self.addCleanup(self.peer.close)

    def test_speaks_to_a_viewer_as_long_as_he_looks(self):
        viewer = http.client.HTTPConnection("127.0.0.1", self.unit.port(80), source_address=("127.0.0.2", 0))
        viewer.request("GET", "/display_pic.cgi?cam=1&audio=1")
        answer = viewer.getresponse()  # lost, it would end the connection
        self.assertEqual(answer.status, 200)
        self.assertEqual(len(self.peer.reports.recv(100)), 52)
        self.assertEqual({len(self.peer.sound.recv(2000)) for _ in range(5)}, {216})
        self.unit.console("svars cam_mode[0] 0", "svars cam_mode[1] 0")  # the microphone's cameras
        self.peer.sound.settimeout(1)
        end = time.monotonic() + PATIENCE
        with self.assertRaises(TimeoutError):
            while time.monotonic() < end:
                self.peer.sound.recv(2000)
        answer.close()
        self.assertEqual(len(self.peer.goodbye()), 44)

    def test_what_others_said_is_heard_with_the_recordings(self):
        self.unit.console("svars aud_rec_rx 1", "svars audio_out_ip[0] 127.0.0.2")
        hello = self.peer.reports.recv(100)
        packets = [self.peer.sound.recv(2000) for _ in range(40)]
        self.unit.console("svars audio_out_ip[0] 0.0.0.0")
        self.assertEqual(len(self.peer.goodbye()), 44)
        self.peer.greet(hello)

        def comes_as_it_was_said():  # not all at once, unless it had to wait somewhere
            begun = int(time.time())
            self.peer.say(packets)
            self.peer.forget()
            listener = http.client.HTTPConnection("127.0.0.1", self.unit.port(80), source_address=("127.0.0.2", 0))
            listener.request("GET", f"/replay_pic.cgi?control=PLAY&time={begun}&audio=on&audmask=2")
            answer = listener.getresponse()
            self.assertEqual(len(self.peer.reports.recv(100)), 52)
            came = []
            self.peer.sound.settimeout(10)
            with contextlib.suppress(TimeoutError):
                while len(came) < 30:
                    self.assertEqual(len(self.peer.sound.recv(2000)), 216)
                    came.append(time.monotonic())
            answer.close()
            self.peer.goodbye()
            return len(came) == 30 and came[-1] - came[0] > 1.2

        self.assertTrue(becomes_true(comes_as_it_was_said))

    def test_minutes_of_sound_sent_at_once_fill_no_disk(self):
        self.unit.console("svars aud_rec_rx 1")
        begun = int(time.time())  # sound is found by the pictures: what came before the first one isn't heard
        self.assertTrue(becomes_true(lambda: seconds_shown(self.unit, 1, begun)))
        self.peer.report(HELLO)
        packet = b"\x80\5" + bytes(14) + b"\x77" * 1000  # a quarter of a second
        self.assertTrue(becomes_true(lambda: self.peer.say([packet]) or
                                     self.played.exists() and self.played.stat().st_size > 1000))
        for _ in range(1200):
            self.peer.sound.sendto(packet, ("127.0.0.1", self.unit.port(2074)))
            time.sleep(0.001)  # as fast as it is taken

        def is_as_long_as_it_took():
            answer = self.unit.get(f"/replay_pic.cgi?control=PLAY&time={begun}&audio=on&audmask=2&audmode=inline&duration=8")[2]
            heard = sum(len(Part(content).samples()) / 16000 for kind, content in parts(answer) if kind == "audio/adpcm")
            self.assertGreater(heard, 0.5)
            return heard
        self.assertLess(eventually(is_as_long_as_it_took), 20)

    def test_a_message_that_no_loudspeaker_plays_is_not_said_to_play(self):
        with ftplib.FTP() as ftp:
            ftp.connect("127.0.0.1", self.unit.port(21))
            ftp.login()
            ftp.mkd("/appdrive/messages")
            ftp.storbinary("STOR /appdrive/messages/message00.wav", io.BytesIO(make_wav(300, 0.5)))
        self.unit.console("zone_message 1")
        self.assertTrue(becomes_true(lambda: "Sound output 1 is silent" in
                                     self.unit.console("type /logdrive/logs/log.txt")))
        for _ in range(25):  # what is shown changes each second
            self.assertNotIn("message00.wav", self.unit.console("svars img_status_msg"))
            time.sleep(0.1)

    def test_a_closed_unit_hears_only_whom_it_knows(self):
        played = lambda: self.played.exists() and self.played.stat().st_size
        packet = b"\x80\5" + bytes(14) + b"\x77" * 1000
        self.peer.greet(HELLO)
        self.assertTrue(becomes_true(lambda: self.peer.say([packet]) or played() > 1000))
        self.unit.get("/useradmin.cgi?realm=Web&username=owner&password=pass&livecams=ffffffffffffffff")

        def is_heard():
            self.peer.greet(HELLO)
            before = played()
            self.peer.say([packet] * 20)
            return played() > before + 16000

        self.assertTrue(becomes_true(lambda: not is_heard()))  # what had come before may still play
        self.assertFalse(is_heard())
        self.unit.console("svars audio_in_ip 127.0.0.3, 127.0.0.2")
        self.assertTrue(becomes_true(is_heard))
        self.assertIn("can't be set to this", self.unit.console("svars audio_in_ip 127.0.0.2, gate"))

    def test_is_off_from_the_next_start_on(self):
        with Unit(*NO_CAMERAS, "--microphone", "1=tone") as unit:
            unit.console("svars force_audio_disabled 1")
            self.assertEqual(unit.get("/audio.cgi?channel=0&length=800")[0], 200)
            unit.stop()
            unit.start()
            self.assertEqual(unit.get("/audio.cgi?channel=0&length=800")[0], 404)

    def test_speaks_to_others_and_hears_one_at_a_time(self):
        self.unit.console("svars audio_out_ip[0] 127.0.0.2")
        hello = self.peer.reports.recv(100)
        source = hello[4:8]
        self.assertEqual(hello, HELLO.replace(b"unit", source))
        packets = [self.peer.sound.recv(2000) for _ in range(30)]
        numbers = [int.from_bytes(packet[2:4], "big") for packet in packets]
        self.assertEqual(numbers, [(numbers[0] + at) % 65536 for at in range(30)])
        self.assertEqual({(packet[:2], packet[8:12], len(packet)) for packet in packets},
                         {(b"\x80\5", source, 216)})

        # Another input for the same listener takes the place of the first one.
        self.unit.console("svars audio_out_ip[1] 127.0.0.2")
        goodbye = self.peer.goodbye()
        self.assertEqual((len(goodbye), goodbye[9], goodbye[17:39]), (44, 0xCB, b"User closed connection"))
        self.assertTrue(becomes_true(lambda: "audio_out_ip[0] = 0.0.0.0" in self.unit.console("svars audio_out_ip[0]")))

        # Whoever hangs up is spoken to no more until he is chosen again, and so is whoever has no address.
        self.peer.report(goodbye)
        self.assertEqual(len(self.peer.goodbye()), 44)
        self.assertTrue(becomes_true(lambda: "audio_out_ip[1] = 0.0.0.0" in self.unit.console("svars audio_out_ip[1]")))
        self.unit.console("svars audio_out_ip[0] 127.0.0.2")
        self.assertEqual(len(self.peer.reports.recv(100)), 52)
        self.unit.control("time +6")
        self.assertEqual(len(self.peer.reports.recv(100)), 52)  # he may have started anew
        self.unit.console("svars audio_out_ip[0] 127.0.0.300")
        self.assertEqual(len(self.peer.goodbye()), 44)
        self.assertIn("audio_out_ip[0] = 0.0.0.0", self.unit.console("svars audio_out_ip[0]"))

        # Only who has said hello is heard, and nobody in between.
        stranger = Talker(self.unit, "127.0.0.3")
        self.addCleanup(stranger.close)
        stranger.say(packets[:5])
        played = lambda: self.played.exists() and self.played.stat().st_size
        self.assertLess(played(), 1000)
        self.peer.greet(hello)
        self.peer.say([b"\x80\0" + packet[2:] for packet in packets[:5]])  # in a form that the unit doesn't know
        self.assertLess(played(), 1000)
        stranger.greet(hello)
        stranger.say(packets[:5])
        stranger.greet(goodbye)

        def is_heard():  # but not what comes too late
            before = played()
            self.peer.say(packets)
            return played() > before + 60000

        self.assertTrue(becomes_true(is_heard))
        self.peer.greet(goodbye)

        # Who greets again and again but says nothing keeps nobody else away.
        stranger.greet(hello)
        self.unit.control("time +11")
        stranger.greet(hello)
        self.peer.greet(hello)
        self.assertTrue(becomes_true(is_heard))
        rate, samples = read_wav(str(self.played))
        self.assertTrue(any(abs(pitch(samples[begin:begin + rate * 4 // 5], rate) - TONE) < 5
                            for begin in range(0, len(samples), rate // 5)))


if __name__ == "__main__":
    unittest.main()
