"""A tone at the unit's microphone is heard wherever sound goes."""

import audioop
import calendar
import re
import struct
import subprocess
import time
import unittest

from flashing import Flashing
from test_web import curl
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, eventually, receive_until

CHANNEL = 2  # of the first microphone, as headers count
ADPCM = 5
TONE = ("--microphone", "1=tone")


class Part:
    """A part "audio/adpcm", or the content of a packet"""

    def __init__(self, content):
        magic, self.type, self.channel, offset, size, seconds, ms = struct.unpack(">7I", content[:28])
        assert (magic, offset, size) == (0xABCDEF, 0, len(content) - 28), content[:28]
        self.clock = seconds * 1000 + ms
        self.codes = content[28:]

    def samples(self):
        value, index = struct.unpack(">hB", self.codes[:3])
        return audioop.adpcm2lin(self.codes[4:], 2, (value, index))[0]


def parts(answer):
    """(type, content) of each part that is whole"""
    at = 0
    while found := re.compile(rb"Content-type: *(\S+?);?[\s].*?Content-length: *(\d+).*?\r\n\r\n", re.S | re.I).search(answer, at):
        at = found.end() + int(found[2])
        if at <= len(answer):
            yield found[1].decode(), answer[found.end():at]


def picture_clock(document):
    """ms since 1970 of the picture that follows"""
    moment, ms = re.search(rb"<timeStamp>(.*?)\.(\d+)Z", document).groups()
    return calendar.timegm(time.strptime(moment.decode(), "%Y-%m-%dT%H:%M:%S")) * 1000 + int(ms)


def packets(answer):
    at = 0
    while at + 6 <= len(answer):
        kind, size = answer[at], int.from_bytes(answer[at + 2:at + 6], "big")
        if at + 6 + size <= len(answer):
            yield kind, answer[at + 6:at + 6 + size]
        at += 6 + size


class Listening(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.unit = cls.enterClassContext(Unit(*TONE))
        cls.unit.console("svars aud_rec_mask[0] 1")

    def listen(self, query):
        """Some seconds of an answer"""
        status, _, answer = self.unit.get(f"/{query}&audmode=inline&duration=3")
        self.assertEqual(status, 200)
        return answer

    def assert_heard(self, sounds, least):
        """A tone without gaps, of so many ms at least"""
        self.assertEqual({(sound.type, sound.channel) for sound in sounds}, {(ADPCM, CHANNEL)})
        lengths = [len(sound.samples()) // 16 for sound in sounds]
        self.assertGreater(sum(lengths), least)
        for before, length, after in zip(sounds, lengths, sounds[1:]):
            self.assertAlmostEqual(before.clock + length, after.clock, delta=100)
        self.assertGreater(audioop.rms(b"".join(sound.samples() for sound in sounds), 2), 1000)

    def test_beside_live_pictures(self):
        def heard():  # a busy machine may have no time for some
            answer = list(parts(self.listen("display_pic.cgi?cam=1&audio=1")))
            self.assertIn("image/jpeg", {kind for kind, _ in answer})
            self.assert_heard([Part(content) for kind, content in answer if kind == "audio/adpcm"], 2000)

        eventually(heard)
        self.assertNotIn("audio/adpcm", {kind for kind, _ in parts(self.listen("display_pic.cgi?cam=3&audio=1"))})

    def test_in_packets(self):
        def heard():
            answer = packets(self.listen("display_pic.cgi?cam=1&txmode=binary&audio=1&audmask=1"))
            self.assert_heard([Part(content) for kind, content in answer if kind == 4], 2000)
            bare = [content for kind, content in packets(self.listen("display_pic.cgi?cam=1&txmode=minimal&audio=1"))
                    if kind == 7]
            self.assertGreater(len(bare), 30)
            self.assertEqual({struct.unpack(">IHH", content[:8])[2] for content in bare}, {ADPCM})

        eventually(heard)

    def test_recorded(self):
        def heard():
            begin = int(time.time())
            time.sleep(5)
            query = f"replay_pic.cgi?control=PLAY&seq=1&time={begin}"
            sounds = [Part(content) for kind, content in parts(self.listen(f"{query}&audio=on")) if kind == "audio/adpcm"]
            self.assert_heard(sounds, 2000)
            self.assertLess(abs(sounds[0].clock - begin * 1000), 1100)
            film = self.unit.get(f"/replay_pic.cgi?format=asf&seq=1&time={begin}&duration=4")[2]
            told = subprocess.run(["ffmpeg", "-hide_banner", "-i", "-", "-af", "volumedetect", "-f", "null", "-"], input=film,
                                  capture_output=True, check=True).stderr.decode()
            self.assertIn("mean_volume", told)
            self.assertGreater(float(re.search(r"mean_volume: (\S+)", told)[1]), -30)
            length = float(re.search(r"Duration: 00:00:(\S+),", told)[1])
            self.assertAlmostEqual(int(re.search(r"n_samples: (\d+)", told)[1]) / 8000, length, delta=0.3)
            return query

        query = eventually(heard)
        for unasked in query, f"{query}&audio=on&query_only=1":
            self.assertNotIn(b"audio/adpcm", self.listen(unasked))

        def silent():
            begin = int(time.time())
            time.sleep(4)
            self.assertNotIn(b"audio/adpcm", self.listen(f"replay_pic.cgi?control=PLAY&seq=1&time={begin}&audio=on"))

        self.unit.console("svars aud_rec_mask[0] 0")
        eventually(silent)

    def test_recorded_just_now(self):
        def sounds_come_before_their_pictures():
            query = f"replay_pic.cgi?control=PLAY&seq=1&time={int(time.time())}&audio=on&audmode=inline&xml=1&duration=10"
            clock, early = 0, []
            for kind, content in parts(self.unit.get(f"/{query}")[2]):
                if kind == "text/xml":
                    clock = picture_clock(content)
                elif kind == "audio/adpcm" and clock:
                    early.append(Part(content).clock - clock)
            self.assertGreater(len(early), 3)
            self.assertGreater(min(early), 0)
        self.unit.console("svars aud_rec_mask[0] 1")
        eventually(sounds_come_before_their_pictures)

    def test_not_while_its_cameras_are_off(self):
        cameras = "/settings.frm?NOCACHE=1&cam_mode[0]={0}&cam_mode[1]={0}"
        self.addCleanup(self.unit.get, cameras.format(1))
        with self.unit.connect(80) as listener:
            listener.sendall(b"GET /display_pic.cgi?cam=1&audio=1&audmode=inline HTTP/1.0\r\n\r\n")
            receive_until(listener, b"audio/adpcm")
            self.unit.get(cameras.format(0))
            listener.settimeout(2)
            end = time.monotonic() + PATIENCE
            with self.assertRaises(TimeoutError):
                while time.monotonic() < end:
                    listener.recv(1 << 20)


class InStep(unittest.TestCase):
    def test_a_saved_video_beeps_when_it_flashes(self):
        """Also behind a change of the quality, and where FFmpeg holds pictures back"""
        with Flashing() as source, Unit(*NO_CAMERAS[4:], "--camera", f"1={source.address}/video", "--camera",
                                        f"2={source.address}/film", "--microphone", f"1={source.address}/sound") as unit:
            unit.console("svars aud_rec_mask[0] 1")

            def in_step():
                begun = int(time.time())
                for rate in 16000, 8000:
                    time.sleep(5)
                    unit.console(f"svars aud_record_fs {rate}")
                for camera in 1, 2:
                    status, _, film = unit.get(f"/replay_pic.cgi?format=asf&seq={camera}&time={begun}&duration=9")
                    self.assertEqual(status, 200)  # the unit may not have reached the camera yet
                    told = subprocess.run(["ffmpeg", "-hide_banner", "-i", "-", "-vf", "blackdetect=d=0.8", "-af",
                                           "silencedetect=n=-30dB:d=0.8", "-f", "null", "-"], input=film, capture_output=True,
                                          check=True).stderr.decode()
                    flashes, beeps = ([float(end) for end in re.findall(rf"{kind}_end: ?(\S+)", told)]
                                      for kind in ("black", "silence"))
                    self.assertGreater(len(flashes), 3, told)
                    for flash in flashes[:4]:
                        self.assertLess(min(abs(flash - beep) for beep in beeps or [0]), 0.06, (camera, flashes, beeps))

            eventually(in_step)


class Guarded(unittest.TestCase):
    def test_an_account_hears_only_at_its_own_cameras(self):
        with Unit(*TONE, "--camera", "4=none") as unit:
            unit.console("svars aud_rec_mask[0] 1")
            owner = ["--digest", "-u", "owner:pass"]
            for options, name, live, replay in (([], "owner", "F", "F"), (owner, "near", "1", "4"), (owner, "far", "4", "1")):
                curl(unit, "/useradmin.cgi", "-d", f"username={name}&password=pass&livecams={live:0>16}&replaycams={replay:0>16}"
                     "&realm=Web&format=csv", *options)

            def heard(name, recorded):
                query = f"replay_pic.cgi?audio=on&control=PLAY&time={int(time.time()) - 3}" if recorded else "display_pic.cgi?audio=1"
                return b"audio/adpcm" in curl(unit, f"/{query}&seq=F&audmode=inline&audmask=1&duration=3", "--digest", "-u",
                                              f"{name}:pass")[1]

            for name, hears_live in (("near", True), ("far", False)):
                self.assertTrue(becomes_true(lambda: heard(name, recorded=not hears_live)), name)
                self.assertFalse(heard(name, recorded=hears_live), name)
                status = curl(unit, "/audio.cgi?channel=0&length=100", "--digest", "-u", f"{name}:pass")[0]
                self.assertEqual(status, 200 if hears_live else 403, name)


if __name__ == "__main__":
    unittest.main()
