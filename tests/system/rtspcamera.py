"""Network cameras that serve RTSP, with their pictures in RTP, usually on the same connection."""

import contextlib
import hashlib
import itertools
import queue
import re
import select
import socket
import ssl
import struct
import subprocess
import tempfile
import threading
import time


def own_certificate():
    with tempfile.NamedTemporaryFile() as file:
        subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=camera", "-keyout", file.name,
                        "-out", file.name], check=True, capture_output=True)
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(file.name)
        return context


class RtspCamera:
    """One moving picture, as MPEG-TS."""

    media = "m=video 0 RTP/AVP 33\r\n"
    early = b"$\3\0\4late"  # some begin before they answer

    def __init__(self, size="480x272", login=None, encrypts=False, by_datagrams=False, patience=60):
        self.patience = patience  # seconds between two requests
        self.login = login
        self.encryption = own_certificate() if encrypts else None
        self.datagrams = socket.socket(socket.AF_INET, socket.SOCK_DGRAM) if by_datagrams else None
        self.size = size
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.address = f"{'rtsps' if encrypts else 'rtsp'}://127.0.0.1:{self.listener.getsockname()[1]}/"
        self.client = None
        self.refused = 0
        threading.Thread(target=self._serve, daemon=True).start()

    def close(self):
        """The camera goes away, in the middle of whatever it says."""
        self.listener.shutdown(socket.SHUT_RDWR)  # else one who waits there lets somebody in yet
        self.listener.close()
        if self.client:
            with contextlib.suppress(OSError):  # the client may have left
                self.client.shutdown(socket.SHUT_RDWR)
            self.client.close()

    def _serve(self):
        while True:
            try:
                self.client, _ = self.listener.accept()
            except OSError:
                return
            self._meet(self.client)

    def _meet(self, client):
        with contextlib.suppress(OSError):
            if self.encryption:
                self.client = client = self.encryption.wrap_socket(client, server_side=True)
            with client, client.makefile("rb") as requests:
                self._talk(client, requests)

    def _talk(self, client, requests):
        while line := requests.readline():
            (method, target), headers = line.split()[:2], {}
            while (line := requests.readline().strip()):
                name, value = line.split(b":", 1)
                headers[name.lower()] = value.strip().decode()
            if not self._may(method.decode(), target.decode(), headers.get(b"authorization", "")):
                self.refused += 1
                client.sendall(f"RTSP/1.0 401 Unauthorized\r\nCSeq: {headers[b'cseq']}\r\n"
                               'WWW-Authenticate: Digest realm="gate", nonce="ab", algorithm=SHA-256\r\n'
                               'WWW-Authenticate: Digest realm="gate", nonce="1234", opaque="back"\r\n\r\n'.encode())
                continue
            if self.datagrams and "TCP" in headers.get(b"transport", ""):
                client.sendall(f"RTSP/1.0 461 Unsupported Transport\r\nCSeq: {headers[b'cseq']}\r\n\r\n".encode())
                continue
            answer = [f"RTSP/1.0 200 OK\r\nCSeq: {headers[b'cseq']}"]
            body = ""
            if method == b"DESCRIBE":
                body = f"v=0\r\no=- 0 0 IN IP4 127.0.0.1\r\ns=camera\r\nt=0 0\r\n{self.media}a=control:video\r\n"
                answer.append(f"Content-Base: {self.address}\r\nContent-Type: application/sdp")
                answer.append(f"Content-Length: {len(body)}")
            elif method == b"SETUP" and self.datagrams:
                port = int(re.search(r"client_port=(\d+)", headers[b"transport"])[1])
                self.datagrams.connect(("127.0.0.1", port))
                own = self.datagrams.getsockname()[1]
                answer.append(f"Transport: RTP/AVP;unicast;client_port={port}-{port + 1};server_port={own}-{own + 1}")
            elif method == b"SETUP":
                answer.append("Transport: RTP/AVP/TCP;unicast;interleaved=2-3")
            if method in (b"SETUP", b"PLAY"):
                answer.append(f"Session: 1;timeout={self.patience}")
            if method == b"PLAY" and not self.datagrams:
                client.sendall(self.early)
            client.sendall(("\r\n".join(answer) + "\r\n\r\n" + body).encode())
            if method == b"SETUP":
                play = self._speak if target.endswith(b"sound") else self._play
            if method == b"PLAY":
                self.begun = self.heard = time.monotonic()
                play(client)
                return

    def _may(self, method, target, authorization):
        def md5(text):
            return hashlib.md5(text.encode()).hexdigest()

        if not self.login:
            return True
        user, password = self.login
        response = md5(f"{md5(f'{user}:gate:{password}')}:1234:{md5(f'{method}:{target}')}")
        return all(field in authorization
                   for field in (f'username="{user}"', f'response="{response}"', 'opaque="back"'))

    def _send(self, client, packet):
        if self.datagrams:
            self.datagrams.send(packet)
            return
        if select.select([client], [], [], 0)[0] and client.recv(4096):
            self.heard = time.monotonic()
        if time.monotonic() > self.heard + self.patience:
            client.close()
        client.sendall(struct.pack(">cBH", b"$", 2, len(packet)) + packet)

    def _play(self, client):
        encoder = subprocess.Popen(
            ["ffmpeg", "-v", "error", "-re", "-f", "lavfi", "-i", f"testsrc2=s={self.size}:r=25", "-c:v", "libx264",
             "-preset", "ultrafast", "-tune", "zerolatency", "-g", "25", "-f", "mpegts", "-flush_packets", "1", "-"],
            stdout=subprocess.PIPE)
        try:
            number = 0
            while data := encoder.stdout.read(188 * 7):
                self._send(client, struct.pack(">BBHII", 0x80, 33, number & 0xFFFF, number * 90, 1) + data)
                number += 1
        finally:
            encoder.kill()
            encoder.wait()
            encoder.stdout.close()

    def _speak(self, client):
        for number in itertools.count():
            packet = struct.pack(">BBHII", 0x80, 0, number & 0xFFFF, number * 160, 1) + bytes([0x20] * 80 + [0xA0] * 80)
            self._send(client, packet)
            time.sleep(0.02)


class Talker(RtspCamera):
    """It also has a microphone, and says the same all the time."""

    media = "m=audio 0 RTP/AVP 0\r\na=control:sound\r\n" + RtspCamera.media

    def _meet(self, client):  # while others look or listen
        threading.Thread(target=super()._meet, args=(client,), daemon=True).start()


class BusyTalker(Talker):
    """Lets in one at a time, and hangs up on the first who wants pictures."""

    has_hung_up = False
    _meet = RtspCamera._meet

    def _play(self, client):
        if self.has_hung_up:
            super()._play(client)
        self.has_hung_up = True


class StepCamera(RtspCamera):
    """Sends an H.264 picture of one brightness when it is told to, and is silent in between."""

    media = "m=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\na=fmtp:96 packetization-mode=1\r\n"
    report = b""  # what it sends again and again while it has no picture

    def __init__(self, brightness, **options):
        width, height = 320, 240
        frames = b"".join(bytes([value]) * (width * height) + bytes([128]) * (width * height // 2) for value in brightness)
        coded = subprocess.run(
            ["ffmpeg", "-v", "error", "-f", "rawvideo", "-pix_fmt", "yuv420p", "-s", f"{width}x{height}", "-i", "-",
             "-c:v", "libx264", "-tune", "zerolatency", "-x264-params", "sliced-threads=0", "-f", "h264", "-"],
            input=frames, capture_output=True, check=True).stdout
        units = [unit for unit in re.split(b"\0?\0\0\1", coded) if unit]
        ends = [at + 1 for at, unit in enumerate(units) if unit[0] & 0x1F in (1, 5)]
        self.pictures = [units[begin:end] for begin, end in zip([0, *ends], ends)]
        self.steps = queue.Queue()
        super().__init__(**options)

    def show(self, index):
        self.steps.put(index)

    def _next_step(self, client):
        """None when the client has left: who comes after him is to see the next picture."""
        while self.steps.empty():
            client.sendall(self.report)
            if select.select([client], [], [], 0.05)[0] and not client.recv(4096):
                return None
        return self.steps.get()

    def _play(self, client):
        number = 0
        while (index := self._next_step(client)) is not None:
            packets = self.packets(index, number)
            client.sendall(b"".join(packets))
            number += len(packets)

    def packets(self, index, first=0):
        """A picture on its way, in packets that are numbered from the first one on"""
        parts = [part for unit in self.pictures[index] for part in self._split(unit)]
        headers = [struct.pack(">BBHII", 0x80, 96 | 0x80 * (number == len(parts) - 1), first + number & 0xFFFF, index * 3600, 1)
                   for number in range(len(parts))]
        return [struct.pack(">cBH", b"$", 2, len(header + part)) + header + part for header, part in zip(headers, parts)]

    @staticmethod
    def _split(unit, size=100):
        if len(unit) <= size:
            return [unit]
        parts = [unit[at:at + size] for at in range(1, len(unit), size)]
        marks = [0x80 * (at == 0) | 0x40 * (at == len(parts) - 1) | unit[0] & 0x1F for at in range(len(parts))]
        return [bytes([unit[0] & 0x60 | 28, mark]) + part for mark, part in zip(marks, parts)]
