"""A recorder that records 32 cameras of four other units: what it needs, and whether all pictures arrive, over
connections, as datagrams, and as datagrams of which one in a hundred gets lost.

python3 bench/units.py build/release
"""

import contextlib
import os
import pathlib
import re
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[1] / "tests/system"))
os.environ["RECORDER"] = str(pathlib.Path(sys.argv[1]).resolve() / "recorder")
from live import cpu_seconds  # noqa: E402
from unit import Unit, becomes_true  # noqa: E402

SECONDS = 20
COUNTED = 61  # seconds until the recorder has counted what was lost, as it is when cameras change their way
UNITS, CAMERAS = 4, 8  # of each
ALL = (1 << UNITS * CAMERAS) - 1


def sources(recorder):
    for number in range(UNITS):
        options = [word for camera in range(1, CAMERAS + 1) for word in ("--camera", f"{camera}=test")]
        yield Unit(*options, address=f"127.0.0.{number + 2}", beside=recorder)


def choose_cameras(recorder, units):
    cameras = [(unit.address, number) for unit in units for number in range(1, CAMERAS + 1)]
    for index, (address, number) in enumerate(cameras):
        recorder.get(f"/settings.frm?ip_cam_url[{index}]={address}&ip_cam_number[{index}]={number}&cam_mode[{index}]=4")


def stored_and_lost(recorder):
    return [int(number) for number in re.search(r"Domain 1: .* (\d+) pictures stored, (\d+) lost",
                                                recorder.console("record_stats")).groups()]


def measure(recorder, what):
    is_recorded = lambda: int(recorder.get("/variable.cgi?variable=record_active")[2].split(b",")[0]) == ALL
    assert becomes_true(is_recorded), recorder.console("cameras")
    time.sleep(COUNTED)
    before, lost_before = stored_and_lost(recorder)
    begin, cpu = time.monotonic(), cpu_seconds(recorder.process)
    time.sleep(SECONDS)
    seconds = time.monotonic() - begin
    cores = (cpu_seconds(recorder.process) - cpu) / seconds
    stored, _ = stored_and_lost(recorder)
    time.sleep(COUNTED)
    _, lost = stored_and_lost(recorder)
    rate = (stored - before) / seconds / (UNITS * CAMERAS)
    print(f"{what}: {rate:.1f} pictures a second of each camera, {lost - lost_before} lost; {cores:.2f} cores")


def main():
    with contextlib.ExitStack() as stack:
        recorder = stack.enter_context(Unit("--camera", "1=none", meets_others=True))
        units = [stack.enter_context(unit) for unit in sources(recorder)]
        choose_cameras(recorder, units)
        measure(recorder, "over connections")
        recorder.get(f"/settings.frm?enable_udp_streams={ALL},0")
        measure(recorder, "as datagrams")
        recorder.console("ipdebug 7")
        measure(recorder, "as datagrams, one in a hundred lost")


if __name__ == "__main__":
    main()
