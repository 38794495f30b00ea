"""Cameras that are sent to whoever listens in the network, and packets that tell how the unit is."""

import select
import socket
import subprocess
import time
import unittest

from unit import PATIENCE, Unit, becomes_true, enter_own_network, eventually, receive_until

LOOPBACK = socket.inet_aton("127.0.0.1")
GROUP = "239.255.1.1"


def setUpModule():
    enter_own_network()  # other units send to the same groups
    subprocess.run(["ip", "route", "add", "224.0.0.0/4", "dev", "lo"], check=True)


def listen(group, port):
    receiver = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    receiver.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    receiver.bind((group, port))
    receiver.setsockopt(socket.IPPROTO_IP, socket.IP_ADD_MEMBERSHIP, socket.inet_aton(group) + LOOPBACK)
    receiver.settimeout(PATIENCE)
    return receiver


def is_answered(receiver, ask):
    """Asks until something comes: the unit may not listen at once."""
    def answered():
        ask()
        return select.select([receiver], [], [], 0.5)[0]

    return becomes_true(answered)


class Multicast(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.unit = cls.enterClassContext(Unit("--movable-time"))
        cls.unit.console("svars trans_codec[3] 4", "svars mcast_enable_mask 1")

    def report(self):
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as player:
            player.setsockopt(socket.IPPROTO_IP, socket.IP_MULTICAST_IF, LOOPBACK)
            player.sendto(bytes.fromhex("80C90001DEADBEEF"), (GROUP, 2001))

    def test_sent_while_somebody_receives(self):
        with listen(GROUP, 2000) as video:
            self.assertTrue(is_answered(video, self.report))
            packets = [video.recv(2000)]
            while packets[-1][1] != 0xE1:
                packets.append(video.recv(2000))
            self.assertEqual({packet[:2] for packet in packets[:-1]} | {b"\x80\x61"}, {b"\x80\x61"})
            self.unit.control("time +11")
            video.settimeout(3)
            with self.assertRaises(TimeoutError):
                end = time.monotonic() + PATIENCE
                while time.monotonic() < end:
                    video.recv(2000)

    def test_announced(self):
        with listen("224.2.127.254", 9875) as announcements:
            packet = b""
            while f"c=IN IP4 {GROUP}/1\r\n".encode() not in packet:
                packet = announcements.recv(9000)
        self.assertTrue(packet.startswith(b"\x20\0\x07\xd0" + LOOPBACK + b"application/sdp\0v=0\r\n"), packet)
        self.assertNotIn(b"m=audio", packet)  # there is no microphone

    def test_players_find_it(self):
        with self.unit.connect(554) as player:
            player.sendall(b"OPTIONS * RTSP/1.0\r\nCSeq: 7\r\n\r\nSETUP rtsp://x/ RTSP/1.0\r\nCSeq: 8\r\n"
                           b"Transport: RTP/AVP;unicast;client_port=5000-5001\r\n\r\n")
            answers = receive_until(player, b"CSeq: 8")
        self.assertRegex(answers, rb"\ARTSP/1.0 200 OK\r\nCSeq: 7\r\nDate: [^\r]*\r\nPublic: OPTIONS, DESCRIBE, SETUP, "
                         rb"TEARDOWN, PLAY, PAUSE\r\n\r\nRTSP/1.0 461 ")
        with listen(GROUP, 2000) as video:  # players wait less for the first picture
            self.assertTrue(is_answered(video, self.report))

        def is_shown():  # players don't wait for ever
            shown = subprocess.run(
                ["ffprobe", "-v", "error", "-select_streams", "v", "-show_entries", "stream=codec_name,width,height", "-of",
                 "csv=p=0", f"rtsp://127.0.0.1:{self.unit.port(554)}/"], capture_output=True, text=True, timeout=PATIENCE)
            self.assertIn("h264,704,576", shown.stdout, shown.stderr)

        eventually(is_shown)

    def test_tells_nobody_of_what_is_not_sent(self):
        self.unit.console("svars mcast_enable_mask 2")
        self.addCleanup(self.unit.console, "svars mcast_enable_mask 1")
        with self.unit.connect(554) as player:
            for number, method in enumerate(("DESCRIBE", "SETUP", "PLAY")):
                player.sendall(f"{method} rtsp://x/ RTSP/1.0\r\nCSeq: {number}\r\n"
                               "Transport: RTP/AVP;multicast\r\n\r\n".encode())
                self.assertTrue(receive_until(player, b"\r\n\r\n").startswith(b"RTSP/1.0 404 "), method)

    def test_sent_for_web_clients(self):
        self.unit.console("svars mcast_methods 4")
        self.addCleanup(self.unit.console, "svars mcast_methods 1")
        with self.unit.connect(80) as client, listen(GROUP, 2004) as video:
            client.sendall(b"GET /zq_mcastdisplaypic.cgi?seq=4 HTTP/1.0\r\n\r\n")
            receive_until(client, b"m=video 2004 RTP/AVP 97\r\n")
            self.assertEqual(video.recv(2000)[0], 0x80)
        self.unit.console("svars mcast_set_by_ip 1", "svars mcast_ip_address 239.255.1.255")
        self.addCleanup(self.unit.console, "svars mcast_set_by_ip 0", f"svars mcast_ip_address {GROUP}")
        with self.unit.connect(80) as client:
            client.sendall(b"GET /zq_mcastdisplaypic.cgi?cam=2 HTTP/1.0\r\n\r\n")
            receive_until(client, b"IP4 239.255.1.0/1\r\nt=0 0\r\nm=video 2000 ")


class Sound(unittest.TestCase):
    def test_players_hear_it(self):
        with Unit("--microphone", "1=tone") as unit, unit.connect(80) as client:
            unit.console("svars trans_codec[3] 4", "svars mcast_enable_mask 1", "svars mcast_methods 4")
            client.sendall(b"GET /zq_mcastdisplaypic.cgi?seq=1 HTTP/1.0\r\n\r\n")
            description = receive_until(client, b"L16/8000\r\n\r\n").partition(b"\r\n\r\n")[2]
            heard = subprocess.run(["ffmpeg", "-protocol_whitelist", "pipe,udp,rtp", "-f", "sdp", "-i", "-", "-t", "2", "-af",
                                    "volumedetect", "-f", "null", "-"], input=description, capture_output=True, timeout=PATIENCE)
            self.assertRegex(heard.stderr, rb"(?s)frame=.*mean_volume: -[12]?\d\.")


class Status(unittest.TestCase):
    def test_answers_its_host(self):
        with Unit("--camera", "2=none") as unit, socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as host:
            host.bind(("127.0.0.1", 0))
            host.settimeout(PATIENCE)
            for setting in ("enabled 1", "protocol 1", "requests 1", "ip 127.0.0.1", f"port {host.getsockname()[1]}",
                            "local_port 8000"):
                unit.console(f"svars udp_status_{setting}")
            unit.stop()
            unit.start()
            failed = "/variable.cgi?variable=cam_fail_mask[0]"
            self.assertTrue(becomes_true(lambda: unit.get(failed)[2] == b"2"))
            query = b"0120240101000000010013\tQUERY=99\t120"
            self.assertTrue(is_answered(host, lambda: host.sendto(query, ("127.0.0.1", unit.port(8000)))))
            simulation = (b"0120101216091104030063\tDEV_TYPE=DVR\tDEV_ID=1\tDEV_STATUS=NOFAULT\t"
                          b"DEV_STATUS_TEXT=\t\t035")
            self.assertEqual(host.recv(2000), simulation)

            def status():
                while (packet := host.recv(2000)) == simulation:  # it may have been asked twice, and answers beside the rest
                    pass
                return packet

            self.assertEqual(unit.get("/udp_status.cgi")[2], b"1")
            self.assertRegex(status(), rb"\A01\d{14}01\d{4}\tDEV_TYPE=DVR\tDEV_ID=1\tMANUF=KORVANE_TESSUL\t")
            self.assertRegex(status(), rb"\tDEV_TYPE=CAMERA\tDEV_ID=1\tFRAME_RATE=25\tQUALITY=\d+KBPSH\t")
            told = b""
            while b"\tDEV_TYPE=CAMERA\tDEV_ID=2\tDEV_STATUS=MAJOR\tDEV_STATUS_TEXT=CAM_FAIL\t" not in told:
                told += host.recv(2000)
            self.assertIn(b";DVR;1;DISK;1\t", told)
            unit.console("svars zone_base[0] 1", f"svars alarm_mode[0] {0x1000010}", "svars zone_cams_lo[0] 1")
            unit.control("contact 1 closed")

            def is_masked():
                unit.get("/udp_status.cgi")
                while b"\tDEV_TYPE=CAMERA\tDEV_ID=1\tDEV_STATUS=" not in (packet := host.recv(2000)):
                    pass
                return b"CAM_MASKED" in packet
            self.assertTrue(becomes_true(is_masked))


if __name__ == "__main__":
    unittest.main()
