"""Who is told: mail to a server, reports to alarm receiving centres, and messages; also after a power cut."""

import base64
import calendar
import contextlib
import os
import pathlib
import re
import socket
import ssl
import subprocess
import tempfile
import threading
import time
import unittest
from unittest import mock

from test_recorder import recorded
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, put, receive_all



class MailServer:
    """Takes mail as a list of sessions, each with the lines that the client said."""

    def __init__(self, port, refused=(), put_off=(), hangs_up_at=None, certificate=None, **refusals):
        self.sessions = []
        self.refusals = refusals  # by the command's word
        self.certificate = certificate  # with its key: then it offers TLS
        self.refused = refused
        self.put_off = put_off
        self.hangs_up_at = hangs_up_at
        self.listener = socket.create_server(("127.0.0.1", port))
        threading.Thread(target=self._serve, daemon=True).start()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.listener.shutdown(socket.SHUT_RDWR)  # wakes the thread
        self.listener.close()

    def _serve(self):
        while True:
            try:
                connection, _ = self.listener.accept()
            except OSError:
                return
            lines = []
            self.sessions.append(lines)
            # Others may come after a client that has vanished, as when its unit was stopped.
            with contextlib.suppress(OSError), connection, connection.makefile("rb", 0) as client:
                connection.sendall(b"220-a server\r\n")
                connection.sendall(b"220 that speaks slowly\r\n")
                self._talk(connection, client, lines)

    def _talk_encrypted(self, connection, lines):
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(self.certificate)
        with context.wrap_socket(connection, server_side=True) as encrypted, encrypted.makefile("rb") as client:
            self._talk(encrypted, client, lines)

    def _talk(self, connection, client, lines):
        is_text = False
        replies = {"AUTH": b"334 VXNlcm5hbWU6\r\n", "DATA": b"354 go on\r\n", "QUIT": b"221 bye\r\n",
                   "dXNlcg==": b"334 UGFzc3dvcmQ6\r\n", "c2VjcmV0": b"235 in\r\n"}
        for raw in client:
            line = raw.decode().removesuffix("\r\n")
            lines.append(line)
            if is_text and line != ".":
                continue
            word = line.split(" ")[0]
            if word == self.hangs_up_at:
                return
            if word in self.refusals:
                connection.sendall(f"{self.refusals[word]}\r\n".encode())
            elif word == "EHLO":
                connection.sendall(b"250-test\r\n250-SIZE")  # the rest comes later
                connection.sendall(b" 1000\r\n250-STARTTLS\r\n" if self.certificate else b" 1000\r\n")
                connection.sendall(b"250 AUTH LOGIN\r\n")
            elif word == "STARTTLS":
                connection.sendall(b"220 go on\r\n250 from somebody in between\r\n")
                return self._talk_encrypted(connection, lines)
            elif any(f"RCPT TO: <{name}>" == line for name in self.refused):
                connection.sendall(b"550 No such \"user\" here\r\n")
            elif any(f"RCPT TO: <{name}>" == line for name in self.put_off):
                connection.sendall(b"451 Try again later\r\n")
            else:
                connection.sendall(replies.get(word, b"250 ok\r\n"))
            is_text = word == "DATA"


class Reports(unittest.TestCase):
    def setUp(self):
        self.unit = self.enterContext(Unit("--movable-time", *NO_CAMERAS))

    def value(self, name):
        return self.unit.get(f"/variable.cgi?variable={name}")[2].decode()

    def set(self, **settings):
        self.unit.console(*(f"svars {name} {value}" for name, value in settings.items()))

    def log(self, name):
        return self.unit.console(f"type /logdrive/logs/{name}")

    def test_mail_reaches_each_recipient(self):
        self.set(smtp_dial_profile="ETHER", smtp_mail_server="127.0.0.1", smtp_sender="cam@site.org",
                 smtp_recipient="a@x.org;b@x.org", smtp_rcpt_name="Al", smtp_username="user",
                 smtp_password="secret")
        with MailServer(self.unit.port(25)) as server:
            self.set(smtp_test=123)
            self.assertTrue(becomes_true(lambda: self.value("smtp_test") == "0"), self.value("smtp_error"))
        self.assertEqual(len(server.sessions), 2)
        for name, lines in zip("ab", server.sessions):
            at = lines.index("AUTH LOGIN")
            self.assertEqual(lines[at + 1:at + 4], ["dXNlcg==", "c2VjcmV0", "MAIL FROM: <cam@site.org>"])
            for line in (f"To: {name}@x.org (Al)", "X-Mailer: KWV SendMail V1.0", "Subject: EMAIL test message"):
                self.assertIn(line, lines)
        dialogue = self.log("sendmail.txt")
        self.assertIn("Subject: EMAIL test message", dialogue)
        for secret in ("secret", "c2VjcmV0", "dXNlcg=="):
            self.assertNotIn(secret, dialogue)
        warning = "127.0.0.1 doesn't encrypt"
        self.assertTrue(becomes_true(lambda: warning in self.log("log.txt")))
        self.assertEqual(self.log("log.txt").count(warning), 1)

    def test_a_password_goes_encrypted_and_to_the_right_server(self):
        folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        certificate, other = folder / "localhost", folder / "elsewhere"  # each with its key; the unit trusts both
        for file in certificate, other:
            subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", f"/CN={file.name}", "-addext",
                            f"subjectAltName=DNS:{file.name}", "-keyout", file, "-out", file], check=True, capture_output=True)
        trusted = folder / "trusted"
        trusted.write_bytes(certificate.read_bytes() + other.read_bytes())
        self.unit.stop()
        with mock.patch.dict(os.environ, SSL_CERT_FILE=str(trusted)):
            self.unit.start()
        self.set(smtp_dial_profile="ETHER", smtp_recipient="a@x.org", smtp_username="user", smtp_password="secret")
        others = [f"mail{number}.example.com" for number in range(100, 151)]  # as many as there is room for
        self.unit.get(f"/x.frm?smtp_encrypts={';'.join(others)}")
        with MailServer(0, certificate=certificate) as server:
            port = server.listener.getsockname()[1]  # as somebody types it
            self.set(smtp_mail_server=f"localhost:{port}", smtp_test=123)
            self.assertTrue(becomes_true(lambda: self.value("smtp_test") == "0"), self.value("smtp_error"))
            lines = server.sessions[0]
            self.assertLess(lines.index("STARTTLS"), lines.index("AUTH LOGIN"))
            self.assertEqual(self.value("smtp_encrypts").split(";"), [*others[1:], "localhost"])
            self.expect_failure({"smtp_mail_server": f"127.0.0.1:{port}"}, "506", "the certificate of 127.0.0.1")
            self.assertNotIn("AUTH LOGIN", server.sessions[1])
            self.set(smtp_mail_server=f"LOCALHOST:{port}", smtp_test=123)  # another one, which makes it forget none
            self.assertTrue(becomes_true(lambda: self.value("smtp_test") == "0"), self.value("smtp_error"))
        with MailServer(0, certificate=other) as server:
            port = server.listener.getsockname()[1]
            self.expect_failure({"smtp_mail_server": f"localhost:{port}"}, "506", "the certificate of localhost")
            self.assertNotIn("AUTH LOGIN", server.sessions[0])
        self.unit.stop()
        self.unit.start()
        with MailServer(0) as server:  # somebody in between leaves out that encryption is offered
            port = server.listener.getsockname()[1]
            self.expect_failure({"smtp_mail_server": f"localhost:{port}"}, "506", "localhost no longer encrypts")
            self.assertNotIn("AUTH LOGIN", server.sessions[0])
        self.assertNotIn("doesn't encrypt", self.log("log.txt"))

    def test_a_mail_that_fails_says_why(self):
        self.set(smtp_recipient="a@x.org;b@x.org", smtp_sender="cam@site.org")
        self.unit.control("time +120")  # until then no failure is told
        attempts = [
            ({}, "500", "Error, mail server address not set"),
            ({"smtp_mail_server": "127.0.0.1"}, "504", "Dialout () failed"),
            ({"smtp_dial_profile": "ETHER", "smtp_mail_server": "no.such.host.invalid"}, "50[23]", "host"),
            ({"smtp_mail_server": "127.0.0.1"}, "506", "failed to find host"),
        ]
        for settings, code, reason in attempts:
            self.expect_failure(settings, code, reason)
        with MailServer(self.unit.port(25), refused=["a@x.org"]) as server:
            self.expect_failure({}, "506", "RCPT TO failed to return OK: 550 No such ")
        self.assertIn("QUIT", server.sessions[1])  # the other one has his mail
        self.assertTrue(becomes_true(lambda: "Mail: failed, Error, mail server" in self.log("log.txt")))
        with MailServer(self.unit.port(25), hangs_up_at="MAIL"):
            self.expect_failure({}, "506", "MAIL FROM failed to return OK")
        self.assertEqual(self.value("mail_trouble"), "")  # who tries it has seen it himself

    def test_each_mail_has_the_owners_header(self):
        self.unit.stop()
        put(self.unit, {"header.html": b"<b><!--#echo var=\"smtp_recipient\"--></b>\n.\nAl's shop\n"})
        self.unit.start()
        self.unit.console("mkdir /appdrive/mail", "copy /appdrive/header.html /appdrive/mail/header.html")
        self.set(smtp_dial_profile="ETHER", smtp_mail_server="127.0.0.1", smtp_recipient="a@x.org")
        with MailServer(self.unit.port(25)) as server:
            self.unit.console("\x1bM\\MAILTEST")
            self.assertTrue(becomes_true(lambda: server.sessions and "QUIT" in server.sessions[0]))
        lines = server.sessions[0]
        self.assertIn("Subject: Mail test", lines)
        at = lines.index("<html>")
        self.assertEqual(lines[at + 2:at + 4], ["..", "Al's shop"])
        self.assertEqual(lines[at + 1], "<b>a@x.org</b>")
        self.assertIn("Test email.", lines)

    def test_who_has_not_got_a_mail_gets_it_later(self):
        def recipients(server):
            return [line for session in server.sessions if "QUIT" in session for line in session if "RCPT" in line]

        self.set(smtp_dial_profile="ETHER", smtp_mail_server="127.0.0.1", smtp_recipient="a@x.org;b@x.org")
        with MailServer(self.unit.port(25), put_off=["a@x.org"]) as server:
            self.unit.console("\x1bM\\MAILTEST")
            self.assertTrue(becomes_true(lambda: recipients(server)))
            self.assertTrue(becomes_true(lambda: "451 Try" in self.log("sendmail.txt")))
            self.unit.control("time +60")
            self.assertTrue(becomes_true(lambda: len(server.sessions) == 3))
            self.assertEqual(recipients(server), ["RCPT TO: <b@x.org>"])
        self.unit.stop()
        with MailServer(self.unit.port(25)) as server:
            self.unit.start()
            self.assertTrue(becomes_true(lambda: recipients(server) == ["RCPT TO: <a@x.org>"]), server.sessions)
            self.assertIn("Subject: Mail test", server.sessions[0])
        self.assertTrue(becomes_true(lambda: "Mail test" not in self.unit.console("type /datadrive/unsent/mails.dat")))

    def test_a_refusal_is_told_and_one_that_can_be_cured_loses_no_mail(self):
        self.set(smtp_dial_profile="ETHER", smtp_mail_server="127.0.0.1", smtp_recipient="a@x.org", smtp_username="user",
                 smtp_password="secret")
        self.unit.control("time +120")  # until then it may be the network that has just started
        password = "c2VjcmV0"
        for word, reply in (("RCPT", "550 Nobody"), ("RCPT", "552 The mailbox is full"), (password, "535 Wrong password"),
                            ("AUTH", "504 Not this way"), ("MAIL", "530 Log in first")):
            with MailServer(self.unit.port(25), **{word: reply}):
                self.unit.console("\x1bM\\MAILTEST")
                self.assertTrue(becomes_true(lambda: self.value("mail_trouble").endswith(reply)), reply)
        with MailServer(self.unit.port(25)) as server:
            self.assertTrue(becomes_true(lambda:
                self.unit.control("time +60") and sum("QUIT" in session for session in server.sessions) == 4))
            self.assertTrue(becomes_true(lambda: self.value("mail_trouble") == ""))
        self.assertEqual(len(server.sessions), 4)  # the first one will never be taken

    def test_only_a_mail_that_somebody_misses_is_told(self):
        def fails(why, server):
            self.unit.get(f"/x.frm?smtp_mail_server={server}")
            self.unit.console("\x1bM\\MAILTEST")
            return becomes_true(lambda: why in self.value("smtp_error"))

        self.set(smtp_dial_profile="ETHER", smtp_recipient="a@x.org")
        self.assertTrue(fails("failed to find host", "127.0.0.1"))
        self.assertEqual(self.value("mail_trouble"), "")  # the way to the server may take longer after a power cut
        self.unit.get("/x.frm?smtp_mail_server=")  # the mail that waits is tried again, too
        self.unit.control("time +120")
        self.assertTrue(fails("address not set", ""))
        self.assertEqual(self.value("mail_trouble"), "")  # this unit isn't meant to send any
        self.assertTrue(fails("failed to find host", "127.0.0.1"))
        self.assertTrue(becomes_true(lambda: "failed to find host" in self.value("mail_trouble")))

    def test_a_chattering_door_leaves_room_for_the_safe(self):
        self.set(smtp_dial_profile="ETHER", smtp_mail_server="127.0.0.1", smtp_recipient="a@x.org", smtp_enabled=2,
                 **{"alarm_title[0]": "Door", "zone_base[0]": 1, "alarm_mode[0]": 16,
                    "alarm_title[1]": "Safe", "zone_base[1]": 2, "alarm_mode[1]": 16})
        for _ in range(130):
            self.unit.control("contact 1 closed")
            self.unit.control("contact 1 open")
        self.unit.control("contact 2 closed")
        self.unit.control("contact 3 cut")
        self.set(alm_sense=4)
        self.assertTrue(becomes_true(lambda: b"Wire%20cut:%20contact%203" in self.unit.get("/events.cgi?format=csv&text=Wire")[2]))
        self.assertTrue(becomes_true(lambda: "failed to find host" in self.log("log.txt")))
        with MailServer(self.unit.port(25)) as server:
            self.assertTrue(becomes_true(lambda: 
                self.unit.control("time +60") and sum("QUIT" in session for session in server.sessions) >= 3))
            mails = ["\n".join(session) for session in server.sessions]
        self.assertEqual(sum("Response-Area: Door" in mail for mail in mails), 1)
        self.assertEqual(sum("Response-Area: Safe" in mail for mail in mails), 1)
        self.assertEqual(sum("Open circuit tamper fault on detector 3" in mail for mail in mails), 1)
        self.assertRegex("".join(mails), r"Repeated: 1\d\d times, the last one at ")

    def expect_failure(self, settings, code, reason):
        self.set(**settings, smtp_test=123)
        self.assertTrue(becomes_true(lambda: self.value("smtp_test") != "123"))
        self.assertRegex(self.value("smtp_test"), code)
        self.assertIn(reason.lower(), self.value("smtp_error").lower())


class PowerCut(unittest.TestCase):
    """Line, door, power: so burglars come."""

    def setUp(self):
        self.unit = self.enterContext(Unit("--movable-time", *NO_CAMERAS[2:], "--camera", "1=test:320x180"))

    def value(self, name):
        return self.unit.get(f"/variable.cgi?variable={name}")[2].decode()

    def test_an_alarm_is_told_by_the_next_run(self):
        unit = self.unit
        armed, report, pictures, move = 0x10, 0x8, 0x20, 0x80
        unit.console("svars smtp_dial_profile ETHER", "svars smtp_mail_server 127.0.0.1", "svars smtp_recipient a@x.org",
                     "svars smtp_enabled 2", "svars sms_dest_url 127.0.0.1", "svars sms_enable 4",
                     f"svars alm_responder {unit.port(9000)}", "svars alarm_host0 127.0.0.1", "svars alarm_profile0 ether",
                     "svars alarm_reporting 17", "svars alarm_title[0] Door", "svars zone_base[0] 1",
                     "svars acam_bitmask[0] 1", "svars alarm_preset[0] 3", "svars alarm_ptz_delay[0] 600",
                     f"svars alarm_mode[0] {armed | report | pictures | move}")
        unit.stop()  # which saves them
        unit.start()
        begun = int(self.value("current_julian"))
        unit.control("contact 1 closed")
        for name, text in (("reports", "Area: Door"), ("messages", "ALARM?"), ("mails", "Area: Door")):
            self.assertTrue(becomes_true(lambda: text in unit.console(f"type /datadrive/unsent/{name}.dat")), name)
        unit.kill()
        unit.start()
        for port, text in ((9000, "Response-Area: Door\r\n"), (87, "ALARM?")):
            with socket.create_server(("127.0.0.1", unit.port(port))) as receiver:
                receiver.settimeout(PATIENCE)
                with receiver.accept()[0] as connection:
                    self.assertIn(text, receive_all(connection).decode())
        self.expect_picture_of_then(begun + 600)
        self.assertTrue(becomes_true(lambda: "Door" not in unit.console("type /datadrive/unsent/mails.dat")))
        self.assertTrue(becomes_true(lambda: "vmd_cam" not in unit.console("dir /datadrive").lower()))  # its picture has gone

    def expect_picture_of_then(self, moved):
        """The camera has moved when the unit looks elsewhere, so the picture comes from the recording."""
        unit = self.unit
        shown = int(re.search(r"shown=(\d+)", unit.console("type /datadrive/unsent/mails.dat"))[1])
        self.assertGreaterEqual(shown, moved)
        unit.console(f"svars current_julian {shown}")
        self.assertTrue(becomes_true(lambda: any(first <= shown + 1 < last for first, last in recorded(unit))))
        with MailServer(unit.port(25)) as server:
            unit.control("time +600")
            self.assertTrue(becomes_true(lambda: server.sessions and "QUIT" in server.sessions[0]))
        mail = "\n".join(server.sessions[0])
        self.assertIn("height=180 width=320>", mail)  # not 4:3, as pictures of analogue cameras
        picture = base64.b64decode(re.search(r"Content-Disposition: .*\n\n([^-]*)", mail)[1])
        day, clock = (re.search(rf"{key}: (\S+)".encode(), picture)[1].decode() for key in ("Date", "Time"))
        moment = calendar.timegm(time.strptime(f"{day} {clock}", "%d/%m/%Y %H:%M:%S"))
        self.assertAlmostEqual(moment, shown, delta=10)


class Upgrade(unittest.TestCase):
    def test_a_mail_that_waited_before_is_sent(self):
        with Unit(*NO_CAMERAS) as unit, MailServer(unit.port(25)) as server:
            unit.console("svars smtp_dial_profile ETHER", "svars smtp_mail_server 127.0.0.1", "mkdir /datadrive/unsent")
            unit.stop()
            put(unit, {"unsent/7.txt": b"subject=Door\npeople=a@x.org;\nnames=;\nmessage_id=7\ntries=3\n\nIt is open."})
            unit.start()
            self.assertTrue(becomes_true(lambda: server.sessions and "It is open." in server.sessions[0]))
            self.assertNotIn("7.txt", unit.console("dir /datadrive/unsent"))


class Cameras(unittest.TestCase):
    def test_a_camera_that_fails_is_mailed_and_reported(self):
        with Unit() as unit, MailServer(unit.port(25)) as server, \
                socket.create_server(("127.0.0.1", unit.port(9000))) as centre:
            centre.settimeout(PATIENCE)
            unit.console("svars smtp_dial_profile ETHER", "svars smtp_mail_server 127.0.0.1",
                         "svars smtp_recipient a@x.org", "svars smtp_enabled 4", f"svars alm_responder {unit.port(9000)}",
                         "svars alarm_host0 no.such.host.invalid", "svars alarm_host1 127.0.0.1",
                         "svars alarm_profile0 ether", "svars alarm_reporting 2")
            unit.control("camera 2 none")
            with centre.accept()[0] as connection:
                report = receive_all(connection).decode()
            self.assertRegex(report, r"System-Exception: START REPORT\r\n(Camera-Fail: .*\r\n)*Camera-Fail: Camera 2 failed\r\n")
            self.assertTrue(becomes_true(lambda: server.sessions and "QUIT" in server.sessions[0]))
            self.assertRegex("\n".join(server.sessions[0]), r"(?s)System-Exception: Camera fail ([\d,]+,)?2[ ,].*\nCamera: Camera 2<br>")

    def test_a_start_is_told(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.console("svars smtp_dial_profile ETHER", "svars smtp_mail_server 127.0.0.1",
                         "svars smtp_recipient a@x.org", "svars smtp_enabled 1", f"svars alm_responder {unit.port(9000)}",
                         "svars alarm_host0 127.0.0.1", "svars alarm_profile0 ether", "svars alarm_reporting 24")
            unit.stop()
            with MailServer(unit.port(25)) as server:
                unit.start()
                self.assertTrue(becomes_true(lambda: server.sessions and "QUIT" in server.sessions[0]))
            self.assertIn("Subject: System startup", server.sessions[0])
            with socket.create_server(("127.0.0.1", unit.port(9000))) as centre:  # later than the first attempt
                centre.settimeout(PATIENCE)
                with centre.accept()[0] as connection:
                    self.assertIn("Restart code : 103", receive_all(connection).decode())


if __name__ == "__main__":
    unittest.main()
