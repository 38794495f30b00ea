"""Text messages through a GSM modem and a server in the network, and what comes in by them."""

import os
import re
import socket
import threading
import unittest

from test_events import listed
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, receive_all


class Modem:
    """At the other end of COM3, with a card that asks for its PIN."""

    def __init__(self, unit):
        self.line = os.open(f"{unit.data}/serial/com3", os.O_RDWR | os.O_NOCTTY)
        self.pin = "1234"
        self.looks = 0
        self.pins_tried = []
        self.stored = {}  # by location
        self.sent = []
        self.refused = []
        self.refuses = "666"
        self.before_answer = lambda: None
        self.thread = threading.Thread(target=self.serve, daemon=True)
        self.thread.start()

    def say(self, *lines):
        os.write(self.line, "".join(f"\r\n{line}\r\n" for line in lines).encode())

    def read_until(self, end):
        text = b""
        while not text.endswith(end):
            text += os.read(self.line, 1)
        return text[:-len(end)].decode()

    def serve(self):
        try:
            while True:
                command = self.read_until(b"\r").strip()
                os.write(self.line, command.encode() + b"\r")  # the echo
                self.before_answer()
                self.answer(command)
        except OSError:  # the unit has stopped
            pass

    def answer(self, command):
        if command == "AT+CPIN?":
            self.looks += 1
            self.say("+CPIN: READY" if self.pin is None else "+CPIN: SIM PIN", "OK")
        elif command.startswith("AT+CPIN="):
            self.pins_tried.append(command[8:])
            if command[8:] != self.pin:
                self.say("+CME ERROR: 16")
                return
            self.pin = None
            self.say("OK")
        elif command == "AT+CMGF?":
            self.say("+CMGF: 0", "OK")
        elif command == "AT+CSCA?":
            self.say('+CSCA: "+491710760000",145', "OK")
        elif command == "AT+CSQ":
            self.say("+CSQ: 31,0", "OK")
        elif command == 'AT+CMGL="ALL"':
            listing = "".join(f'+CMGL: {location},"REC UNREAD","+49170",,"24/03/23"\r\n{text}\r\n\r\n'
                              for location, text in list(self.stored.items()))
            os.write(self.line, f"\r\n{listing}\r\nOK\r\n".encode())
        elif command.startswith("AT+CMGD="):
            del self.stored[int(command[8:])]
            self.say("OK")
        elif command.startswith("AT+CMGS="):
            os.write(self.line, b"\r\n> ")
            text = self.read_until(b"\x1a")
            if self.refuses in command:
                self.refused.append(command[8:])
                self.say("+CMS ERROR: 28")
            else:
                self.sent.append((command[8:], text))
                self.say("+CMGS: 7", "OK")
        else:
            self.say("OK")



class TextMessages(unittest.TestCase):
    def test_by_modem(self):
        with Unit("--movable-time", *NO_CAMERAS) as unit:
            modem = Modem(unit)
            unit.console("svars port_type[2] 5", "svars sms_pin_no 9999", "svars sms_password open",
                         "svars sms_enable 1", "svars sms_port 3", f"svars alm_responder {unit.port(26)}")
            self.assertTrue(becomes_true(lambda: modem.pins_tried))
            for _ in range(3):
                looks = modem.looks
                unit.control("time +60")
                self.assertTrue(becomes_true(lambda: modem.looks > looks))
            unit.console("svars sms_pin_no 1234")
            self.assertTrue(becomes_true(lambda: "-51 dBm" in unit.console("svars sms_signal")))
            self.assertIn("<0.2%", unit.console("svars sms_berr"))
            self.assertEqual(modem.pins_tried, ["9999", "1234"])  # three wrong ones lock the card

            modem.stored = {0: "POSITION?open&+49666\r\n\r\nERROR", 1: "POSITION?open&+4917;H", 2: "POSITION?shut&+49175",
                            3: "POSITION?open&+49171", 4: "POSITION?open&0172 please",
                            5: 'TIMED?Van "7"&1711197319&48.1&11.5&22.4&84.4&Harbour'}
            self.assertTrue(becomes_true(lambda: len(modem.sent) == 2))
            self.assertEqual([number for number, _ in modem.sent], ["+49171,145", "0172,129"])
            self.assertRegex(modem.sent[0][1], r"^REPORT\?.*&\d+&&&&&$")
            self.assertTrue(becomes_true(lambda: not modem.stored))
            self.assertIn("+49666,145", modem.refused)  # which holds up no other
            modem.refuses = "none"
            unit.control("time +1800")
            self.assertTrue(becomes_true(lambda: len(modem.sent) == 3))  # the network may only have been in trouble
            self.assertEqual(modem.sent[2][0], "+49666,145")
            modem.refuses = "0173"  # a number that nobody has

            def pass_a_day():  # once the unit knows that it is refused
                if "0173,129" in modem.refused:
                    modem.before_answer = lambda: None
                    unit.control("time +86400")
            modem.before_answer = pass_a_day
            modem.stored = {6: "POSITION?open&0173"}
            self.assertTrue(becomes_true(lambda: "Text message: given up after a day: 0173" in
                                         unit.console("type /logdrive/logs/log.txt")))
            self.assertTrue(becomes_true(lambda: listed(unit, "text=Van")))
            self.assertEqual(listed(unit, "text=Van")[0][1], "TIMED Van 7")
            log = unit.console("type /datadrive/logs/sms_srv.txt")
            self.assertIn("POSITION?****&+49171", log)
            self.assertNotIn("open", log)

            with socket.create_server(("127.0.0.1", unit.port(26))) as centre:
                modem.stored = {1: "CALLBACK?open&../x&ETHER&no", 2: "CALLBACK?open&127.0.0.1&ETHER&Look at the gate"}
                centre.settimeout(PATIENCE)
                with centre.accept()[0] as caller:
                    self.assertRegex(receive_all(caller).decode(),
                                     r"^Local-IP: [\d.]+\r\nSite-Id: .*\r\nUser-Message: Look at the gate\r\n$")

    def test_a_silent_modem_keeps_no_message_from_outliving_the_unit(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.console("svars port_type[2] 5", "svars sms_port 3", "svars sms_destination 0172", "svars sms_enable 4",
                         "svars zone_base[0] 1", "svars alarm_mode[0] 16")
            unit.stop()  # which saves them
            unit.start()
            unit.control("contact 1 closed")
            self.assertTrue(becomes_true(lambda: "0172,ALARM?" in unit.console("type /datadrive/unsent/messages.dat")))
            unit.kill()
            unit.start()
            modem = Modem(unit)
            modem.pin = None
            self.assertTrue(becomes_true(lambda: modem.sent))
            self.assertRegex(modem.sent[0][1], r"^ALARM\?")
            self.assertTrue(becomes_true(lambda: "ALARM?" not in unit.console("type /datadrive/unsent/messages.dat")))

    def test_by_server(self):
        with Unit() as unit, socket.create_server(("127.0.0.1", unit.port(87))) as server:
            server.settimeout(PATIENCE)
            unit.console("svars sms_dest_url 127.0.0.1", "svars features 8", "svars sms_enable 10")
            unit.stop()
            unit.start()

            def next_message():
                with server.accept()[0] as sender:
                    return receive_all(sender).decode()

            self.assertRegex(next_message(), r"^STARTUP\?.*\n$")
            unit.control("camera 4 none")
            self.assertTrue(becomes_true(lambda: re.match(r"CAMFAIL\?.*&\d+&&&&&&0&[89a-f]\n$", next_message())))

            unit.console("svars sms_enable 264")  # in words, for people
            unit.control("disk 0 remove")
            self.assertTrue(becomes_true(lambda: re.match(r"RECORDING, .*, Nothing is recorded: There is no disk\n$", next_message())))


if __name__ == "__main__":
    unittest.main()
