"""Who is told: mail to a server, and reports to alarm receiving centres."""

import base64
import re
import socket
import threading
import unittest

from unit import PATIENCE, Unit, becomes_true, receive_all

NO_CAMERAS = [word for camera in range(1, 5) for word in ("--camera", f"{camera}=none")]


class MailServer:
    """Takes mail as a list of sessions, each with the lines that the client said."""

    def __init__(self, port, refused=(), hangs_up_at=None):
        self.sessions = []
        self.refused = refused
        self.hangs_up_at = hangs_up_at
        self.listener = socket.create_server(("127.0.0.1", port))
        threading.Thread(target=self._serve, daemon=True).start()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.listener.close()

    def _serve(self):
        while True:
            try:
                connection, _ = self.listener.accept()
            except OSError:
                return
            lines = []
            self.sessions.append(lines)
            with connection, connection.makefile("rb") as client:
                self._talk(connection, client, lines)

    def _talk(self, connection, client, lines):
        connection.sendall(b"220-a server\r\n")
        connection.sendall(b"220 that speaks slowly\r\n")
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
            if word == "EHLO":
                connection.sendall(b"250-test\r\n250-SIZE")  # the rest comes later
                connection.sendall(b" 1000\r\n250 AUTH LOGIN\r\n")
            elif any(f"RCPT TO: <{name}>" == line for name in self.refused):
                connection.sendall(b"550 No such \"user\" here\r\n")
            else:
                connection.sendall(replies.get(word, b"250 ok\r\n"))
            is_text = word == "DATA"


class Reports(unittest.TestCase):
    def setUp(self):
        self.unit = self.enterContext(Unit(*NO_CAMERAS))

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


if __name__ == "__main__":
    unittest.main()
