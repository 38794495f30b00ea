"""What the unit's logs tell those who may read them, and what they never tell."""

import hashlib
import re
import time
import unittest
from concurrent.futures import ThreadPoolExecutor

from test_web import curl
from unit import NO_CAMERAS, Unit, becomes_true, receive_until

LOGS = ("log", "arc_log", "connect", "access", "security", "startup", "user-log")


def log(unit, name, **arguments):
    query = "".join(f"&{key}={value}" for key, value in arguments.items())
    status, body = curl(unit, f"/eventlog.cgi?name={name}&format=text&listlength=10000{query}")
    assert status == 200, (name, status)
    return body.decode()


class Logs(unittest.TestCase):
    def test_hold_no_password(self):
        with Unit(*NO_CAMERAS) as unit, unit.connect(5201) as debug_log:
            secret = "Tr0ub4dor"
            hashed = hashlib.md5(f"admin:Telnet:{secret}".encode()).hexdigest()
            camera = f"rtsp://op:{secret}@127.0.0.9:1/"
            monitor = f"slaveip=127.0.0.9;op;{secret},cam=1"
            unit.console("svars log_connections 14", f"svars https_pass_phrase {secret}", f"svars ip_cam_url[4] {camera}",
                         f"svars connections[0] {monitor}",
                         f"\x1bM\\PASSWORD\\{secret}\\{secret}\\{secret}")
            for path in (f"/mci.cgi?command=M%5CPASSWORD%5C{secret}%5C{secret}%5C{secret}",
                         f"/mci.cgi?command=M%5CSTATUS$M%255cpassword%255c{secret}",
                         f"/useradmin.cgi?realm=Telnet&username=admin&password={secret}&again={secret}&{secret}",
                         f"/pwdchange.cgi?realm=Telnet&user=admin&oldpassword={secret}&newpassword={secret}",
                         f"/settings.frm?https_pass_phrase={secret}&cam_mode%5b4%5d=3&ip_cam_url%5b4%5d={camera}x",
                         f"/monitors.frm?connections%5b1%5d={monitor}"):
                curl(unit, path)
            curl(unit, "/useradmin.cgi", "-d", f"realm=Telnet&username=admin&password={hashed}&format=csv")
            unit.console("admin", secret, "help")
            unit.console("admin", secret + "x", "\x04")
            unit.console("a forger", "\x04")
            self.assertTrue(becomes_true(lambda: "admin" in log(unit, "connect")))
            texts = [log(unit, name) for name in LOGS if name not in ("access", "security", "startup")]
            texts.append(curl(unit, "/seclog.cgi?format=text&n_records=1000")[1].decode())
            self.assertIn("Telnet FAILED LOGIN User: [admin]", texts[-1])
            unit.console("admin", secret, "logger all is said")
            texts.append(receive_until(debug_log, b"all is said").decode(errors="replace"))
            everything = "\n".join(texts)
            self.assertIn("PASSWORD", everything)
            self.assertNotIn(secret.upper(), everything.upper())
            self.assertNotIn("a forger", log(unit, "user-log"))  # who says so and was never in

    def test_have_what_somebody_changes_in_a_flood(self):
        with Unit(*NO_CAMERAS, "--movable-time") as unit:
            rights = f"livecams={'f' * 16}&replaycams={'f' * 16}"
            curl(unit, f"/useradmin.cgi?realm=Web&username=eve&password=pass&{rights}")
            eve = "--digest", "-u", "eve:pass"
            with ThreadPoolExecutor(24) as pool:
                list(pool.map(lambda _: curl(unit, "/x.frm?NOCACHE=1", "-d", "junk=" + "z" * 60_000, *eve), range(24)))
            change = "/x.frm?NOCACHE=1&web_push_timeout=11"
            self.assertEqual(curl(unit, change, *eve)[0], 503)
            unit.control("time +3600")
            self.assertEqual(curl(unit, change, *eve)[0], 200)
            lines = lambda: curl(unit, "/eventlog.cgi?name=user-log&format=text&listlength=16000", *eve)[1]
            self.assertTrue(becomes_true(lambda: b"web_push_timeout" in lines()))
            self.assertNotIn(b"are missing", lines())

    def test_are_searched_by_time_and_text(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.console("svars log_connections 4")
            self.assertEqual(curl(unit, "/etc/passwd")[0], 403)
            lines = curl(unit, "/seclog.cgi?format=text&n_records=3")[1].decode().splitlines()
            for line, begins in zip(lines, ("Socket no", "Foreign IP 127.0.0.1", "Attempt to access to"), strict=True):
                self.assertIn(f" : {begins}", line)
            self.assertIn("Attempt to access to etc/passwd", log(unit, "security"))
            reason = log(unit, "log", text="restart+REASON")
            self.assertEqual(reason.count("\n"), 1)
            self.assertIn("svars log_connections 4", log(unit, "user-log", time=int(time.time()) - 600))
            self.assertEqual(log(unit, "user-log", time=1000, range=1000), "")
            self.assertEqual(curl(unit, "/eventlog.cgi?name=../etc/users.ini")[0], 404)

    def test_stay_whatever_file_a_command_writes(self):
        def lines():
            security = curl(unit, "/seclog.cgi?format=text&n_records=1000")[1].decode()
            return set("".join([security, *(log(unit, name) for name in ("log", "arc_log", "user-log"))]).splitlines())

        with Unit(*NO_CAMERAS) as unit:
            self.assertTrue(becomes_true(lambda: "System Unset" in str(lines())))
            before = lines()
            user_log = re.search(r"user-log-\S+", unit.console("dir /logdrive/logs"))[0]
            for name in "SecLog.LOG", "../logs/log.txt", "arc_log.txt.", user_log:
                answer = unit.console(f"svars -v ftp_schedule -f {name}", f"seclog -n 1 -f {name}", f"logfile {name}")
                self.assertIn("ftp_schedule = 60", answer)
                self.assertIn("is one of the unit's own logs", answer)
            self.assertIn("Failed to write", unit.console("savedisplay /logdrive/logs/seclog.log"))
            self.assertLessEqual(before, lines())
            unit.console("svars -v ftp_schedule -f mine.txt")
            self.assertIn("ftp_schedule = 60", unit.console("type /datadrive/logs/mine.txt"))


if __name__ == "__main__":
    unittest.main()
