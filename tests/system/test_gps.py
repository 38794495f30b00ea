"""A GPS receiver at a serial port: its position is shown, followed along a route and recorded, and sets the clock."""

import re
import unittest

from unit import Unit, becomes_true, put

ROUTES = b"""# two ways
[Harbour]
zone = Z1
 p1_lat = 48 0.0 N
 p1_long = 11 0.0 E
 p2_lat = 48 10.0 N
 p2_long = 11 10.0 E
 radius = 1

[list.wpt, 2]
"""
WAYPOINTS = (b"M E WGS 84 100\nU  LAT LON DEG\nW,A,48.0,11.0,,,first\nW,B,48.5,11.5\n"
             b"R,1,Other\nW,B\nR,2,Second\nW,A\nW,X\nW,B")
IN_ZONE = "$GPRMC,120000,A,4805.000,N,01105.000,E,10.0,045.0,010124,,*24"
OUT_OF_ZONE = "$GPRMC,120001,A,4755.000,N,01055.000,E,10.0,045.0,010124,,*2B"
FAR_DATE = "$GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W*6A"
NO_FIX = "$GPRMC,123519,V,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W*7D"
NOON = 1704110400


class Gps(unittest.TestCase):
    def value(self, name):
        return self.unit.get(f"/variable.cgi?variable={name}")[2].decode()

    def expect(self, **values):
        for name, value in values.items():
            name = re.sub(r"_at(\d)$", r"[\1]", name)
            self.assertTrue(becomes_true(lambda: self.value(name) == value), f"{name} is {self.value(name)}")

    def says(self, line, variable, value):
        """The receiver repeats it until the unit shows this."""
        def shown():
            self.receiver.write(line.encode() + b"\r\n")
            return self.value(variable) == value
        self.assertTrue(becomes_true(shown), f"{variable} is {self.value(variable)}")

    def test_follows_the_receiver(self):
        self.unit = self.enterContext(Unit())
        settings = {"features": 1, "gps_enable": 8, "gps_create_track": 1, "gps_trk_period": 1,
                    "gps_update_frequency": 1}
        self.unit.console(*(f"svars {name} {value}" for name, value in settings.items()))
        self.assertEqual(self.value("gps_nav_warning_string"), "6:GPS DISABLED")
        self.unit.stop()
        put(self.unit, {"etc/routes.ini": ROUTES, "etc/list.wpt": WAYPOINTS})
        self.unit.start()
        self.receiver = self.enterContext(open(f"{self.unit.data}/serial/com9", "wb", buffering=0))

        self.says(IN_ZONE, "gps_zone", "Z1")
        self.expect(gps_nav_warning_string="0:OK", gps_latitude_at0="48:05:00.00N", gps_time="01/01/24 12:00:00",
                    rt_title_at1="Second")
        self.says(OUT_OF_ZONE, "gps_zone", "")
        self.assertTrue(becomes_true(
            lambda: b"Lat: 47:55:00.00N\n" in self.unit.get("/display_pic.cgi?cam=1&fields=1")[2]))
        first = int(self.value("gps_string_read_time[0]"))

        def has_driven_on():
            self.receiver.write(OUT_OF_ZONE.encode() + b"\r\n")
            return int(self.value("gps_string_read_time[0]")) > first + 2  # the clock isn't set back unasked
        self.assertTrue(becomes_true(has_driven_on))
        self.says(IN_ZONE, "gps_zone", "Z1")
        self.assertTrue(becomes_true(lambda: b"ONTRACK:Z1" in self.unit.get("/events.cgi?format=csv")[2]))
        events = self.unit.get("/events.cgi?format=csv")[2]
        self.assertIn(b" ZONE:Z1", events)
        self.assertEqual(events.count(b"OFFTRACK:Z1"), 1)

        self.unit.console("svars gps_update_frequency_syncback 1")

        def clock_is_set():
            self.receiver.write(IN_ZONE.encode() + b"\r\n")
            return NOON <= int(self.value("current_julian")) < NOON + 1000
        self.assertTrue(becomes_true(clock_is_set))

        def recorded():
            self.receiver.write(IN_ZONE.encode() + b"\r\n")
            return int(self.unit.get(f"/vehiclelog.cgi?gps_name=trip/1.txt&time={NOON - 60}")[2]) > 1
        self.assertTrue(becomes_true(recorded))
        track = self.unit.console("type /datadrive/data/trip/1.txt")
        self.assertIn("F,Latitude,Longitude,Date,Time,S,knots,feet,time", track)
        self.assertIn("T,48.083333,11.083333,01/01/2024,12:00:", track)
        self.assertIn(",1,Start track", track)
        self.assertEqual(self.unit.get("/vehiclelog.cgi?gps_name=..%2Fx.txt")[0], 400)

        self.says(FAR_DATE, "gps_time", "23/03/94 12:35:19")
        self.expect(gps_julian=str(2 ** 32 - 1))  # which the clock doesn't follow
        self.says("nonsense", "gps_nav_warning_string", "7:BAD INPUT DATA")
        self.says(NO_FIX, "gps_time", "No fix")
        self.expect(gps_latitude_at1="48:07:02.28N")


if __name__ == "__main__":
    unittest.main()
