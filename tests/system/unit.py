"""A unit for tests: its own process, data folder and ports."""

import contextlib
import ctypes
import http.client
import os
import pathlib
import random
import shutil
import signal
import socket
import subprocess
import tempfile
import threading
import time

RECORDER = os.environ.get(
    "RECORDER", str(pathlib.Path(__file__).resolve().parents[2] / "build/release/recorder"))
PORTS = (21, 22, 23, 80, 443, 445, 554, 800, 5201, 5202)  # 800: of a tunnel
CARD_VOLUME = 1 << 20  # where the card's volume begins
NO_CAMERAS = [word for camera in range(1, 5) for word in ("--camera", f"{camera}=none")]  # a much lighter unit
SMALL_CAMERAS = [word for camera in range(1, 5) for word in ("--camera", f"{camera}=test:160x120")]  # hardly heavier
PATIENCE = 150  # seconds for whatever will happen: other work may keep the machine busy


def receive_all(connection):
    """What comes until the other side closes the connection."""
    answer = b""
    while piece := connection.recv(65536):
        answer += piece
    return answer


def receive_until(connection, text):
    """Gives up when the text doesn't come, whatever else goes on coming."""
    answer, end = b"", time.monotonic() + PATIENCE
    while text not in answer:
        assert time.monotonic() < end, f"no {text!r} within {PATIENCE} s, but {answer[-1000:]!r}"
        piece = connection.recv(65536)
        assert piece, answer
        answer += piece
    return answer


def put(unit, files):
    """Writes files onto the card of a unit that is not running."""
    for name, contents in files.items():
        source = pathlib.Path(unit.data, "put")
        source.write_bytes(contents)
        subprocess.run(["mcopy", "-o", "-i", f"{unit.data}/card.img@@{CARD_VOLUME}", source, f"::/{name}"],
                       check=True)


def make_usb_drive(path):
    """An image of 64 MB with one volume. A unit has it plugged in while it lies in its folder "plugged"."""
    with open(path, "wb") as file:
        file.truncate(64 << 20)
    subprocess.run(["sfdisk", "-q", path], input=b"2048,,c\n", check=True)
    subprocess.run(["mkfs.fat", "--offset", "2048", path], check=True, stdout=subprocess.DEVNULL)


def becomes_true(condition):
    end = time.monotonic() + PATIENCE
    while not (result := condition()) and time.monotonic() < end:
        time.sleep(0.05)
    return result


@contextlib.contextmanager
def again_and_again(action):
    """Meanwhile, on a thread of its own."""
    ends = threading.Event()

    def repeat():
        while not ends.wait(0.1):
            action()

    thread = threading.Thread(target=repeat, daemon=True)
    thread.start()
    try:
        yield
    finally:
        ends.set()
        thread.join()


def eventually(attempt):
    """Tries until the checks hold that a busy machine may fail for a while."""
    end = time.monotonic() + PATIENCE
    while True:
        try:
            return attempt()
        except AssertionError:
            if time.monotonic() > end:
                raise


# Offsets of the units on one machine. No two ports of a unit and of what tests put beside it are a multiple of 128
# apart, so those of different offsets never meet; and none lies where the host takes ports for outgoing connections.
OFFSETS = range(11008, 23700, 128)
OFFSETS_WITH_OTHERS = range(11008, 15500, 128)  # the port at which units talk to each other is a high one


def take_offset(offsets):
    """One at which all of a unit's ports are free, and the claim that keeps other tests away from it until it is
    closed, also while the unit is down."""
    while True:
        offset = random.choice(offsets)
        claim = socket.socket(socket.AF_UNIX)
        try:
            claim.bind(f"\0test-unit-{offset}")
            for port in PORTS:
                with socket.socket() as probe:
                    probe.bind(("", offset + port))  # at every address: tests put others beside a unit
            return offset, claim
        except OSError:
            claim.close()


def enter_own_network():
    """Gives this process a network of its own, in which it may do everything and which ends with it."""
    new_user, new_network = 0x10000000, 0x40000000
    user = os.getuid()
    libc = ctypes.CDLL(None, use_errno=True)
    if libc.unshare(new_network) != 0:
        assert libc.unshare(new_user | new_network) == 0, os.strerror(ctypes.get_errno())
        pathlib.Path("/proc/self/uid_map").write_text(f"0 {user} 1")
    subprocess.run(["ip", "link", "set", "lo", "up"], check=True)


class Unit:
    """With an address of its own a unit meets others; it then shares the offset of the one that it is beside."""

    def __init__(self, *options, product="hxr2", address="127.0.0.1", beside=None, meets_others=False):
        self.product = product
        self.address = address
        self.options = options
        self.disks = ["--disk", "0={data}/disk0.img:256M", "--card", "{data}/card.img:128M"]  # small ones
        self.data = tempfile.mkdtemp(prefix="unit-")
        if "--own-network" in options:
            self.offset, self.claim = 0, socket.socket()
        elif beside:
            self.offset, self.claim = beside.offset, beside.claim.dup()
        else:
            self.offset, self.claim = take_offset(OFFSETS_WITH_OTHERS if meets_others else OFFSETS)
        self.lines = []
        self.process = None
        self.collector = None

    def __enter__(self):
        try:
            return self.start()
        except BaseException:
            self.kill()
            shutil.rmtree(self.data)
            raise

    def __exit__(self, *_):
        try:
            self.stop()
        finally:
            self.claim.close()
            shutil.rmtree(self.data)

    def start(self, wait_up=True):
        self.lines = []
        self.process = subprocess.Popen(
            [RECORDER, self.product, "--data", self.data, "--port-offset", str(self.offset),
             "--bind", self.address,
             *(option.format(data=self.data) for option in self.disks), *self.options],
            stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True, errors="replace",
            env=os.environ | {"TZ": "UTC"})  # no summer ends while days pass
        self.collector = threading.Thread(target=self._collect, args=(self.process, self.lines), daemon=True)
        self.collector.start()
        if wait_up:
            self.wait_line(" is up")
        return self

    @staticmethod
    def _collect(process, lines):
        with process.stdout:
            for line in process.stdout:
                lines.append(line.rstrip("\n"))

    def output(self):
        return "\n".join(self.lines)

    def wait_line(self, text, count=1):
        """Waits until the unit has printed the text so many times."""
        end = time.monotonic() + PATIENCE
        while sum(text in line for line in list(self.lines)) < count:
            if self.process.poll() is not None:
                self.collector.join(PATIENCE)
                if sum(text in line for line in self.lines) >= count:
                    return
                raise AssertionError(f"the unit ended ({self.process.returncode}):\n{self.output()}")
            if time.monotonic() > end:
                raise AssertionError(f"no {text!r} within {PATIENCE} s:\n{self.output()}")
            time.sleep(0.01)

    def stop(self):
        """A controlled stop. Fails when the unit had restarted unasked or a sanitizer spoke."""
        if self.process and self.process.poll() is None:
            self.process.send_signal(signal.SIGTERM)
            try:
                self.process.wait(PATIENCE)
            except subprocess.TimeoutExpired:
                self.process.kill()
                raise AssertionError(f"the unit did not stop:\n{self.output()}") from None
            self.collector.join(PATIENCE)
        for line in self.lines:
            assert "Sanitizer" not in line, self.output()
            assert "restarts:" not in line or "user RESET" in line, self.output()

    def kill(self):
        self.process.kill()
        self.process.wait()
        self.collector.join(PATIENCE)  # ends with the last process that prints

    def port(self, nominal):
        return self.offset + nominal

    def connect(self, nominal):
        return socket.create_connection((self.address, self.port(nominal)), PATIENCE)

    def control(self, command):
        """Says one line to the world outside the box."""
        with socket.socket(socket.AF_UNIX) as world:
            world.settimeout(PATIENCE)
            world.connect(f"{self.data}/board.sock")
            world.sendall(command.encode() + b"\n")
            world.shutdown(socket.SHUT_WR)
            try:
                return receive_all(world).decode().rstrip("\n")
            except ConnectionResetError:  # the power was cut
                return ""

    def get(self, path):
        """(status, headers, body) of a GET."""
        connection = http.client.HTTPConnection(self.address, self.port(80), timeout=PATIENCE)
        try:
            connection.request("GET", path)
            answer = connection.getresponse()
            return answer.status, answer.headers, answer.read()
        finally:
            connection.close()

    def console(self, *commands):
        """What the console answers to the commands, telnet bytes removed."""
        with self.connect(23) as session:
            session.sendall("".join(command + "\r\n" for command in commands).encode() + b"quit\r\n")
            answer = receive_all(session)
        text, i = bytearray(), 0
        while i < len(answer):
            if answer[i] == 255 and i + 1 < len(answer):
                i += 3 if answer[i + 1] >= 251 else 2
                continue
            text.append(answer[i])
            i += 1
        return text.decode(errors="replace")
