"""Two units in networks of their own, whose modems can call each other."""

import ctypes
import os
import pathlib
import re
import select
import subprocess
import threading
import unittest

from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, put

CLONE_NEWUSER, CLONE_NEWNET = 0x10000000, 0x40000000


def setUpModule():
    """A network for this process alone, in which it may do everything"""
    user = os.getuid()
    unshare = ctypes.CDLL(None).unshare
    if not os.access("/dev/net/tun", os.R_OK | os.W_OK):
        raise unittest.SkipTest("this machine allows no interface for a line")
    if unshare(CLONE_NEWNET) != 0:
        if unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0:
            raise unittest.SkipTest("this machine allows no networks of their own")
        pathlib.Path("/proc/self/uid_map").write_text(f"0 {user} 1")


class Exchange(threading.Thread):
    """A modem at COM2 of each unit. Whatever number one dials, the other is called."""

    def __init__(self, units):
        super().__init__(daemon=True)
        self.units = units
        self.lines = [os.open(f"{unit.data}/serial/com2", os.O_RDWR | os.O_NOCTTY) for unit in units]
        self.dialled = []
        self.connected = False
        self.typed = [b"", b""]
        self.modems_set_up = set()
        self.signal(0)
        self.start()

    def signal(self, carrier):
        for unit in self.units:
            unit.control(f"serial 2 cts 1 dsr 1 dcd {carrier}")
        self.connected = bool(carrier)

    def wait_until_ready(self):
        assert becomes_true(lambda: not self.connected and self.modems_set_up == {0, 1})

    def run(self):
        while True:
            ready, _, _ = select.select(self.lines, [], [], 0.05)
            for line in ready:
                self.take(self.lines.index(line), os.read(line, 4096))
            if self.connected and not all(" DTR" in unit.control("serial 2") for unit in self.units):
                self.modems_set_up.clear()
                self.signal(0)

    def take(self, side, data):
        if self.connected:
            os.write(self.lines[1 - side], data)
            return
        *commands, self.typed[side] = (self.typed[side] + data).split(b"\r")
        for command in commands:
            if command.strip().startswith(b"ATD"):
                self.signal(1)
                self.dialled.append(command.strip()[3:].decode())
            elif command.strip():
                os.write(self.lines[side], command + b"\r\r\nOK\r\n")
                if command == b"AT&C1&D2S0=2":
                    self.modems_set_up.add(side)


def console(unit, *commands):
    """From within the unit's network"""
    typed = "".join(command + "\r\n" for command in (*commands, "quit"))
    return subprocess.run(["nsenter", "-t", str(unit.process.pid), "-n", "nc", "127.0.0.1", "23"], timeout=4 * PATIENCE,
                          input=typed.encode(), stdout=subprocess.PIPE, check=True).stdout.decode(errors="replace")


MODEMS = b"""# what the built-in one lacks
[HAYES]
name=Our modems
init=AT&C1&D2S0=2
"""


def start_with(unit, profiles):
    console(unit, "svars ppp_ip_str 10.0.0.0", "svars port_type[1] 2")
    unit.stop()
    put(unit, {"etc/profiles": profiles, "etc/modems.ini": MODEMS})
    unit.start()


class Dialling(unittest.TestCase):
    def test_joins_two_units(self):
        with Unit(*NO_CAMERAS, "--own-network", "caller", "--movable-time") as caller, Unit(*NO_CAMERAS, "--own-network", "called") as called:
            console(caller, "svars ether_ip_str 10.5.0.2", "svars subnet0_str 255.255.255.0", "svars gateway0_str 10.5.0.1")
            start_with(caller, b"van7 secret PPP_Link2 5551234 0.0.0.0 0.0.0.0\n"
                               b"van8 guessed PPP_Link2 5559999 0.0.0.0 0.0.0.0\n")
            start_with(called, b"van7 secret PPP_Link2 0 192.168.77.0 255.255.255.0\n"
                               b"van8 unknown PPP_Link2 0 0.0.0.0 0.0.0.0\n")
            exchange = Exchange([caller, called])
            exchange.wait_until_ready()
            self.assertIn("Connected to van7", console(caller, "dial van7"))
            self.assertEqual(exchange.dialled[-1], "5551234")
            self.assertTrue(becomes_true(lambda: "received 1 OK" in console(caller, "ping 10.0.0.2 1")))
            self.assertTrue(becomes_true(lambda: "received 1 OK" in console(called, "ping 10.0.0.13 1")))
            self.assertIn("ppp1: van7", console(called, "active ppp1"))
            routes = console(called, "iproute show")
            self.assertRegex(routes, r"192\.168\.77\.0 +10\.0\.0\.13 ")
            self.assertRegex(routes, r"0\.0\.0\.0 +10\.0\.0\.13 ")

            # The way out is the line as long as there is one.
            by_line, by_gateway = r"0\.0\.0\.0 +10\.0\.0\.2 ", r"0\.0\.0\.0 +10\.5\.0\.1 "
            self.assertRegex(console(caller, "iproute show"), by_line)
            console(caller, "hangup van7", "ping 127.0.0.1 2", "hangup van7")  # once more than there is to hang up
            self.assertTrue(becomes_true(lambda: re.search(by_gateway, console(caller, "iproute show"))))
            exchange.wait_until_ready()
            self.assertIn("Connected to van7", console(caller, "dial van7"))
            self.assertRegex(console(caller, "iproute show"), by_line)
            console(caller, "hangup van7")
            self.assertTrue(becomes_true(lambda: "10.0.0.13" not in console(called, "iproute show")))

            for command, number in (("type /tool/telnet/10.0.0.2/van7/9", "5551234"), ("dial van8", "5559999")):
                exchange.wait_until_ready()
                exchange.dialled.clear()
                answers = []
                dialling = threading.Thread(target=lambda: answers.append(console(caller, command)))
                dialling.start()
                self.assertTrue(becomes_true(lambda: exchange.dialled == [number]))
                self.assertTrue(becomes_true(lambda: not exchange.connected))  # nobody listens; a wrong password
                while dialling.is_alive():
                    caller.control("time +15")  # the pause before it tries again
                    dialling.join(0.5)
                self.assertNotIn("Connected", answers[0])
            self.assertNotIn("10.0.0.13", console(called, "iproute show"))

            # Who is done with a line leaves it to the others.
            exchange.wait_until_ready()
            exchange.dialled.clear()
            threading.Thread(target=console, args=(caller, "type /tool/telnet/10.0.0.2/van7/23"), daemon=True).start()
            self.assertTrue(becomes_true(lambda: exchange.dialled))
            console(caller, "type /tool/telnet/10.0.0.2/van7/9")  # nobody listens
            self.assertTrue(becomes_true(lambda: "received 1 OK" in console(caller, "ping 10.0.0.2 1")))
            console(caller, "hangup van7")
            self.assertTrue(becomes_true(lambda: not exchange.connected))

            # A modem that was off is set up again.
            exchange.wait_until_ready()
            exchange.modems_set_up.clear()
            caller.control("serial 2 dsr 0")
            self.assertTrue(becomes_true(lambda: " DTR" not in caller.control("serial 2")))
            caller.control("serial 2 dsr 1")
            self.assertTrue(becomes_true(lambda: exchange.modems_set_up))


if __name__ == "__main__":
    unittest.main()
