"""How fast the web server answers, compared with nginx on this machine: rates and ratios of one run.

python3 bench/web.py build/release/bench_webserver
"""

import os
import pathlib
import re
import signal
import socket
import subprocess
import sys
import tempfile
import time

FILES = {"1k.bin": 1024, "1m.bin": 1 << 20}
NGINX = """
worker_processes auto;
error_log stderr crit;
pid {folder}/nginx.pid;
events {{ worker_connections 4096; }}
http {{
    access_log off;
    sendfile on;
    tcp_nopush on;
    client_body_temp_path {folder}; proxy_temp_path {folder}; fastcgi_temp_path {folder};
    uwsgi_temp_path {folder}; scgi_temp_path {folder};
    server {{ listen 127.0.0.1:{port} backlog=4096; root {folder}/files; }}
}}
"""


def free_port():
    with socket.socket() as probe:
        probe.bind(("127.0.0.1", 0))
        return probe.getsockname()[1]


def rate(port, name, seconds=1):
    """Requests a second, each on its own connection, 64 at a time."""
    output = subprocess.run(
        ["wrk", "-t4", "-c64", f"-d{seconds}s", "-H", "Connection: close", f"http://127.0.0.1:{port}/{name}"],
        capture_output=True, text=True, check=True).stdout
    errors = re.search(r"(Socket errors|Non-2xx).*", output)
    if errors:
        print(f"  port {port}: {errors[0]}")
    return float(re.search(r"Requests/sec:\s+([\d.]+)", output)[1])


def main():
    with tempfile.TemporaryDirectory() as folder:
        os.chmod(folder, 0o755)
        files = pathlib.Path(folder, "files")
        files.mkdir()
        for name, size in FILES.items():
            (files / name).write_bytes(os.urandom(size))
        offset = free_port() - 80
        nginx_port = free_port()
        config = pathlib.Path(folder, "nginx.conf")
        config.write_text(NGINX.format(folder=folder, port=nginx_port))
        nginx = subprocess.Popen(["nginx", "-c", config, "-g", "daemon off;"])
        unit = subprocess.Popen([sys.argv[1], str(offset), files], stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        unit.stdout.readline()
        time.sleep(3.5)  # files younger than their date's steps are read anew each time
        try:
            for name in FILES:
                rate(offset + 80, name)
                # In turns, so that what else the machine does meets both.
                pairs = [(rate(offset + 80, name), rate(nginx_port, name)) for _ in range(9)]
                own, reference = sorted(pairs, key=lambda pair: pair[0] / pair[1])[len(pairs) // 2]
                print(f"{name}: {own:.0f} requests/s, nginx {reference:.0f}: ratio {own / reference:.2f}")
            ratios = []
            for _ in range(9):
                alone = rate(offset + 80, "1k.bin")
                idle = [socket.create_connection(("127.0.0.1", offset + 80)) for _ in range(1000)]
                ratios.append(rate(offset + 80, "1k.bin") / alone)
                for connection in idle:
                    connection.close()
            print(f"1k.bin beside 1000 idle connections: ratio {sorted(ratios)[len(ratios) // 2]:.2f}")
        finally:
            nginx.send_signal(signal.SIGTERM)
            unit.kill()


main()
