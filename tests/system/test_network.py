"""The unit in a network of its own, with that network's real services; and beside others in the host's."""

import socket
import subprocess
import unittest

from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, enter_own_network, put


def ip(*words):
    subprocess.run(["ip", *words], check=True)


def answers_ping(address):
    with socket.socket(socket.AF_INET, socket.SOCK_RAW, socket.IPPROTO_ICMP) as echo:
        echo.settimeout(1)
        echo.sendto(b"\x08\0\xf7\xff\0\0\0\0", (address, 0))
        try:
            return echo.recv(100)[20] == 0
        except TimeoutError:
            return False


class NameAndAddressServer:
    def __init__(self, address, lease, domain="shop.lan"):
        ip("addr", "replace", f"{address}/24", "dev", "unit0")
        self.process = subprocess.Popen(
            ["/usr/sbin/dnsmasq", "--keep-in-foreground", "--conf-file=/dev/null", "--user=", "--pid-file=",
             "--no-resolv", "--no-hosts", "--interface=unit0", "--bind-interfaces", f"--domain={domain}",
             "--no-ping", "--dhcp-authoritative", "--dhcp-leasefile=/dev/null",
             f"--dhcp-range={lease},{lease},2m", f"--address=/till.shop.lan/{address}"])

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.process.terminate()
        self.process.wait()


class OwnNetwork(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        enter_own_network()

    def variable(self, name):
        return self.unit.get(f"/variable.cgi?variable={name}")[2].decode()

    @staticmethod
    def plug_in_again():
        ip("link", "set", "unit0", "down")
        ip("addr", "flush", "dev", "unit0")
        ip("link", "set", "unit0", "up")

    def test_addresses_are_given_changed_and_stored(self):
        with Unit(*NO_CAMERAS, "--own-network", "unit0") as self.unit:
            with NameAndAddressServer("10.9.0.1", "10.9.0.20"):
                self.unit.wait_line("The unit is at http://10.9.0.20/")
                self.unit.address = "10.9.0.20"
                self.assertEqual(self.variable("dhcp_ip_str"), "10.9.0.20")
                self.assertEqual(self.variable("dhcp_gateway_str"), "10.9.0.1")
                self.assertTrue(becomes_true(lambda: "server 10.9.0.1" in self.unit.console("PING till 1")))

            # The network tells something else with the same address.
            self.plug_in_again()
            with NameAndAddressServer("10.9.0.1", "10.9.0.20", "office.lan"):
                self.assertTrue(becomes_true(lambda: self.variable("dhcp_dns").endswith(".office.lan")))

            # The cable is plugged into another network.
            self.plug_in_again()
            with NameAndAddressServer("10.8.0.1", "10.8.0.30"):
                self.unit.wait_line("The unit is at http://10.8.0.30/")
                self.unit.address = "10.8.0.30"
                self.assertTrue(becomes_true(lambda: "server 10.8.0.1" in self.unit.console("PING till 1")))
                self.assertNotIn("10.9.0.", self.unit.console("IPROUTE SHOW"))
                self.assertTrue(becomes_true(lambda: "server 10.8.0.30" in self.unit.console("PING home 1")))
                self.unit.console("svars ether_ip_str 10.7.0.2", "svars subnet0_str 255.255.255.0",
                                  "svars gateway0_str 10.7.0.1", "svars dns_primary_str 10.7.0.1")
                self.unit.stop()

            self.unit.start()
            with NameAndAddressServer("10.7.0.1", "10.7.0.20"):
                self.unit.wait_line("The unit is at http://10.7.0.2/")
                self.unit.address = "10.7.0.2"
                self.assertTrue(becomes_true(lambda: "server 10.7.0.1" in self.unit.console("PING till.shop.lan 1")))
                answer = self.unit.console("svars ether_mtu 1400", "IPCFG", "ARP ADD 10.7.0.9 00:11:22:33:44:55", "ARP SHOW",
                                           "IPROUTE ADD 192.168.5.0 255.255.255.0 10.7.0.9", "IPROUTE SHOW")
                for text in ("interface eth0, DHCP disabled", "Gateway address:     10.7.0.1",
                             "00:11:22:33:44:55 UHSL", "192.168.5.0     10.7.0.9", "MTU: 1400"):
                    self.assertIn(text, answer)

                self.unit.console("svars firewall_ping_response 0", "svars firewall_save_settings 1")
                self.assertTrue(becomes_true(lambda: self.variable("firewall_save_settings") == "0"))
                self.unit.console("svars firewall_ping_response 1")  # not kept
                self.assertTrue(becomes_true(lambda: answers_ping("10.7.0.2")))

                # Like a power-on, a restart of the firmware begins with nothing but what is stored.
                self.unit.console("reset")
                self.unit.wait_line("The unit is at http://10.7.0.2/", 2)
                self.unit.wait_line(" is up", 2)
                answer = self.unit.console("IPROUTE SHOW", "ARP SHOW")
                self.assertIn("0.0.0.0         10.7.0.1", answer)
                self.assertNotIn("10.7.0.9", answer)
                self.assertFalse(answers_ping("10.7.0.2"))

    def test_mail_waits_for_an_address(self):
        with Unit("--own-network", "unit0", *NO_CAMERAS) as unit:
            with NameAndAddressServer("10.9.0.1", "10.9.0.20"):
                unit.wait_line("The unit is at http://10.9.0.20/")
                unit.address = "10.9.0.20"
                unit.console("svars smtp_dial_profile ETHER", "svars smtp_mail_server till.shop.lan",
                             "svars smtp_recipient a@x.org", "svars smtp_enabled 1",
                             "svars dns_primary_str 10.9.0.9")  # the one that the network names goes before it
                unit.stop()
            unit.start()
            with socket.create_server(("", 25)) as server, NameAndAddressServer("10.9.0.1", "10.9.0.20"):
                server.settimeout(PATIENCE)
                server.accept()[0].close()


class Ports(unittest.TestCase):
    def test_are_closed_and_added(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.console("svars blocked_net_services 443,21", "svars secondary_web_srv 8080")
            unit.stop()
            unit.start()
            with unit.connect(8080) as client:
                client.sendall(b"GET / HTTP/1.0\r\n\r\n")
                self.assertIn(b" 200 ", client.recv(30))
            self.assertRaises(ConnectionRefusedError, unit.connect, 21)


class TablesOfPeople(unittest.TestCase):
    def test_hosts_and_profiles(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.stop()
            subprocess.run(["mmd", "-i", f"{unit.data}/card.img@@{1 << 20}", "::/etc"], stderr=subprocess.DEVNULL)
            put(unit, {
                "etc/hosts": b"# ours\r\ntill1 127.0.0.7\nlonely\nwrong 10.0.0\n",
                "etc/profiles": b"#station password port number lan subnet\n"
                                b"office secret PPP_Link1 0123456789012345678901 10.1.0.0 255.255.0.0\n"
                                b"half secret PPP_Link2 012 10.1.0.0\n",
            })
            unit.start()
            answer = unit.console("HOSTS", "CONNECTIONS", "PING TILL1 1")
            for text in ("till1                           \t127.0.0.7\r\n", "\tStation=office\r\n",
                         "\tDial #=0123456789012345678\r\n", "\tPassword=******\r\n",
                         "\tLAN Address=010.001.000.000\r\n", "server 127.0.0.7"):
                self.assertIn(text, answer)
            for text in ("lonely", "wrong", "half", "secret"):
                self.assertNotIn(text, answer)
            names = unit.get("/variable.cgi?variable=connection_profiles")[2]
            self.assertEqual(names, b"2")


if __name__ == "__main__":
    unittest.main()
