#pragma once

// Routes that a vehicle may follow: up to 100 chains of zones, each a straight line with a width. They stand
// in "etc/routes.ini" of the application drive, and in files of waypoints that it names.

#include "gps/nmea.h"

#include <string>
#include <string_view>
#include <vector>

struct gps_point { // in minutes of arc, which are taken for even
    double latitude = 0;
    double longitude = 0;
};
double gps_distance_between(gps_point a, gps_point b);

struct gps_zone_t {
    std::string name;
    double radius = 0;
    std::vector<gps_point> ends; // none, one or two

    double distance_to(gps_point place) const; // to the line between its ends
};

struct gps_route_t {
    std::string title = "Undefined";
    std::vector<gps_zone_t> zones;
};

const gps_zone_t* gps_find_zone(const gps_route_t& route, gps_point place); // the nearest it is in, or null

std::vector<gps_route_t> gps_read_routes(double usual_radius); // from the files
