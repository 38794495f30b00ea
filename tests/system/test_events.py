"""The event database: found over the web, by those who may, and after any end of the unit."""

import http.client
import itertools
import os
import random
import shutil
import threading
import time
import unittest
import urllib.parse

from test_web import curl
from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true

ROUNDS = int(os.environ.get("KILL_ROUNDS", "3"))


def listed(unit, query="", *options):
    """The events that the unit lists, each as (camera, text, type)."""
    status, body = curl(unit, f"/events.cgi?format=csv&listlength=100000&{query}", *options)
    assert status == 200, status
    lines = [line.split(", ") for line in body.decode().splitlines()]
    return [(int(line[1]), urllib.parse.unquote(line[2]), int(line[8])) for line in lines]


class Events(unittest.TestCase):
    def test_are_added_renamed_and_found(self):
        with Unit() as unit:  # whose own cameras may have events meanwhile
            text = 'a,"b\\\r\n<c> 100%'
            added = curl(unit, f"/eventadd.cgi?event_name={urllib.parse.quote(text)}&camera=10")
            query = "event_name=Door&camera=11&type=1&start_time=1000&duration=5&offset=3"
            self.assertEqual(curl(unit, f"/eventadd.cgi?{query}")[0], 200)
            self.assertEqual(added[0], 200)
            shown = (10, 'a,"b\\  <c> 100%', 128)
            door = (11, "Door", 1)
            startup = (0, "System Startup", 8)
            self.assertTrue(becomes_true(lambda: startup in listed(unit)))
            for query, expected in (
                    ("cammask=200", [shown]), ("almmask=400", [door]), ("vmdmask=ff00", []), ("usermask=600", [shown]),
                    ("almmask=ff00&usermask=ff00", [shown, door]), ("time=1000&range=1", [door]), ("time=1001&cammask=400", []),
                    ("text=dOO", [door]), ("sysmask=200", []), ("sysmask=1&report_no_cam=1&text=Startup", [startup])):
                self.assertEqual(listed(unit, query), expected, query)
            self.assertTrue(curl(unit, "/events.cgi?format=csv&almmask=400")[1].endswith(b", 0, 1, 5, 3, 4, 0\n"))
            script = curl(unit, "/events.cgi?usermask=200")[1]
            self.assertIn(rb'"a,\x22b\x5C  \x3Cc> 100%"', script)
            self.assertEqual(curl(unit, f"/eventmod.cgi?event_id={int(added[1])}&event_name=Gate&event_type=1")[0], 200)
            self.assertEqual(curl(unit, "/eventmod.cgi?event_id=9999")[0], 404)
            self.assertEqual(listed(unit, "cammask=200"), [(10, "Gate", 1)])

    def test_an_account_sees_those_of_its_cameras(self):
        with Unit() as unit:
            owner = ["--digest", "-u", "owner:pass"]
            guest = ["--digest", "-u", "guest:pass"]
            for options, account in (([], f"username=owner&password=pass&livecams={'f' * 16}&replaycams={'f' * 16}"),
                                     (owner, f"username=guest&password=pass&livecams={2:016x}")):
                curl(unit, "/useradmin.cgi", "-d", account + "&realm=Web&format=csv", *options)
            for camera in (1, 2):
                self.assertEqual(curl(unit, f"/eventadd.cgi?event_name=x&camera={camera}", *owner)[0], 200)
            self.assertEqual(listed(unit, "usermask=ff", *owner), [(1, "x", 128), (2, "x", 128)])
            seen = [event for event in listed(unit, "", *guest) if "Camera" not in event[1]]  # one may fail meanwhile
            self.assertEqual(seen, [(2, "x", 128)])
            for path in ("/eventadd.cgi?event_name=x&camera=2", "/eventmod.cgi?event_id=1&event_name=x",
                         "/set.frm?dbase_reset=0", "/set.frm?dbase_file=etc/users.ini",
                         "/eventlog.cgi?name=log", "/seclog.cgi?format=text", "/hdd0/dbase/alarm.dbf", "/mdd0/logs/log.txt"):
                self.assertEqual(curl(unit, path, *guest)[0], 403, path)

    def test_go_with_their_pictures(self):
        with Unit("--movable-time") as unit:
            self.assertTrue(becomes_true(lambda: curl(unit, "/vparts.cgi?format=csv")[1]))
            for when in ("1000", "2147483647"):
                self.assertEqual(curl(unit, f"/eventadd.cgi?event_name={when}&start_time={when}")[0], 200)
            unit.console("svars dbase_do_cleanup 1")
            self.assertTrue(becomes_true(lambda: not listed(unit, "range=1000")))
            self.assertIn((0, "System Startup", 8), listed(unit))
            self.assertIn((0, "2147483647", 128), listed(unit))

    def test_outlive_a_disk_that_is_replaced(self):
        """With the log of users they are the only trace of its time, until the new recordings grow too old, too."""
        with Unit(*NO_CAMERAS) as shop, Unit("--movable-time") as unit:
            recorded = lambda: curl(unit, "/vparts.cgi?format=csv")[1]
            is_listed = lambda: "Thief" in [name for _, name, _ in listed(unit)]
            log_of = lambda date: f"/mdd0/logs/user-log-{date}.txt"
            has_log_of = lambda date: curl(unit, log_of(date))[0] == 200
            today = time.strftime("%Y-%m-%d", time.gmtime())

            def tidies_logs():  # with a line of a new day, once it knows what is recorded
                unit.console("svars user_logging_enable 0", "svars user_logging_enable 1")
                return not has_log_of("2001-01-01")

            for name in "Thief", "Later":  # the latest one always stays
                self.assertEqual(curl(unit, f"/eventadd.cgi?event_name={name}")[0], 200)
            unit.console("svars user_logging_enable 1")
            self.assertTrue(becomes_true(lambda: recorded() and has_log_of(today)))
            unit.control("time +864000")
            unit.control("disk 0 remove")
            self.assertTrue(becomes_true(lambda: not recorded()))
            shop.stop()
            shutil.copy(f"{shop.data}/disk0.img", f"{unit.data}/disk0.img")
            unit.control("disk 0 insert")
            self.assertTrue(becomes_true(recorded))
            unit.console(f"copy /mdd0/index.html {log_of('2001-01-01')}")
            self.assertTrue(has_log_of("2001-01-01"))
            self.assertTrue(becomes_true(tidies_logs))
            self.assertTrue(has_log_of(today))

            unit.control("time +86400")  # a night lies in it
            self.assertTrue(becomes_true(lambda: recorded().count(b"VID") > 1))
            self.assertTrue(is_listed())
            unit.console("svars unprotected_video_age 3600")
            unit.control("time +86400")
            self.assertTrue(becomes_true(lambda: not is_listed()))

    def test_a_camera_fails(self):
        """The third time within an hour it is left out for an hour, but not forgotten."""
        with Unit("--movable-time") as unit:
            for times in (1, 2):
                unit.control("camera 2 none")
                self.assertTrue(becomes_true(lambda: listed(unit).count((2, "Camera fail", 8)) == times))
                self.assertTrue(becomes_true(lambda: "line 2: Camera fail: 2\nbuzzer off" in unit.control("panel")))
                unit.control("camera 2 test")
                self.assertTrue(becomes_true(lambda: listed(unit).count((2, "Camera Restored", 8)) == times))
                self.assertTrue(becomes_true(lambda: "fault open" in unit.control("panel")))
            unit.control("camera 2 none")
            self.assertTrue(becomes_true(lambda: "Camera fail: 2" in unit.control("panel")))
            self.assertEqual(listed(unit).count((2, "Camera fail", 8)), 2)
            unit.control("time +3700")
            self.assertTrue(becomes_true(lambda: listed(unit).count((2, "Camera fail", 8)) == 3))

    def test_get_the_room_that_was_asked_for_at_the_next_start(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.console("svars dbase_max 5000")
            for _ in range(50):
                self.assertEqual(unit.get("/eventadd.cgi?event_name=x")[0], 200)
            unit.stop()
            unit.start()
            self.assertEqual(unit.get("/variable.cgi?variable=dbase_max")[2], b"4996")
            self.assertEqual([text for _, text, _ in listed(unit)].count("x"), 50)  # also those of the last moment

    def test_survive_kills(self):
        """Those older than a second are there again, while more and more of them make the database grow."""
        unit = Unit()
        told = {}  # the identifiers of a round, and when they were told

        def report(camera):
            connection = http.client.HTTPConnection("127.0.0.1", unit.port(80), timeout=PATIENCE)
            try:
                while True:
                    connection.request("GET", f"/eventadd.cgi?event_name=x&camera={camera}")
                    told[int(connection.getresponse().read())] = time.monotonic()
                    connection.close()
            except (OSError, http.client.HTTPException, ValueError):
                pass  # it was killed

        numbers = itertools.count()

        def keeps_them():  # a busy machine may be late to write them
            told.clear()
            camera = next(numbers) % 64 + 1
            reporters = [threading.Thread(target=report, args=(camera,)) for _ in range(4)]
            for reporter in reporters:
                reporter.start()
            time.sleep(random.uniform(1.2, 1.8))
            killed = time.monotonic()
            unit.kill()
            for reporter in reporters:
                reporter.join()
            unit.start()
            query = f"/events.cgi?format=csv&listlength=100000&cammask={1 << (camera - 1):x}"
            found = [int(line.split(", ")[5]) for line in curl(unit, query)[1].decode().splitlines()]
            self.assertEqual(found, sorted(set(found)))
            self.assertEqual(listed(unit, "listlength=1")[0][1], "Database Init")
            unit.stop()
            unit.start()
            return not {event for event, when in told.items() if when < killed - 1} - set(found)

        with unit:
            for _ in range(ROUNDS):
                self.assertTrue(becomes_true(keeps_them))


if __name__ == "__main__":
    unittest.main()
