"""A network camera: serves one moving picture over RTSP, as MPEG-TS in RTP on the same connection."""

import socket
import struct
import subprocess
import threading

SDP = "v=0\r\no=- 0 0 IN IP4 127.0.0.1\r\ns=camera\r\nt=0 0\r\nm=video 0 RTP/AVP 33\r\na=control:video\r\n"


class RtspCamera:
    def __init__(self, size="480x272"):
        self.size = size
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.address = f"rtsp://127.0.0.1:{self.listener.getsockname()[1]}/"
        self.client = None
        threading.Thread(target=self._serve, daemon=True).start()

    def close(self):
        """The camera goes away, in the middle of whatever it says."""
        self.listener.close()
        if self.client:
            self.client.shutdown(socket.SHUT_RDWR)
            self.client.close()

    def _serve(self):
        while True:
            try:
                self.client, _ = self.listener.accept()
            except OSError:
                return
            try:
                self._talk(self.client, self.client.makefile("rb"))
            except OSError:
                pass

    def _talk(self, client, requests):
        while line := requests.readline():
            method, headers = line.split()[0], {}
            while (line := requests.readline().strip()):
                name, value = line.split(b":", 1)
                headers[name.lower()] = value.strip().decode()
            answer = [f"RTSP/1.0 200 OK\r\nCSeq: {headers[b'cseq']}"]
            body = ""
            if method == b"DESCRIBE":
                body = SDP
                answer.append(f"Content-Base: {self.address}\r\nContent-Type: application/sdp")
                answer.append(f"Content-Length: {len(body)}")
            elif method == b"SETUP":
                answer.append("Transport: RTP/AVP/TCP;unicast;interleaved=0-1")
            if method in (b"SETUP", b"PLAY"):
                answer.append("Session: 1")
            client.sendall(("\r\n".join(answer) + "\r\n\r\n" + body).encode())
            if method == b"PLAY":
                self._play(client)
                return

    def _play(self, client):
        encoder = subprocess.Popen(
            ["ffmpeg", "-v", "error", "-re", "-f", "lavfi", "-i", f"testsrc2=s={self.size}:r=25", "-c:v", "libx264",
             "-preset", "ultrafast", "-tune", "zerolatency", "-g", "25", "-f", "mpegts", "-flush_packets", "1", "-"],
            stdout=subprocess.PIPE)
        try:
            number = 0
            while data := encoder.stdout.read(188 * 7):
                packet = struct.pack(">BBHII", 0x80, 33, number & 0xFFFF, number * 90, 1) + data
                client.sendall(struct.pack(">cBH", b"$", 0, len(packet)) + packet)
                number += 1
        finally:
            encoder.kill()
            encoder.wait()
            encoder.stdout.close()
