"""Live pictures for many viewers: what is lost, how long it takes and what it costs, compared with nginx sending
files of a picture's size on this machine.

python3 bench/live.py build/release
"""

import os
import pathlib
import re
import subprocess
import sys
import tempfile
import time

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[1] / "tests/system"))
BUILD = pathlib.Path(sys.argv[1]).resolve()
os.environ["RECORDER"] = str(BUILD / "recorder")
from reference import nginx  # noqa: E402
from unit import Unit  # noqa: E402

SECONDS = 8


def cpu_seconds(process):
    """Of the process and its children."""
    total = 0
    for stat in pathlib.Path("/proc").glob("[0-9]*/stat"):
        try:
            fields = stat.read_text().rsplit(")", 1)[1].split()
        except OSError:
            continue
        if process.pid in (int(stat.parent.name), int(fields[1])):
            total += int(fields[11]) + int(fields[12])
    return total / os.sysconf("SC_CLK_TCK")


def watch(unit, *wishes):
    """The viewers' line, the cores that the unit needed and its CPU seconds for each megabyte."""
    begin, cpu = time.monotonic(), cpu_seconds(unit.process)
    line = subprocess.run([BUILD / "bench_viewers", str(unit.port(80)), str(SECONDS), *wishes],
                          capture_output=True, text=True, check=True).stdout.strip()
    cpu = cpu_seconds(unit.process) - cpu
    seconds = time.monotonic() - begin
    rate = float(re.search(r"([\d.]+) MB/s", line)[1])
    return line, cpu / seconds, cpu / seconds / rate


def nginx_cost(size):
    """CPU seconds for each megabyte of files of this size."""
    with tempfile.TemporaryDirectory() as files:
        os.chmod(files, 0o755)
        pathlib.Path(files, "picture").write_bytes(os.urandom(size))
        with nginx(files, workers=2) as (port, process):
            cpu = cpu_seconds(process)
            output = subprocess.run(["wrk", "-t2", "-c200", f"-d{SECONDS}s", f"http://127.0.0.1:{port}/picture"],
                                    capture_output=True, text=True, check=True).stdout
            cpu = cpu_seconds(process) - cpu
    return cpu / (int(re.search(r"(\d+) requests in", output)[1]) * size / 1e6)


def main():
    cameras = [option for number in range(1, 33) for option in ("--camera", f"{number}=test")]
    with Unit(*cameras) as unit:
        unit.console("svars global_rec_rate 0,0,0")  # recording costs more than all viewers
        each = [word for number in range(1, 33) for word in (f"/display_pic.cgi?cam={number}&res=hi", "1")]
        line, cores, _ = watch(unit, *each)
        print(f"32 cameras, a viewer each: {line}; {cores:.2f} cores")
        line, cores, cost = watch(unit, "/display_pic.cgi?cam=1&res=hi", "200")
        print(f"200 viewers on one camera: {line}; {cores:.2f} cores")
        size = len(unit.get("/display_pic.cgi?cam=1&fields=1&res=hi")[2])
    reference = nginx_cost(size)
    print(f"CPU for a megabyte: {cost * 1000:.2f} ms, nginx {reference * 1000:.2f} ms: ratio {cost / reference:.2f}")


if __name__ == "__main__":
    main()
