"""What the monitor costs, in parts of a core, and how late its pictures are: sixteen cameras of this unit, then the same
ones from another unit, each of 704x576 at 25 pictures a second with one viewer; recording is off.

python3 bench/monitors.py
"""

import os
import pathlib
import struct
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[1] / "tests/system"))
from test_monitors import Viewer, exactly  # noqa: E402
from unit import NO_CAMERAS, Unit  # noqa: E402

SECONDS = 20
CAMERAS = 16
SIXTEEN = [word for camera in range(1, CAMERAS + 1) for word in ("--camera", f"{camera}=test:704x576")]
DIGITS = (612, 32, 22, 22)  # the seconds below the first camera's name


class Watcher(Viewer):
    """Takes pictures as usual viewers do: in Tight, with JPEG."""

    def __init__(self, unit):
        super().__init__(unit)
        self.update()
        self.connection.sendall(struct.pack(">BxHiii", 2, 3, 7, -26, -254))
        self.bytes = 0

    def length(self):
        value = 0
        for shift in (0, 7, 14):
            byte = exactly(self.connection, 1)[0]
            value |= (byte & 0x7F if shift < 14 else byte) << shift
            if byte < 0x80:
                break
        return value

    def take(self, size):
        self.bytes += len(exactly(self.connection, size))

    def rectangle(self):
        _, _, width, height, encoding = struct.unpack(">HHHHi", exactly(self.connection, 12))
        if encoding != 7:
            self.take(width * height * 4)
            return
        control = exactly(self.connection, 1)[0]
        if control >> 4 == 8:
            self.take(3)
            return
        if control >> 4 == 9:
            self.take(self.length())
            return
        size = width * height * 3
        if control & 0x40 and exactly(self.connection, 1)[0] == 1:
            colours = exactly(self.connection, 1)[0] + 1
            self.take(colours * 3)
            size = (width + 7) // 8 * height if colours == 2 else width * height
        self.take(size if size < 12 else self.length())

    def watch(self, end):
        while time.monotonic() < end:
            (count,) = struct.unpack(">xxH", exactly(self.connection, 4))
            for _ in range(count):
                self.rectangle()
            self.ask(True)


def spent(unit):
    """Seconds of processor time of the unit, its parent included."""
    total = 0
    for folder in pathlib.Path("/proc").glob("[0-9]*"):
        try:
            if unit.data in folder.joinpath("cmdline").read_text():
                fields = folder.joinpath("stat").read_text().rpartition(")")[2].split()
                total += int(fields[11]) + int(fields[12])
        except OSError:
            pass
    return total / os.sysconf("SC_CLK_TCK")


def cost(unit, watched):
    if watched:
        with Watcher(unit) as viewer:
            viewer.watch(time.monotonic() + 5)
            before = spent(unit)
            viewer.watch(time.monotonic() + SECONDS)
            return (spent(unit) - before) / SECONDS
    before = spent(unit)
    time.sleep(SECONDS)
    return (spent(unit) - before) / SECONDS


def delay(unit):
    """How long after a second has begun its first picture is there, at best: no wait for the next frame is in it."""
    delays = []
    with Viewer(unit) as viewer:
        viewer.ask = lambda changes: viewer.connection.sendall(struct.pack(">BBHHHH", 3, changes, *DIGITS))
        for _ in range(60):  # until the pictures have come
            viewer.update()
        last = None
        end = time.monotonic() + SECONDS
        while time.monotonic() < end:
            viewer.update()
            now = [value > 128 for value in viewer.area(*DIGITS)[::4]]  # the picture behind them is dark
            if last not in (None, now):
                delays.append(time.time() % 1 * 1000)
            last = now
    return min(delays)


def quiet(unit):
    unit.console("svars unset_rec_cam[0] 0,0", "svars set_rec_cam[0] 0,0")


def main():
    with Unit(*SIXTEEN) as unit:
        quiet(unit)
        time.sleep(15)
        idle = cost(unit, False)
        print(f"sixteen own cameras, watched: {cost(unit, True):.2f} of a core; nobody watches: {idle:.2f}")
        unit.console("svars layouts[0] 1", "svars disp_aspect_conv 0")
        print(f"from frame to viewer: {delay(unit):.0f} ms")
        with Unit(*NO_CAMERAS, address="127.0.0.2", beside=unit) as other:
            quiet(other)
            other.console("svars layouts[0] 3", *(
                f"svars connections[{camera}] {unit.address}/display_pic.cgi?res=med&cam={camera + 1}" for camera in range(CAMERAS)))
            print(f"sixteen cameras of another unit, watched: {cost(other, True):.2f} of a core")
            other.console("svars layouts[0] 1", "svars disp_aspect_conv 0")
            print(f"from frame to viewer: {delay(other):.0f} ms")


if __name__ == "__main__":
    main()
