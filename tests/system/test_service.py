"""A unit as a service of its machine: at the usual ports, beside others, in whatever network there is."""

import select
import socket
import subprocess
import unittest

from unit import NO_CAMERAS, Unit, becomes_true, enter_own_network

ADDRESS = "10.77.0.1"
GROUP = "239.255.1.1"


def setUpModule():
    enter_own_network()
    for command in ("link add eth0 type veth peer name other", "link set other up", "link set eth0 up",
                    f"address add {ADDRESS}/24 dev eth0"):
        subprocess.run(["ip", *command.split()], check=True)


class Service(unittest.TestCase):
    def start(self, *options):
        unit = Unit(*options, address="0.0.0.0")
        unit.offset = 0
        return self.enterContext(unit)

    def is_open(self, port):
        with socket.socket() as client:
            return client.connect_ex((ADDRESS, port)) == 0

    def test_ssh_stays_with_its_machine(self):
        with socket.create_server(("0.0.0.0", 22)), socket.create_server(("0.0.0.0", 21)):
            unit = self.start(*NO_CAMERAS)
            unit.wait_line("FTP must wait: another program uses port 21.")
            unit.wait_line("The console over SSH stays off: another program uses port 22.")
        self.assertTrue(becomes_true(lambda: self.is_open(21)))
        self.assertFalse(self.is_open(22))  # whoever restarts the machine's own server finds its port free
        unit.console("reset")
        unit.wait_line(" is up", 2)
        self.assertFalse(self.is_open(22))

    def test_multicast_needs_no_way_out(self):
        unit = self.start(*NO_CAMERAS[2:], "--camera", "1=test:160x120")
        unit.console("svars trans_codec[3] 4", "svars mcast_enable_mask 1")
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as player:
            own = socket.inet_aton(ADDRESS)
            player.bind((GROUP, 2000))
            player.setsockopt(socket.IPPROTO_IP, socket.IP_ADD_MEMBERSHIP, socket.inet_aton(GROUP) + own)
            player.setsockopt(socket.IPPROTO_IP, socket.IP_MULTICAST_IF, own)

            def is_sent():
                player.sendto(bytes.fromhex("80C90001DEADBEEF"), (GROUP, 2001))  # the report of a receiver
                return select.select([player], [], [], 0.5)[0]

            self.assertTrue(becomes_true(is_sent))


if __name__ == "__main__":
    unittest.main()
