"""How fast the web server answers, compared with nginx on this machine: rates and ratios of one run.

python3 bench/web.py build/release/bench_webserver
"""

import os
import pathlib
import re
import socket
import subprocess
import sys
import tempfile
import time

from reference import free_port, nginx

FILES = {"1k.bin": 1024, "1m.bin": 1 << 20}


def rate(port, name, seconds=1):
    """Requests a second, each on its own connection, 64 at a time."""
    output = subprocess.run(
        ["wrk", "-t4", "-c64", f"-d{seconds}s", "-H", "Connection: close", f"http://127.0.0.1:{port}/{name}"],
        capture_output=True, text=True, check=True).stdout
    errors = re.search(r"(Socket errors|Non-2xx).*", output)
    if errors:
        print(f"  port {port}: {errors[0]}")
    return float(re.search(r"Requests/sec:\s+([\d.]+)", output)[1])


def compare(own, reference):
    for name in FILES:
        rate(own, name)
        # In turns, so that what else the machine does meets both.
        pairs = [(rate(own, name), rate(reference, name)) for _ in range(9)]
        ours, theirs = sorted(pairs, key=lambda pair: pair[0] / pair[1])[len(pairs) // 2]
        print(f"{name}: {ours:.0f} requests/s, nginx {theirs:.0f}: ratio {ours / theirs:.2f}")
    ratios = []
    for _ in range(9):
        alone = rate(own, "1k.bin")
        idle = [socket.create_connection(("127.0.0.1", own)) for _ in range(1000)]
        ratios.append(rate(own, "1k.bin") / alone)
        for connection in idle:
            connection.close()
    print(f"1k.bin beside 1000 idle connections: ratio {sorted(ratios)[len(ratios) // 2]:.2f}")


def main():
    with tempfile.TemporaryDirectory() as files:
        os.chmod(files, 0o755)
        for name, size in FILES.items():
            pathlib.Path(files, name).write_bytes(os.urandom(size))
        offset = free_port() - 80
        unit = subprocess.Popen([sys.argv[1], str(offset), files], stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        try:
            unit.stdout.readline()
            time.sleep(3.5)  # files younger than their date's steps are read anew each time
            with nginx(files) as (port, _):
                compare(offset + 80, port)
        finally:
            unit.kill()


main()
