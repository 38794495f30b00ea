"""Replay while 32 cameras record: how soon a picture comes, what converting one costs, and whether 16 clients get all.

python3 bench/replay.py build/release
"""

import concurrent.futures
import os
import pathlib
import random
import re
import statistics
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[1] / "tests/system"))
os.environ["RECORDER"] = str(pathlib.Path(sys.argv[1]).resolve() / "recorder")
from live import cpu_seconds  # noqa: E402
from unit import Unit, becomes_true  # noqa: E402

RECORDED = 30  # seconds
PLAYED = 10


def span(unit):
    times = re.findall(r'PAR", (\d+), (\d+)', unit.get("/vparts.cgi")[2].decode())
    return (int(times[0][0]), int(times[-1][1])) if times else (0, 0)


def play(unit, camera, moment):
    """Pictures that came, and how long the last one was behind its time."""
    begin = time.monotonic()
    body = unit.get(f"/replay_pic.cgi?control=PLAY&seq={1 << camera - 1:x}&time={moment}&duration={PLAYED}")[2]
    return body.count(b"MSec: "), time.monotonic() - begin - PLAYED


def main():
    cameras = [option for number in range(1, 33) for option in ("--camera", f"{number}=test")]
    with Unit(*cameras) as unit:
        assert becomes_true(lambda: span(unit)[1] - span(unit)[0] >= RECORDED)
        first, last = span(unit)
        waits = []
        for _ in range(100):
            moment, camera = random.randrange(first + 1, last - 1), random.randrange(32)
            begin = time.monotonic()
            unit.get(f"/replay_pic.cgi?seq={1 << camera:x}&fields=1&time={moment}")
            waits.append((time.monotonic() - begin) * 1000)
        print(f"a picture of any moment: {statistics.median(waits):.0f} ms, slowest of 100 {max(waits):.0f} ms")

        idle, begin = cpu_seconds(unit.process), time.monotonic()
        time.sleep(5)
        idle = (cpu_seconds(unit.process) - idle) / (time.monotonic() - begin)
        cpu, begin = cpu_seconds(unit.process), time.monotonic()
        unit.get(f"/replay_pic.cgi?control=PLAY&rate=1&seq=1&time={first + 1}&fields=500")
        cpu = cpu_seconds(unit.process) - cpu - idle * (time.monotonic() - begin)
        print(f"converting a picture: {cpu * 2:.2f} ms of a core")

        with concurrent.futures.ThreadPoolExecutor(16) as clients:
            plays = list(clients.map(lambda camera: play(unit, camera, first + 2), range(1, 17)))
        print(f"16 clients: {sum(count for count, _ in plays)} of {16 * 25 * PLAYED} pictures; "
              f"{unit.console('record_stats').splitlines()[-3].strip()}")


if __name__ == "__main__":
    main()
