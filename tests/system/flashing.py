"""A camera with a microphone, which flashes and beeps at each even second of the clock."""

import array
import http.server
import itertools
import math
import subprocess
import threading
import time

EVERY, LONG = 2, 0.12  # seconds
FRAMES, RATE = 25, 16000  # a second
SOUND_HEAD = b"RIFF\xff\xff\xff\x7fWAVEfmt \x10\0\0\0\1\0\1\0" + \
    RATE.to_bytes(4, "little") + (2 * RATE).to_bytes(4, "little") + b"\2\0\x10\0data\xff\xff\xff\x7f"


def picture(colour):
    return subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i", f"color={colour}:s=352x288", "-frames:v", "1", "-f",
                           "mjpeg", "-"], stdout=subprocess.PIPE, check=True).stdout


def film():
    """H.264 in MPEG-TS, each picture with its own packets; so few a second that one too late is far off"""
    rate = 10
    data = subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i", f"color=black:s=352x288:r={rate}:d={EVERY},drawbox=t=fill:"
                           f"c=white:enable='lt(n,{LONG * rate})'", "-c:v", "libx264", "-tune", "zerolatency", "-f", "mpegts", "-"],
                          stdout=subprocess.PIPE, check=True).stdout
    begins = [at for at in range(0, len(data), 188) if data[at:at + 3] == b"G\x41\0"]
    return [data[begin:end] for begin, end in itertools.pairwise([0, *begins[1:], len(data)])]


def period(rate, on, off):
    return [on(at) if at < LONG * rate else off for at in range(EVERY * rate)]


class Flashing:
    """At "address" + "/video", "/film" and "/sound"."""

    def __init__(self):
        white, black = picture("white"), picture("black")
        part = b"--x\r\nContent-Type: image/jpeg\r\nContent-Length: %d\r\n\r\n%s\r\n"
        frames = [part % (len(each), each) for each in period(FRAMES, lambda _: white, black)]
        samples = period(RATE, lambda at: int(20000 * math.sin(at / 2.5)), 0)
        pieces = [array.array("h", samples[at:at + RATE // 50]).tobytes() for at in range(0, len(samples), RATE // 50)]
        self.streams = {"/video": ("multipart/x-mixed-replace; boundary=x", b"", frames),
                        "/film": ("video/mp2t", b"", film()),
                        "/sound": ("audio/wav", SOUND_HEAD, pieces)}

    def __enter__(self):
        streams = self.streams

        class Client(http.server.BaseHTTPRequestHandler):
            def do_GET(self):
                kind, head, pieces = streams[self.path]
                self.send_response(200)
                self.send_header("Content-Type", kind)
                self.end_headers()
                self.wfile.write(head)
                number = int(time.time() * len(pieces) / EVERY)
                try:
                    while True:
                        # A picture is there when its time begins, sound when it has been heard.
                        due = (number + bool(head)) * EVERY / len(pieces)
                        time.sleep(max(0, due - time.time()))
                        self.wfile.write(pieces[number % len(pieces)])
                        number += 1
                except OSError:
                    pass

            def log_message(self, *_):
                pass

        self.server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Client)
        self.address = f"http://127.0.0.1:{self.server.server_port}"
        threading.Thread(target=self.server.serve_forever, daemon=True).start()
        return self

    def __exit__(self, *_):
        self.server.shutdown()
        self.server.server_close()
