"""The web server as browsers, scripts and strangers meet it."""

import contextlib
import ftplib
import hashlib
import io
import itertools
import os
import pathlib
import select
import socket
import subprocess
import time
import unittest

from test_safemode import SerialConsole
from unit import CARD_VOLUME, NO_CAMERAS, PATIENCE, Unit, becomes_true, put, receive_all, receive_until

CARD = f"card.img@@{CARD_VOLUME}"
PAGE = """<p>at <!--#exec cgi="/get_client_ip.fn"--> since</p>
<b><!--#echo var="alarm_title[0]"--></b> <!--#echo var="https_pass_phrase"-->
<!--#include file="part.txt"-->
"""

SERVICES = b"""# ways to bring records in
[lines]
filter_text=report
port=5300
input_format=text
delim=10
persistent=1
total_field_size=100
path1=/mdd0/lines.txt

[echo]
port=5302
input_format=xml
delim=10
persistent=1
total_field_size=100
path1=/tool/pipe/echo
reply_path=/tool/spipe/echo

[numbers]
port=5301
n_fields=2
total_field_size=8
output_format=text
path1=/mdd0/numbers.txt
field=number 4 %d
field=name 4 %s
field=one_too_many 4 %d
path1=/mdd0/unused.txt
"""


def free_space(unit, volume=CARD):
    """Bytes that still fit there while the unit is not running."""
    text = subprocess.run(["mdir", "-i", f"{unit.data}/{volume}", "::/"], capture_output=True, check=True, text=True).stdout
    return int("".join(filter(str.isdigit, text.strip().splitlines()[-1])))


def raw(unit, request, port=80):
    """All that comes back for these bytes."""
    with unit.connect(port) as connection:
        connection.sendall(request)
        return receive_all(connection)


def curl(unit, path, *options, scheme="http"):
    """(status, body)"""
    port = unit.port(443 if scheme == "https" else 80)
    output = subprocess.run(
        ["curl", "-sk", "--path-as-is", "-m", str(PATIENCE), "-w", "\n%{http_code}", *options,
         f"{scheme}://127.0.0.1:{port}{path}"], capture_output=True, check=False).stdout
    body, status = output.rsplit(b"\n", 1)
    return int(status), body


class Pages(unittest.TestCase):
    """One unit whose card got files of its own; it has no users."""

    @classmethod
    def setUpClass(cls):
        cls.large = os.urandom(20 << 20)
        cls.unit = cls.enterClassContext(Unit(*NO_CAMERAS))
        cls.unit.stop()
        put(cls.unit, {"large.bin": cls.large, "page.shtml": PAGE.encode(), "part.txt": b"the part",
                       "etc/daemons.ini": SERVICES})
        cls.unit.start()

    def test_answers_to_the_byte(self):
        self.assertEqual(
            raw(self.unit, b"DELETE /x HTTP/1.0\r\n\r\n"),
            b"HTTP/1.0 501 Command not implemented\n\n\n\n\r\nContent-Type: text/html\r\nServer: KWV-Web\r\n"
            b"Content-Length: 0\r\n\r\n")
        self.assertEqual(raw(self.unit, b"PUT /x HTTP/1.0\r\n\r\n"), b"")
        head, page = raw(self.unit, b"GET /\r\n\r\n").split(b"\r\n\r\n", 1)
        lines = head.decode().split("\r\n")
        self.assertEqual(lines[:3], ["HTTP/1.0 200 Document follows", "Server: KWV-Web", "Content-type: text/html"])
        self.assertEqual(lines[4], f"Content-length: {len(page):06}")
        fields = dict(line.split(": ", 1) for line in lines[1:])
        self.assertEqual(fields["Cache-control"], "no-cache")  # else browsers mix the pages of two versions
        newer = "If-Modified-Since: Sat, 01 Jan 2050 00:00:00 GMT"  # its upgrade was undone
        for known, expected in (([f"If-Modified-Since: {fields['Last-modified']}"], 304),
                                ([f"If-None-Match: {fields['ETag']}"], 304), (['If-None-Match: "1"', newer], 200)):
            options = [option for field in known for option in ("-H", field)]
            self.assertEqual(curl(self.unit, "/", *options)[0], expected, known)
        # A recording gets no new date while it is written.
        self.assertEqual(curl(self.unit, "/large.bin", "-H", newer), (200, self.large))

    def test_refuses_what_a_proxy_could_read_otherwise(self):
        for headers, expected in {
            b"Content-Length: 5\r\nContent-Length: 13": 400, b"Content-Length: 3x": 400, b"Content-Length: -3": 400,
            b"Content-Length : 3": 400, b"Transfer-Encoding: chunked": 501, b"Content-Length: 3": 200,
        }.items():
            answer = raw(self.unit, b"POST /x.frm?NOCACHE=1 HTTP/1.1\r\n" + headers + b"\r\n\r\na=1")
            self.assertEqual(int(answer.split()[1]), expected, headers)

    def test_refuses_what_stays_inside(self):
        for path, expected in {
            "/etc/USERS.INI": 403, "/%45TC/x": 403, "/mdd0/etc/server.pem": 403, "/x/../ETC/": 403,
            "/..%5cetc%5cserver.pem": 403, "/mdd0/frm_data/safevars.sfm": 403, "/hdd0/../mdd0/index.html": 403,
            "/frm_data/..%2fetc/server.pem": 403, "/mdd0/": 403, "/nothing.cgi?x=1": 404, "/none": 404,
        }.items():
            self.assertEqual(curl(self.unit, path)[0], expected, path)

    def test_large_files_arrive_whole(self):
        digest = hashlib.sha256(self.large).digest()
        headers = [option for n in range(10) for option in ("-H", f"X-Header-{n}: {'x' * 500}")]
        for scheme in ("http", "https"):
            status, body = curl(self.unit, "/large.bin", *headers, scheme=scheme)
            self.assertEqual((status, hashlib.sha256(body).digest()), (200, digest), scheme)
        # A refused body is read away, else the answer would be lost.
        upload = pathlib.Path(self.unit.data, "upload")
        upload.write_bytes(self.large)
        self.assertEqual(curl(self.unit, "/set.frm?", "--data-binary", f"@{upload}", "-H", "Expect:")[0], 400)

    def test_page_includes_others(self):
        self.assertEqual(curl(self.unit, "/settings.frm?", "-d", "alarm_title[0]=<i>%26&NOCACHE=1")[0], 200)
        status, page = curl(self.unit, "/page.shtml")
        self.assertEqual(status, 200)
        self.assertEqual(page.decode(),
                         "<p>at 127.0.0.1 since</p>\n<b>&lt;i&gt;&amp;</b> ********\nthe part\n")

    def test_forms_change_only_what_they_may(self):
        def value():
            return curl(self.unit, "/variable.cgi?variable=web_push_timeout")[1]

        self.assertEqual(curl(self.unit, "/set.frm?", "-d", "web_push_timeout=11&Submit=OK"), (200, b"OK\r\n"))
        curl(self.unit, "/set.frm?", "-d", "c_title[0]=a+12%22+gate&c_title[1]=next&NOCACHE=1")
        self.assertIn(b'"a 12\\x22 gate","next"', curl(self.unit, "/notify.cgi?format=jsdeclare&groups=SV_NONE&svars=c_title")[1])
        self.assertEqual(value(), b"11")
        self.assertEqual(curl(self.unit, "/variable.cgi?varlist=%3Cscript%3E")[1], b"&lt;script>=Undefined\r\n")  # of a link
        self.assertEqual(  # asked for through another unit
            curl(self.unit, "/variable.cgi?varlist=alm_sense,web_push_timeout&slaveip=127.0.0.1"),
            (200, b"alm_sense=0\r\nweb_push_timeout=11\r\n"))
        browser = ["-A", "Mozilla/5.0"]
        for options in (["-H", "Origin: http://elsewhere.example"], ["-H", "Host: elsewhere.example"], browser):
            self.assertEqual(curl(self.unit, "/set.frm?web_push_timeout=12", *options)[0], 403, options)
        self.assertEqual(  # from the unit's own page
            curl(self.unit, "/set.frm?web_push_timeout=11", "-e", f"http://127.0.0.1:{self.unit.port(80)}/", *browser)[0],
            200)
        self.assertEqual(curl(self.unit, "/safevars.frm?web_push_timeout=12")[0], 403)
        self.assertEqual(curl(self.unit, "/set.frm?loc_live_cams=12")[0], 400)
        self.assertEqual(value(), b"11")
        self.assertEqual(curl(self.unit, "/set.frm?web_drive=nix")[0], 400)  # it would take these pages away
        self.assertEqual(curl(self.unit, "/set.frm?site_id=Harbour")[0], 200)
        for name, longest in {"site_id": 40, "smtp_password": 255}.items():
            status, reason = curl(self.unit, f"/set.frm?{name}={'x' * (longest + 1)}")
            self.assertEqual((status, name in reason.decode()), (400, True), name)
        self.assertEqual(curl(self.unit, "/variable.cgi?variable=site_id")[1], b"Harbour")
        many = "web_push_timeout=12&" * 257  # of which not all would be read
        self.assertEqual(curl(self.unit, "/set.frm?", "-d", many)[0], 400)
        self.assertEqual(value(), b"11")

    def test_forms_leave_room_on_the_card(self):
        statuses = [curl(self.unit, f"/own{number}.frm?web_push_timeout=11")[0] for number in range(101)]
        self.assertEqual((statuses[0], statuses[100]), (200, 503))

    def test_silent_and_endless_clients_disturb_nobody(self):
        silent = [self.unit.connect(80) for _ in range(400)]

        def is_served(port, sent):
            with contextlib.ExitStack() as clients:
                busy = [clients.enter_context(self.unit.connect(port)) for _ in range(300)]
                for connection in busy:
                    connection.sendall(sent)
                begin = time.monotonic()
                self.assertEqual(curl(self.unit, "/")[0], 200, port)
                return time.monotonic() - begin < 9  # after ten seconds there would be room anyway

        for port, sent in ((80, b"GET / HTTP/1.0\r\nX: "), (80, b"GET /large.bin HTTP/1.0\r\n\r\n"), (23, b""), (5201, b"")):
            self.assertTrue(becomes_true(lambda: is_served(port, sent)), port)
        self.assertIn(b" 400 ", raw(self.unit, b"GET / HTTP/1.0\r\n" + b"X: y\r\n" * 20000))
        self.assertEqual(silent[-1].recv(1), b"")  # closed after ten seconds
        for connection in silent:
            connection.close()

    def test_services_of_the_card(self):
        for port, sent, path, expected in (
                (5300, b"a report\nnothing\nreport=2\n", "/lines.txt", b"a report\nreport=2\n"),
                (5301, b"\x05\x01\x00\x00ab\x00\x00", "/numbers.txt", b'261,"ab"\n')):
            with self.unit.connect(port) as client:
                client.sendall(sent)
                client.shutdown(socket.SHUT_WR)
                self.assertEqual(client.recv(1), b"")
            self.assertEqual(curl(self.unit, path), (200, expected))
        for text in (b"to and fro", b"once more"):
            with self.unit.connect(5302) as client:
                client.sendall(text + b"\n")
                self.assertEqual(client.recv(100), text)
                client.shutdown(socket.SHUT_WR)
                self.assertEqual(client.recv(1), b"")  # who isn't gone yet may get what the next one is told

    def test_debug_log_hides_passwords(self):
        with self.unit.connect(5201) as log:
            for query in ("realm=None&username=x&password=geheim12", "realm=None%22&x=1&password=geheim12",
                          'x=1&https_pass_phrase="a%26b&geheim12"&x=2', "a%0aforged%20line=1"):
                curl(self.unit, f"/useradmin.cgi?{query}&format=csv")
            self.unit.console("logger all is said")
            text = receive_until(log, b"all is said")
        self.assertIn(b"username=x", text)
        self.assertNotIn(b"geheim12", text)
        self.assertNotIn(b"\nforged", text)


class Shutdown(unittest.TestCase):
    def test_restarts_or_stays_off(self):
        with Unit(*NO_CAMERAS, "--movable-time") as unit:
            self.assertIn(b"will restart automatically in 30 seconds", curl(unit, "/shutdown.cgi")[1])

            def half_a_minute_later():  # which begins once the drives are at rest
                with contextlib.suppress(OSError):
                    unit.control("time +31")
                return "restarts" in unit.output()

            self.assertTrue(becomes_true(half_a_minute_later))
            unit.wait_line(" is up", 2)
            self.assertNotIn(b"will restart", curl(unit, "/shutdown.cgi?restart=true")[1])
            self.assertEqual(unit.process.wait(PATIENCE), 0)


class Accounts(unittest.TestCase):
    def status(self, *options, path="/"):
        return curl(self.unit, path, *options)[0]

    def administrate(self, *options, realm="Web", **values):
        pairs = "&".join(f"{name}={value}" for name, value in values.items())
        return curl(self.unit, "/useradmin.cgi", "-d", f"{pairs}&realm={realm}&format=csv", *options)[1]

    def test_first_user_closes_the_unit(self):
        with Unit(*NO_CAMERAS) as self.unit:
            login = ["--digest", "-u", "admin:secret99"]
            self.assertEqual(self.status(), 200)
            self.assertEqual(self.administrate(username="ad%09min", password="x"), b"FAIL")
            self.assertEqual(self.administrate(username="two", password="x", livecams="2"), b"FAIL")  # nobody could go on
            self.assertEqual(self.administrate(username="admin", password="secret99", livecams="f" * 16), b"OK")
            for options, expected in (
                    ([], 401), (["-d", "x=1"], 401), (login, 200), (login + ["-d", "x=1"], 200),
                    (["--digest", "-u", "admin:wrong"], 401), (["--basic", "-u", "admin:secret99"], 401)):
                self.assertEqual(self.status(*options, path="/set.frm?" if "-d" in options else "/"), expected, options)
            self.assertEqual(self.administrate(*login, user="admin", password="other"), b"OK")
            self.unit.stop()
            stored = subprocess.run(
                ["mtype", "-i", f"{self.unit.data}/card.img@@{CARD_VOLUME}", "::/ETC/USER.DB"],
                capture_output=True, check=True).stdout
            ha1 = hashlib.md5(b"admin:Web:other").hexdigest()
            self.assertEqual(stored[:16384].rstrip(b"\0").decode(),
                             f"Web\tadmin\t{ha1}\tnone\tffffffff|ffffffff\tffffffff|ffffffff\r\n")
            self.assertEqual(len(stored), 16384)
            self.unit.start()
            self.assertEqual(self.status(*login), 401)
            self.assertEqual(self.status("--digest", "-u", "admin:other"), 200)

    def test_an_account_for_the_console(self):
        with Unit(*NO_CAMERAS) as self.unit:
            self.assertNotIn("Username: ", self.unit.console())
            hashed = hashlib.md5(b"admin:Telnet:secret99").hexdigest()  # as the users page sends it
            answer = curl(self.unit, "/useradmin.cgi", "-d", f"realm=Telnet&username=admin&password={hashed}&format=csv")
            self.assertEqual(answer, (200, b"OK"))
            self.assertIn("Input 1,2", self.unit.console("admin", "secret99", "MASK 1,2"))
            self.assertNotIn("Input 1,2", self.unit.console("admin", hashed, "MASK 1,2", "\x04"))

    def test_camera_rights(self):
        with Unit() as self.unit:
            self.unit.stop()
            put(self.unit, {"source.shtml": b'<!--#echo var="ip_cam_url[0]"-->'})
            self.unit.start()
            owner = ["--digest", "-u", "owner:pass"]
            self.administrate(username="owner", password="pass", livecams="f" * 16, replaycams="f" * 16)
            self.administrate(*owner, username="two", password="pass", livecams=f"{2:016x}")
            self.administrate(*owner, username="guard", password="pass", livecams="f" * 16, replaycams=f"{2:016x}")
            self.administrate(*owner, username="clerk", password="pass", livecams="f", replaycams="f")
            login = ["--digest", "-u", "two:pass"]
            for query, expected in (("cam=2&fields=1", 200), ("cam=1&fields=1", 403), ("fields=1", 403),
                                    ("c%61m=3&fields=1", 403), ("seq=1&fields=1", 403)):
                self.assertEqual(self.status(*login, path=f"/display_pic.cgi?{query}"), expected, query)
            # Nothing that could lift the limit
            for path in ("/useradmin.cgi?realm=Web&username=all&password=pass&livecams=ffff",
                         "/useradmin.cgi?realm=Telnet&username=two&password=pass",
                         "/useradmin.cgi?realm=Web&user=owner&password=mine", "/useradmin.cgi?realm=Web&user=two&delete=1",
                         "/hdd0/video/DIR00000/VID00000.PAR", "/TEXT/text1.dat", "/vmd_cam1_1.jpg",
                         # and nothing that others would notice
                         "/set.frm?web_push_timeout=11", "/x.frm?button=1&web_push_timeout=11",
                         "/shutdown.cgi?restore=true", "/mci.cgi?command=M",
                         "/x.frm?cam_mode%5b0%5d=4&ip_cam_url%5b0%5d=127.0.0.1&ip_cam_number%5b0%5d=2",
                         "/async_record.cgi?cam=2", "/vparts.cgi?mode=reinitialise", "/vparts.cgi?mode=protect&realm=/hdd0/video",
                         "/vehiclelog.cgi?gps_name=a/a/a/x",
                         # nor who was here, and who was refused
                         "/eventlog.cgi?name=log", "/seclog.cgi?n_records=9",
                         # nor what programs have written down
                         "/sqlite.cgi?database=till.db&query=select+1",
                         # nor what would tell him which ports are open in the network
                         "/variable.cgi?slaveip=127.0.0.1&slaveport=23",
                         # or how to reach a camera without this unit
                         "/notify.cgi?svars=ip_cam_url",
                         # or as the unit that may show them all
                         "/notify.cgi?svars=ip_stream_locked_mac,ip_stream_locked_ip,ip_stream_remote_mac"):
                for user in "two", "guard", "clerk":  # who lacked a fifth camera, which was taken away
                    self.assertEqual(self.status("--digest", "-u", f"{user}:pass", path=path), 403, (user, path))
            log = curl(self.unit, "/eventlog.cgi?name=user-log&format=text&listlength=10000", *owner)[1]
            self.assertIn(b"realm=Web&user=two&delete=1", log)
            self.assertNotIn(b"web_push_timeout", log)  # which nobody has changed
            curl(self.unit, "/x.frm?ip_cam_url%5b0%5d=10.0.0.7/snap%3fpwd%3dsecret", *owner)
            for path in ("/variable.cgi?variable=ip_cam_url%5b0%5d", "/variable.cgi?varlist=ip_cam_url",
                         "/sys_var.cgi?variable=ip_cam_url", "/source.shtml"):
                self.assertEqual([b"secret" in curl(self.unit, path, *who)[1] for who in (login, owner)], [False, True], path)
            for path in ("/", "/style.css", "/vparts.cgi?mode=all&format=csv", "/webpages/missing.jpg"):
                self.assertIn(self.status(*login, path=path), (200, 404), path)
            self.assertEqual(self.administrate(*login, user="two", livecams="f" * 16), b"FAIL")
            self.assertEqual(self.administrate(*login, user="two", password="mine"), b"OK")
            self.assertNotEqual(self.status(*owner, path="/hdd0/video/DIR00000/VID00000.PAR"), 403)

    def test_a_viewer_never_becomes_the_owner(self):
        with Unit(*NO_CAMERAS) as self.unit:
            self.unit.stop()
            put(self.unit, {"etc/secwebuser.ini": b"[Web]\r\nobject=root\r\n[Yard]\r\nobject=yard/*\r\n",
                            "etc/users.ini": b"[Web]\r\nconnection_type=2\r\n[Yard]\r\nauth_type=1\r\n"})
            self.unit.start()
            owner = ["--digest", "-u", "owner:pass"]
            everything = {"livecams": "f" * 16, "replaycams": "f" * 16}
            those_there_are = {"livecams": f"{0xffffffff:016x}", "replaycams": f"{0xffffffff:016x}"}
            for realm in "Web", "Yard", "Telnet":
                for user, cameras in ("owner", everything), ("guard", those_there_are):
                    self.assertEqual(self.administrate(*owner, realm=realm, username=user, password="pass", **cameras), b"OK")
            for realm in "Web", "Yard":
                for change in {"delete": 1}, those_there_are:
                    self.assertEqual(self.administrate(*owner, realm=realm, user="owner", **change), b"FAIL", (realm, change))
            self.assertEqual(self.administrate(*owner, realm="Telnet", user="owner", delete=1), b"OK")  # there all may do all
            self.assertEqual(self.status("--digest", "-u", "guard:pass", path="/set.frm?web_push_timeout=11"), 403)
            for user in "guard", "owner":  # the last one of all leaves the unit to everybody
                self.assertEqual(self.administrate(*owner, user=user, delete=1), b"OK")
            self.assertEqual(self.status(), 200)

    def test_what_is_lost_opens_nothing(self):
        with Unit(*NO_CAMERAS) as self.unit:
            owner = ["--digest", "-u", "owner:pass"]
            self.administrate(username="owner", password="pass")
            self.unit.stop()
            for damaged in {"etc/secwebuser.ini": b""}, {"etc/users.ini": b"\xFF" * 512}, {"etc/users.ini": b"[till]\r\n"}:
                put(self.unit, damaged)
                self.unit.start()
                self.assertEqual((self.status(), self.status(*owner)), (401, 200), damaged)
                self.unit.stop()

    def test_no_file_lets_anybody_in(self):
        with Unit(*NO_CAMERAS) as self.unit:
            owner = ["--digest", "-u", "owner:pass"]

            def may(user, *commands):
                with ftplib.FTP() as client:
                    client.connect("127.0.0.1", self.unit.port(21), PATIENCE)
                    client.login(user, "pass")
                    try:
                        for command in commands:
                            client.storbinary(command, io.BytesIO(b"x")) if "STOR" in command else client.sendcmd(command)
                    except ftplib.error_perm as refusal:
                        self.assertIn("permission denied", str(refusal))
                        return False
                    return True

            def write(name, user="any"):
                return may(user, "STOR /" + name)

            secrets = "mdd0/ETC/USER.DB", "mdd0/etc/secwebuser.ini", "mdd0/etc/daemons.ini", "mdd0/frm_data/safevars.sfm"
            owners = ("mdd0/frame.js", "mdd0/STYLE.css", "mdd0/qnc/default.c", "hdd0/basic/system.bas", "mdd0/etc/routes.ini",
                      "hdd0/new.html", "hdd0/new.svg", "SAFE_UPD/mdd0/new.js.", "mdd0/unsent/1.txt",
                      "mdd0/new/userevents.ini", "hdd0/download.ini", "mdd0/sys_data/x", "x/../appdrive/style.css", "../appdrive/style.css",
                      "hdd0/video/vidctrl.dat", "mdd0/dbase/alarm.dbf", "W/text/text1.dat", "SAFE_UPD/mdd0/LOGS/log.txt",
                      "mdd0/Apps/Duvrel2/autorun.inf",  # which the unit would put onto drives with evidence
                      "mdd0/frame.js_UPD")  # which SAFE_UPD would put into its place
            for name in "mdd0/ETC/PROFILES", "mdd0/new.html":
                self.assertTrue(write(name), name)
            self.administrate(username="owner", password="pass", livecams="f" * 16)
            self.assertFalse(write("mdd0/other.html"))  # though everybody may write other files
            self.assertTrue(write("mdd0/other.txt"))
            for realm, user in ("FTP", "guest"), ("Admin+FTP", "owner"):
                self.assertEqual(self.administrate(*owner, realm=realm, username=user, password="pass"), b"OK")
            for name in secrets + owners:
                self.assertFalse(write(name, "guest"), name)
                self.assertFalse(may("guest", "DELE /" + name), name)
                self.assertFalse(may("guest", "RNFR /mdd0/other.txt", "RNTO /" + name), name)
            # Another unit's archive, in the folder where it puts one and in any other
            self.assertTrue(may("guest", "MKD dload", "MKD dload/events", "MKD /hdd0/Gate", "MKD /hdd0/Gate/video"))
            for folder in "mdd0/settings", "mdd0/unsent", "mdd0/dload", "mdd0/logs", "mdd0/dbase", "hdd0/video", "mdd0/Apps":
                self.assertFalse(may("guest", f"RNFR /{folder}", "RNTO /mdd0/old"), folder)
            self.assertTrue(may("guest", "SIZE /hdd0/video/vidctrl.dat"))
            for name in "mdd0/other.txt", "hdd0/Gate/video/VID00017.PAR":
                self.assertTrue(write(name, "guest"), name)
            self.assertEqual([name for name in secrets if write(name, "owner")], [])
            self.assertEqual([name for name in owners[:4] if not write(name, "owner")], [])

    def test_who_fills_the_card_is_sent_away(self):
        self.unit = Unit(*NO_CAMERAS)
        self.unit.disks[-1] = "{data}/card.img:16M"
        with self.unit, ftplib.FTP() as guest:
            owner = ["--digest", "-u", "owner:pass"]
            self.administrate(username="owner", password="pass")
            self.administrate(*owner, realm="FTP", username="guest", password="pass")
            guest.connect("127.0.0.1", self.unit.port(21), PATIENCE)
            guest.login("guest", "pass")
            for folder in "", "/nvd0/":  # there alarms wait when the card fails
                for size in 1 << 20, 1 << 16, 1:  # down to the last cluster
                    with self.assertRaises(ftplib.error_perm):
                        for number in range(10_000):
                            guest.storbinary(f"STOR {folder}{size}.{number}", io.BytesIO(bytes(size)))
            self.assertEqual(self.administrate(*owner, realm="FTP", user="guest", delete=1), b"OK")
            receive_all(guest.sock)
            self.unit.stop()
            for volume in CARD, "flash/nvd0.img":
                self.assertGreater(free_space(self.unit, volume), 1 << 19)  # of the megabyte that is the unit's own

    def test_a_file_of_unknown_kind_is_no_page(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.stop()
            put(unit, {"note.xhtml": PAGE.encode()})
            unit.start()
            self.assertIn(b"\r\nX-content-type-options: nosniff\r\n", raw(unit, b"GET /note.xhtml HTTP/1.0\r\n\r\n"))

    def test_who_guesses_waits(self):
        with Unit(*NO_CAMERAS, "--movable-time") as self.unit:
            owner = ["--digest", "-u", "owner:pass"]
            self.administrate(username="owner", password="pass")
            for _ in range(4):
                self.assertEqual(self.status("--digest", "-u", "owner:guess"), 401)
            start = time.monotonic()
            self.assertEqual(self.status("--digest", "-u", "owner:guess"), 401)
            self.assertGreater(time.monotonic() - start, 0.9)
            self.assertEqual(self.status(*owner), 200)
            seclog = lambda: self.unit.console("SECLOG -n 1000")
            self.assertEqual(seclog().count("Authentication fail"), 1)
            self.unit.control("time +61")
            self.assertTrue(becomes_true(lambda: "4 more of Foreign IP 127.0.0.1: GET Authentication fail" in seclog()))
            with self.unit.connect(21) as client:
                curl(self.unit, "/useradmin.cgi", "-d", "realm=FTP&username=op&password=pw&format=csv", *owner)
                client.sendall(b"USER op\r\nPASS x\r\n" * 3)
                self.assertEqual(receive_all(client).count(b"530 "), 3)

    def test_nobody_guesses_the_old_password(self):
        with Unit(*NO_CAMERAS) as self.unit:
            right, wrong = (hashlib.md5(f"ann:Telnet:{password}".encode()).hexdigest() for password in ("pass", "guess"))
            self.assertEqual(self.administrate(realm="Telnet", username="ann", password=right), b"OK")

            def change(source, old):
                connection = socket.create_connection((self.unit.address, self.unit.port(80)), PATIENCE, (source, 0))
                connection.sendall(f"GET /pwdchange.cgi?realm=Telnet&user=ann&oldpassword={old}&newpassword={right}"
                                   "&format=csv HTTP/1.0\r\n\r\n".encode())
                return connection

            def counts(source, guesses):
                """Whether the right one does, from where she has never been, among so many guesses at once"""
                with contextlib.ExitStack() as others:
                    for _ in range(guesses):
                        others.enter_context(change(source, wrong))
                    with change(source, right) as last:
                        return receive_all(last).endswith(b"OK")

            self.assertTrue(counts("127.0.0.2", 0))
            sources = (f"127.1.{number >> 8}.{number & 255}" for number in itertools.count())
            self.assertTrue(becomes_true(lambda: not counts(next(sources), 30)))

    def test_whose_account_ends_is_out(self):
        with Unit("--camera", "1=test:160x120", *NO_CAMERAS[2:]) as self.unit, contextlib.ExitStack() as open_ones:
            def look(*login):
                address = f"http://127.0.0.1:{self.unit.port(80)}/display_pic.cgi"
                pictures = open_ones.enter_context(subprocess.Popen(
                    ["curl", "-sN", "-m", str(PATIENCE), *login, address], stdout=subprocess.PIPE))
                self.assertTrue(pictures.stdout.read(10000))
                return pictures

            def open_console(*login):
                console = open_ones.enter_context(self.unit.connect(23))
                console.sendall("".join(f"{word}\r\n" for word in (*login, "MASK 1,2")).encode())
                receive_until(console, b"Input 1,2")
                return console

            def open_files(user):
                files = open_ones.enter_context(contextlib.closing(ftplib.FTP()))
                files.connect("127.0.0.1", self.unit.port(21), PATIENCE)
                files.login(user, "pass")
                return files

            def ends(pictures):
                while pictures.stdout.read1():
                    pass
                return pictures.wait() != 28  # by its own limit

            def goes_on(console):
                console.sendall(b"MASK 3,4\r\n")
                return receive_until(console, b"Input 3,4")

            self.unit.console("copy /mdd0/index.html /mdd0/plan")
            pictures, console, files = look(), open_console(), open_files("anybody")
            owner = ["--digest", "-u", "owner:pass"]
            all_cameras = {"livecams": "f" * 16, "replaycams": "f" * 16}
            self.administrate(username="owner", password="pass", **all_cameras)
            self.assertTrue(ends(pictures))  # who came in while nobody had an account
            goes_on(console)
            self.administrate(*owner, realm="Telnet", username="operator", password="pass")
            receive_all(console)
            self.assertEqual(files.pwd(), "/mdd0")
            self.administrate(*owner, realm="FTP", username="guest", password="pass")
            receive_all(files.sock)

            viewer = ["--digest", "-u", "viewer:pass"]
            for realm, user in ("Web", "viewer"), ("Web", "operator"), ("Telnet", "viewer"):
                self.administrate(*owner, realm=realm, username=user, password="pass", **all_cameras)
            self.administrate(*owner, realm="Admin+FTP", username="guest", password="not this one")
            pictures, console, files = look(*viewer), open_console("operator", "pass"), open_files("guest")
            other_pictures, other_console = look(*owner), open_console("viewer", "pass")
            upload = open_ones.enter_context(files.transfercmd("STOR /mdd0/plan"))
            upload.sendall(b"half")
            # What changes nothing, and others of the same name
            self.assertEqual(self.administrate(*owner, user="viewer", password="pass", **all_cameras), b"OK")
            self.assertEqual(self.administrate(*owner, realm="Telnet", user="operator", password="pass"), b"OK")
            self.assertEqual(self.administrate(*owner, user="operator", delete=1), b"OK")
            self.assertEqual(self.administrate(*owner, realm="Admin+FTP", user="guest", delete=1), b"OK")
            for number in range(12):  # and who comes after him, where he was served before
                self.administrate(*viewer, realm="Telnet", username=f"colleague{number}", password="pass")
            newcomer = open_ones.enter_context(self.unit.connect(23))
            receive_until(newcomer, b"Username: ")
            self.assertTrue(pictures.stdout.read(100000))
            goes_on(console)
            self.assertEqual(select.select([files.sock], [], [], 0)[0], [])  # no word of an end

            self.assertEqual(self.administrate(*owner, realm="web", user="viewer", delete=1), b"OK")
            self.assertEqual(self.administrate(*owner, realm="Telnet", user="operator", delete=1), b"OK")
            self.assertEqual(self.administrate(*owner, realm="FTP", user="guest", password="other"), b"OK")
            self.assertTrue(ends(pictures))
            receive_all(console)
            receive_all(files.sock)
            self.assertTrue(other_pictures.stdout.read(100000))
            other_console.sendall(b"type /mdd0/plan\r\nMASK 3,4\r\n")
            self.assertNotIn(b"half", receive_until(other_console, b"Input 3,4"))
            newcomer.sendall(b"viewer\r\n")
            receive_until(newcomer, b"Password: ")

    def test_whose_account_ends_is_out_at_the_serial_line(self):
        with Unit(*NO_CAMERAS) as self.unit:
            console = SerialConsole(self.unit)
            console.say(b"+", b"> ", again=True)
            self.administrate(realm="Serial", username="ann", password="pass")
            console.say(b"", b"exit serial command parser")  # who came in without an account
            console.say(b"+", b"Username: ", again=True)
            console.say(b"\b\b\bann\r", b"Password: ")  # a "+" may have come too late
            console.say(b"pass\r", b"To exit type")
            self.administrate(realm="Serial", username="bob", password="pass")
            self.administrate(realm="Serial", user="bob", delete=1)
            console.say(b"mask 1,2\r", b"Input 1,2")
            console.say(b"mdm_lights com3\r", b"CTS")  # until a key is pressed
            self.administrate(realm="Serial", user="ann", password="other")
            console.say(b"", b"exit serial command parser")

    def test_a_foreign_name_shows_nothing(self):
        with Unit() as self.unit:
            for path in ("/", "/display_pic.cgi?cam=1&fields=1", "/variable.cgi?variable=site_id"):
                status, text = curl(self.unit, path, "-H", "Host: evil.example")
                self.assertEqual(status, 403)
                self.assertIn(f"http://127.0.0.1:{self.unit.port(80)}/".encode(), text)
            self.assertIn(b"frame-ancestors 'self'", raw(self.unit, b"GET / HTTP/1.0\r\n\r\n"))
            for ports in ("80,443,23", "21," * 25 + "25", "10000," * 21 + "25"):  # no way in, or more than it holds
                self.assertEqual(self.status(path="/x.frm?blocked_net_services=" + ports), 400)
            self.assertEqual(self.status(path="/x.frm?blocked_net_services=80,443"), 200)

    def test_a_change_that_cannot_be_kept_is_refused(self):
        with Unit(*NO_CAMERAS) as self.unit:
            owner = ["--digest", "-u", "owner:pass"]
            self.administrate(username="owner", password="pass", livecams="f" * 16, replaycams="f" * 16)
            self.unit.stop()
            put(self.unit, {"full.bin": bytes(free_space(self.unit))})
            self.unit.start()
            for change in {"username": "guest", "password": "pass"}, {"user": "guest", "delete": 1}:
                self.assertEqual(self.administrate(*owner, **change), b"OK", change)  # there is always room for accounts
            self.unit.control(f"disk card fail-write {2**31 - 1}")
            self.assertEqual(self.administrate(*owner, user="owner", password="other"), b"FAIL")
            self.assertEqual(self.status(*owner), 200)

    def test_nobody_takes_all_places_of_listeners(self):
        with Unit(*NO_CAMERAS) as unit, contextlib.ExitStack() as open_ones:
            def listen(address):
                listener = open_ones.enter_context(
                    socket.create_connection((unit.address, unit.port(80)), PATIENCE, (address, 0)))
                listener.sendall(b"GET /notify.cgi?svars=workgroup HTTP/1.0\r\n\r\n")
                return listener

            for _ in range(100):
                receive_until(listen("127.0.0.2"), b"workgroup=")
            self.assertIn(b" 503 ", receive_all(listen("127.0.0.2")))
            receive_until(listen("127.0.0.1"), b"workgroup=")

    def test_an_open_unit_says_so(self):
        with Unit(*NO_CAMERAS, "--bind", "0.0.0.0") as self.unit:
            self.unit.wait_line("Open to everybody on the network: web pages, console and files")
            self.assertIn("OPEN TO EVERYBODY", self.unit.console())
            state = "/variable.cgi?variable=open_to_all"
            self.assertEqual(curl(self.unit, state)[1], b"web pages, console and files")
            self.administrate(username="owner", password="pass")
            self.assertEqual(curl(self.unit, state, "--digest", "-u", "owner:pass")[1], b"console and files")

    def test_realms_guard_their_files_however_written(self):
        with Unit(*NO_CAMERAS) as self.unit:
            self.unit.stop()
            subprocess.run(["mmd", "-i", f"{self.unit.data}/card.img@@{CARD_VOLUME}", "::/secret"], check=True)
            put(self.unit, {"secret/plan.txt": b"plan",
                            "etc/secwebuser.ini": b"[Web]\r\nobject=secret/*\r\nobject=useradmin.cgi\r\nlive_cams=1-4\r\n",
                            "ETC/USERS.INI": b"[Web]\r\nconnection_type=2\r\nadmin=secret99\r\n"})
            self.unit.start()
            for path, expected in {
                "/": 200, "/secret/plan.txt": 401, "/x/../SECRET/plan.txt": 401, "/mdd0/secret/plan.txt": 401,
                "//secret%5cplan.txt": 401, "/webdrive/../secret/./plan.txt": 401, "/secret./plan.txt": 401,
            }.items():
                self.assertEqual(self.status(path=path), expected, path)
            login = ["--digest", "-u", "admin:secret99"]
            self.assertEqual(self.status(*login, path="/secret/plan.txt"), 200)
            self.assertEqual(self.administrate(*login, username="two", password="x", livecams="ff"), b"OK")


if __name__ == "__main__":
    unittest.main()
