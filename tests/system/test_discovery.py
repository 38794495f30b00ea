"""Units are found by name and by browsing, also by others of the same name and without any address server."""

import re
import socket
import struct
import subprocess
import unittest

from unit import NO_CAMERAS, Unit, becomes_true, enter_own_network

GROUP = ("224.0.0.251", 5353)
POINTER, SERVICE = 12, 33
WEB_SERVERS = [b"_http", b"_tcp", b"local"]
NAME = b"Cam7: Zarno Web Server"


def ip(*words):
    subprocess.run(["ip", *words], check=True)


def ask(labels, kind):
    """What the units in the network answer within a second."""
    query = struct.pack(">6H", 0, 0, 1, 0, 0, 0) + b"".join(bytes([len(label)]) + label for label in labels)
    heard = b""
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
        client.setsockopt(socket.IPPROTO_IP, socket.IP_MULTICAST_IF, socket.inet_aton("169.254.0.1"))
        client.settimeout(1)
        client.sendto(query + b"\0" + struct.pack(">2H", kind, 1), GROUP)
        try:
            while True:
                heard += client.recv(9000)
        except TimeoutError:
            return heard


def found():
    """The web servers' names."""
    answer = ask(WEB_SERVERS, POINTER)
    return {answer[place.end():place.end() + answer[place.start()]]
            for place in re.finditer(rb"[\x16-\x19](?=Cam7)", answer)}


def port_of(name):
    answer = ask([name, *WEB_SERVERS], SERVICE)
    place = re.search(rb"\0\x21[\0\x80]\x01.{6}\0\0\0\0(..)", answer, re.DOTALL)
    return place and struct.unpack(">H", place[1])[0]


class Discovery(unittest.TestCase):
    def test_two_units_of_one_name(self):
        enter_own_network()
        ip("link", "add", "lan", "type", "bridge")
        ip("addr", "add", "169.254.0.1/16", "dev", "lan")
        ip("link", "set", "lan", "up")
        with Unit(*NO_CAMERAS, address="169.254.0.1") as beside:
            with Unit(*NO_CAMERAS, "--own-network", "port1") as alone:
                units = (beside, alone)
                for unit in units:
                    if unit is alone:
                        self.join(unit)
                    unit.console("svars site_id Cam7")
                    unit.stop()
                    unit.start()
                self.join(alone)
                self.assertTrue(becomes_true(lambda: found() == {NAME, NAME + b" #2"}), found())
                ports = lambda: {port_of(NAME), port_of(NAME + b" #2")}
                self.assertTrue(becomes_true(lambda: ports() == {80, beside.port(80)}), ports())
                names = lambda: {unit.console("svars mdns_name").split("mdns_name = ")[1].split("\r")[0] for unit in units}
                self.assertTrue(becomes_true(lambda: names() == {"Cam7.local", "Cam7-2.local"}), names())

                # The firewall holds for this, too.
                alone.console("svars firewall_udp_min[0] 161", "svars firewall_udp_max[0] 161")
                self.assertTrue(becomes_true(lambda: len(found()) == 1), found())
                subprocess.run(["nsenter", "-t", str(alone.process.pid), "-n",
                                "ip", "addr", "add", "10.6.0.9/24", "dev", "eth0"], check=True)
                alone.console("svars firewall_udp_min[0] 0", "svars firewall_udp_max[0] 0")
                self.assertTrue(becomes_true(lambda: len(found()) == 2), found())
                self.assertTrue(becomes_true(lambda: socket.inet_aton("10.6.0.9") in ask(WEB_SERVERS, POINTER)))
                answer = ask(WEB_SERVERS, POINTER)
                self.assertNotIn(socket.inet_aton(alone.address), answer)  # no longer the best one

    def join(self, unit):
        """Plugs the unit's cable in, and waits for the address that it gives itself."""
        ip("link", "set", "port1", "master", "lan")
        unit.wait_line("The unit is at")
        unit.address = re.search(r"http://([\d.]+)/", unit.output())[1]


if __name__ == "__main__":
    unittest.main()
