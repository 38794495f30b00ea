"""How fast events are taken and found among 100,000, beside an answer that costs the web server nothing.

python3 bench/events.py
"""

import http.client
import pathlib
import sys
import threading
import time

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[1] / "tests/system"))
from unit import Unit  # noqa: E402

EVENTS = 100_000
REPORTERS = 4
PAGES = {
    "one camera's motion": "vmdmask=4&listlength=100",
    "a text that stands nowhere": "text=nowhere&listlength=100",
    "a minute of all cameras": "time={now}&range=60&listlength=100",
}


def milliseconds(unit, path):
    """The median of some requests, each on its own connection."""
    times = []
    for _ in range(51):
        start = time.perf_counter()
        status, _, _ = unit.get(path)
        times.append((time.perf_counter() - start) * 1000)
        assert status == 200, path
    return sorted(times)[len(times) // 2]


def report(unit, times):
    connection = http.client.HTTPConnection("127.0.0.1", unit.port(80))
    for number in range(EVENTS // REPORTERS):
        start = time.perf_counter()
        connection.request("GET", f"/eventadd.cgi?event_name=Door+{number}&camera={number % 16 + 1}&type={1 << number % 2}")
        connection.getresponse().read()
        connection.close()
        times.append((time.perf_counter() - start) * 1000)


def main():
    with Unit() as unit:
        idle = milliseconds(unit, "/sys_var.cgi?variable=ms")
        times = []
        reporters = [threading.Thread(target=report, args=(unit, times)) for _ in range(REPORTERS)]
        start = time.perf_counter()
        for reporter in reporters:
            reporter.start()
        for reporter in reporters:
            reporter.join()
        rate = EVENTS / (time.perf_counter() - start)
        times.sort()
        print(f"{rate:.0f} events a second taken, while they are saved; 99 of 100 within {times[len(times) * 99 // 100]:.1f} ms")
        print(f"an answer without work: {idle:.2f} ms")
        for name, query in PAGES.items():
            spent = milliseconds(unit, f"/events.cgi?format=csv&{query.format(now=int(time.time()) - 60)}")
            print(f"a page of {EVENTS}, {name}: {spent:.2f} ms more: {spent - idle:.2f}")


main()
