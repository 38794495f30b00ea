"""The console over SSH, with the ordinary client."""

import ctypes
import ctypes.util
import http.client
import os
import pathlib
import socket
import subprocess
import tempfile
import time
import unittest
import unittest.mock

from test_console import count_files
from unit import (NO_CAMERAS, PATIENCE, Unit, again_and_again, becomes_true, enter_own_network, make_usb_drive, put,
                  receive_all, receive_until)

TUNNEL_PORT = 800  # nominal, beside the unit's own
ADDRESS = "10.77.0.1"  # of this machine in its network

# What the client library calls SSH_OPTIONS_...
HOST, PORT, USER = 0, 2, 4


def setUpModule():
    enter_own_network()
    subprocess.run(["ip", "address", "add", ADDRESS, "dev", "lo"], check=True)


class Ssh(unittest.TestCase):
    def setUp(self):
        self.folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.enterContext(unittest.mock.patch.dict(os.environ, MALLOC_PERTURB_="165"))  # freed memory holds nonsense
        self.unit = self.enterContext(Unit(*NO_CAMERAS, "--movable-time"))

    def command(self, *options, user="guard"):
        return ["ssh", "-p", str(self.unit.port(22)), "-o", "StrictHostKeyChecking=no", "-o",
                "UserKnownHostsFile=/dev/null", "-o", "LogLevel=ERROR", "-o", "IdentitiesOnly=yes", *options,
                f"{user}@127.0.0.1"]

    def say(self, *options, text="version\nquit\n", password=None, user="guard"):
        """(exit status, what came, what the client complained of)"""
        environment = dict(os.environ)
        if password:
            helper = self.folder / "password"
            helper.write_text(f"#!/bin/sh\necho asked >> {self.folder}/asked\necho {password}\n")
            helper.chmod(0o700)
            environment |= {"SSH_ASKPASS": str(helper), "SSH_ASKPASS_REQUIRE": "force"}
        else:
            options += ("-o", "BatchMode=yes")
        done = subprocess.run(self.command("-T", *options, user=user), input=text, text=True, capture_output=True,
                              timeout=PATIENCE, env=environment)
        return done.returncode, done.stdout, done.stderr

    def make_key(self, name="key"):
        key = self.folder / name
        subprocess.run(["ssh-keygen", "-q", "-t", "ed25519", "-N", "", "-f", key], check=True)
        return key, key.with_suffix(".pub").read_text()

    def administrate(self, account):
        page = http.client.HTTPConnection("127.0.0.1", self.unit.port(80), timeout=PATIENCE)
        page.request("POST", "/useradmin.cgi", f"realm=Telnet&{account}&format=csv",
                     {"Content-Type": "application/x-www-form-urlencoded"})
        page.getresponse().read()

    def add_account(self):
        self.administrate("username=guard&password=horse")

    def test_an_open_unit_takes_new_and_old_clients(self):
        old = ("-oKexAlgorithms=diffie-hellman-group1-sha1", "-oHostKeyAlgorithms=ssh-rsa", "-c", "3des-cbc", "-m",
               "hmac-sha1")
        for options in ((), old, ("-C",)):
            with self.subTest(options):
                status, answer, _ = self.say(*options)
                self.assertEqual(status, 0)
                self.assertIn("Application version", answer)
        self.assertNotEqual(subprocess.run([*self.command("-T", "-o", "BatchMode=yes"), "ls"], capture_output=True,
                                           timeout=PATIENCE).returncode, 0)
        # Who hasn't shown who he is gets no way into the network.
        self.assertNotEqual(self.say("-o", "ExitOnForwardFailure=yes", "-W", "127.0.0.1:80")[0], 0)

        self.assertFalse(self.forwards_for_any_password())

        self.say(text="\x1bM\\SECURITY\\ENG\\OFF\nquit\n")
        self.assertTrue(becomes_true(lambda: self.say()[0] == 255))

    def forwards_for_any_password(self):
        """The ordinary client never names one where it gets in without."""
        ssh = ctypes.CDLL(ctypes.util.find_library("ssh"))
        ssh.ssh_new.restype = ssh.ssh_channel_new.restype = ctypes.c_void_p
        session = ctypes.c_void_p(ssh.ssh_new())
        for option, value in (HOST, "127.0.0.1"), (PORT, str(self.unit.port(22))), (USER, "guard"):
            ssh.ssh_options_set(session, option, value.encode())
        self.assertEqual(ssh.ssh_connect(session), 0)
        self.assertEqual(ssh.ssh_userauth_password(session, None, b"any"), 0)
        console, way = (ctypes.c_void_p(ssh.ssh_channel_new(session)) for _ in range(2))
        self.assertEqual(ssh.ssh_channel_open_session(console), 0)
        is_open = ssh.ssh_channel_open_forward(way, b"127.0.0.1", 80, b"127.0.0.1", 0) == 0
        ssh.ssh_free(session)
        return is_open

    def test_who_says_nothing_makes_room(self):
        for port, greeting, seconds in (22, b"SSH-2.0", 61), (23, b"Welcome", 901):
            with self.unit.connect(port) as silent:
                receive_until(silent, greeting)
                self.unit.control(f"time +{seconds}")
                receive_all(silent)  # which ends

    def test_a_client_that_vanishes_leaves_the_old_file(self):
        self.unit.console("copy /mdd0/index.html /mdd0/plan")
        before = count_files(self.unit)
        with subprocess.Popen(self.command("-T"), bufsize=0, stdin=subprocess.PIPE, stdout=subprocess.PIPE) as client:
            for sent, answer in (b"app_load mdd0/plan\n", b"Waiting for "), (b"half", b"Opening file"):
                client.stdin.write(sent)
                next(line for line in client.stdout if answer in line)
            with again_and_again(lambda: client.stdin.write(b"half")):  # a pause would end the file
                self.assertNotEqual(count_files(self.unit), before)
            client.kill()
        self.assertTrue(becomes_true(lambda: count_files(self.unit) == before))
        self.assertIn("<!DOCTYPE html>", self.unit.console("type /mdd0/plan"))

    def test_accounts_and_keys(self):
        key, public = self.make_key()
        with subprocess.Popen(self.command("-T", "-o", "BatchMode=yes"), stdin=subprocess.PIPE,
                              stdout=subprocess.PIPE, stderr=subprocess.DEVNULL) as early:
            self.assertTrue(early.stdout.read(1))
            self.add_account()  # now everybody needs one
            self.assertEqual(early.wait(PATIENCE), 255)
        self.assertEqual(self.say()[0], 255)
        begun = time.monotonic()
        self.assertEqual(self.say("-o", "NumberOfPasswordPrompts=9", password="wrong")[0], 255)
        self.assertLess((self.folder / "asked").read_text().count("asked"), 8)  # the last answer may come too late
        self.assertGreater(time.monotonic() - begun, 6 * 1.9)  # guessing takes its time
        self.assertIn(b"FAILED LOGIN User: [guard]", self.unit.get("/seclog.cgi?format=text&n_records=100")[2])
        self.assertIn("Application version", self.say(password="horse")[1])

        self.unit.stop()
        put(self.unit, {"etc/authorized_keys2": public.encode()})
        self.unit.start()
        self.assertIn("Application version", self.say("-i", key)[1])
        self.assertEqual(self.say("-i", key, user="nobody")[0], 255)
        many = [subprocess.Popen(self.command("-T", "-i", str(key)), stdin=subprocess.PIPE, stdout=subprocess.PIPE)
                for _ in range(8)]
        for session in many:
            session.stdin.write(b"version\n")
            session.stdin.flush()
        for session in many:
            self.assertIn(b"Application version", session.communicate(b"quit\n", timeout=PATIENCE)[0])
        self.forward(key)
        with subprocess.Popen(self.command("-T", "-i", str(key)), stdin=subprocess.PIPE, stdout=subprocess.PIPE) as session:
            self.assertTrue(session.stdout.read(1))
            self.administrate("user=guard&password=other")
            self.assertEqual(session.wait(PATIENCE), 255)  # whose account was changed logs in again, by a key too

        self.unit.stop()
        put(self.unit, {"etc/authorized_keys2": b'from="10.9.9.9" ' + public.encode()})
        self.unit.start()
        self.assertEqual(self.say("-i", key)[0], 255)

        # Whoever plugs in a stick with an upgrade brings no key.
        self.unit.stop()
        stick = pathlib.Path(self.unit.data, "plugged", "stick.img")
        stick.parent.mkdir(exist_ok=True)
        make_usb_drive(stick)
        volume = f"{stick}@@{2048 * 512}"
        subprocess.run(["mmd", "-i", volume, "::/etc"], check=True)
        for name in "upgrade.shtml", "etc/authorized_keys2":
            subprocess.run(["mcopy", "-i", volume, "-", f"::/{name}"], input=public.encode(), check=True)
        self.unit.start()
        self.assertEqual(self.unit.get("/upgrade.shtml")[2], public.encode())
        self.assertEqual(self.say("-i", key)[0], 255)
        self.assertIn("Application version", self.say(password="other")[1])

    def test_keys_that_may_do_less(self):
        tied, tied_public = self.make_key("tied")
        single, single_public = self.make_key("single")
        free, free_public = self.make_key("free")
        barred, barred_public = self.make_key("barred")
        unclear, unclear_public = self.make_key("unclear")
        self.add_account()
        self.unit.stop()
        put(self.unit, {"etc/authorized_keys2": f'no-port-forwarding,no-pty {tied_public}command="x" {single_public}{free_public}'
                                                f'from="127.0.0.*,!127.0.0.1" {barred_public}verify-required {unclear_public}'.encode(),
                        "long.txt": b"".join(b"%07d\n" % line for line in range(300000))})
        self.unit.start()
        page = ("-W", "127.0.0.1:80")
        for key, has_console, has_terminal, forwards in ((free, True, True, True), (tied, True, False, False),
                                                         (single, False, False, True), (barred, False, False, False),
                                                         (unclear, False, False, False)):
            with self.subTest(key.name):
                self.assertEqual("Application version" in self.say("-i", key)[1], has_console)
                self.assertEqual("> version" in self.say("-i", key, "-tt")[1], has_terminal)  # which has an echo
                self.assertEqual("HTTP/1" in self.say("-i", key, *page, text="GET / HTTP/1.0\r\n\r\n")[1], forwards)

        port = self.unit.port(TUNNEL_PORT)
        with socket.create_server(("", port)) as other:  # another program of this machine
            other.settimeout(0)
            for place in (f"127.0.0.1:{TUNNEL_PORT}", f"localhost:{TUNNEL_PORT}", f"0.0.0.0:{port}", f"{ADDRESS}:{port}"):
                self.assertEqual(self.say("-i", free, "-W", place)[0], 255, place)
            self.assertRaises(BlockingIOError, other.accept)

        # Nothing is lost on the way to a client who reads slowly.
        with subprocess.Popen(self.command("-T", "-i", str(free)), stdin=subprocess.PIPE,
                              stdout=subprocess.PIPE) as slow:
            slow.stdin.write(b"type /webdrive/long.txt\nquit\n")
            slow.stdin.flush()
            time.sleep(2)
            told = slow.communicate(timeout=PATIENCE)[0].split()
            numbers = [int(word) for word in told if len(word) == 7 and word.isdigit()]
            self.assertEqual(numbers, list(range(300000)))

    def forward(self, key):
        """Pages through the unit, one after the other."""
        port = self.unit.port(TUNNEL_PORT)
        with subprocess.Popen(self.command("-N", "-i", str(key), "-L", f"{port}:127.0.0.1:80")) as tunnel:
            def page():
                try:
                    connection = http.client.HTTPConnection("127.0.0.1", port, timeout=PATIENCE)
                    connection.request("GET", "/style.css", headers={"Host": "127.0.0.1"})
                    return connection.getresponse().read()
                except OSError:
                    return None
            try:
                first = becomes_true(page)
                self.assertTrue(first)
                self.assertEqual([page(), page()], [first, first])
            finally:
                tunnel.terminate()  # else a failure would wait for it for ever


if __name__ == "__main__":
    unittest.main()
