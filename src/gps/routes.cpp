#include "gps/routes.h"

#include "base/number.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "os/log.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <map>
#include <optional>

namespace {

constexpr size_t MOST_ROUTES = 100;
constexpr size_t LONGEST_NAME = 31;

std::string name_of(std::string_view text) {
    return std::string(str_trimmed(text).substr(0, LONGEST_NAME));
}

double real(std::string_view text) {
    const double value = std::strtod(std::string(text).c_str(), nullptr);
    return std::isfinite(value) ? value : 0;
}

// "48 7.038 N"
double minutes_from_text(const std::string& text) {
    int degrees = 0;
    float minutes = 0;
    char letter = 0;
    std::sscanf(text.c_str(), "%d %f %c", &degrees, &minutes, &letter);
    return gps_coord_minutes(degrees * 100.0 + double(minutes), letter);
}

// Files of waypoints

using waypoints = std::map<std::string, gps_point>;

struct waypoint_reader {
    waypoints& known; // of all files
    const int number; // of the wanted route
    const double radius;

    bool has_routes = false; // one has begun, and waypoints are points of routes now
    bool in_route = false;
    gps_route_t route = {};

    bool take_line(std::string_view line); // false: the file ends here

  private:
    bool take_waypoint(const std::vector<std::string_view>& fields);
    bool take_route(const std::vector<std::string_view>& fields);
    bool refuse(std::string_view what, const char* why);
};

bool waypoint_reader::refuse(std::string_view what, const char* why) {
    log_printf(LOG_DEBUG, "GPS: %s %s not supported\n", std::string(what).c_str(), why);
    route.zones.clear();
    return false;
}

bool waypoint_reader::take_line(std::string_view line) {
    const char kind = line.empty() ? '\0' : line[0];
    if (kind == 'M' && line.find("WGS 84") == line.npos) {
        return refuse(str_trimmed(line.substr(1)), "datum");
    }
    if (kind == 'U') {
        line.remove_prefix(1);
        for (const std::string_view wanted : {"LAT", "LON", "DEG"}) {
            if (const std::string_view word = str_take_word(line); word != wanted) {
                return refuse(word, "co-ordinates");
            }
        }
    }
    return kind == 'W' ? take_waypoint(str_split(line, ","))
                       : kind != 'R' || take_route(str_split(line, ","));
}

bool waypoint_reader::take_waypoint(const std::vector<std::string_view>& fields) {
    const std::string name = fields.size() > 1 ? name_of(fields[1]) : "";
    if (!has_routes) {
        if (fields.size() > 3) {
            known.try_emplace(name, gps_point{real(fields[2]) * 60, real(fields[3]) * 60});
        }
        return true;
    }
    const auto point = known.find(name);
    if (!in_route || point == known.end()) {
        if (in_route && !route.zones.empty()) {
            log_printf(LOG_DEBUG, "GPS: continuation waypoint (%s) not found\n", name.c_str());
        }
        return true;
    }
    if (!route.zones.empty()) {
        gps_zone_t& last = route.zones.back();
        last.ends.push_back(point->second);
        last.name = name_of(last.name + name);
    }
    route.zones.push_back({name_of(name + "_"), radius, {point->second}});
    return true;
}

bool waypoint_reader::take_route(const std::vector<std::string_view>& fields) {
    if (!route.zones.empty()) {
        return false;
    }
    has_routes = true;
    in_route = fields.size() > 1 && leading_number(fields[1]) == number;
    if (in_route) {
        log_printf(LOG_DEBUG, "GPS: add route %d from list\n", number);
        route.title = fields.size() > 2 ? name_of(fields[2]) : "";
    }
    return true;
}

std::optional<gps_route_t> read_waypoint_file(const std::string& file, int number, double radius,
                                              waypoints& known) {
    std::string text;
    if (!read_whole_file(("/appdrive/etc/" + file).c_str(), text)) {
        log_printf(LOG_DEBUG, "GPS: No config file <%s>\n", file.c_str());
        return {};
    }
    waypoint_reader reader{known, number, radius};
    for (std::string_view line : str_split(text, "\n")) {
        if (line.ends_with('\r')) {
            line.remove_suffix(1);
        }
        if (!reader.take_line(line)) {
            break;
        }
    }
    return reader.route.zones.empty() ? std::nullopt : std::optional(reader.route);
}

// The settings file

void take_zone_line(const section_line& line, gps_route_t& route, double usual_radius) {
    if (line.has("zone")) {
        std::string_view value = line.value;
        route.zones.push_back({name_of(str_take_word(value)), usual_radius, {}});
        log_printf(LOG_DEBUG, "GPS: new zone %s in route %s\n", route.zones.back().name.c_str(),
                   route.title.c_str());
        return;
    }
    if (route.zones.empty()) {
        return;
    }
    gps_zone_t& zone = route.zones.back();
    if (line.has("radius")) {
        zone.radius = real(line.value);
        return;
    }
    constexpr std::pair<const char*, double gps_point::*> coordinates[] = {{"_lat", &gps_point::latitude},
                                                                           {"_long", &gps_point::longitude}};
    for (size_t end = 0; end < 2; ++end) {
        for (const auto& [suffix, coordinate] : coordinates) {
            if (line.has((end == 0 ? "p1" : "p2") + std::string(suffix))) {
                zone.ends.resize(std::max(zone.ends.size(), end + 1));
                zone.ends[end].*coordinate = minutes_from_text(line.value);
            }
        }
    }
}

} // namespace

double gps_distance_between(gps_point a, gps_point b) {
    return std::hypot(a.latitude - b.latitude, a.longitude - b.longitude);
}

double gps_zone_t::distance_to(gps_point place) const {
    if (ends.empty()) {
        return std::numeric_limits<double>::infinity();
    }
    const gps_point from = ends.front();
    const gps_point along = {ends.back().latitude - from.latitude, ends.back().longitude - from.longitude};
    const double length = std::hypot(along.latitude, along.longitude);
    if (length == 0) {
        return gps_distance_between(from, place);
    }
    const double passed = ((place.latitude - from.latitude) * along.latitude +
                           (place.longitude - from.longitude) * along.longitude) /
                          (length * length);
    const double nearest = std::clamp(passed, 0.0, 1.0);
    return gps_distance_between(
        place, {from.latitude + nearest * along.latitude, from.longitude + nearest * along.longitude});
}

const gps_zone_t* gps_find_zone(const gps_route_t& route, gps_point place) {
    const gps_zone_t* best = nullptr;
    double least = 0;
    for (const gps_zone_t& zone : route.zones) {
        const double distance = zone.distance_to(place);
        if (distance < zone.radius && (!best || distance < least)) {
            best = &zone;
            least = distance;
        }
    }
    return best;
}

std::vector<gps_route_t> gps_read_routes(double usual_radius) {
    std::vector<gps_route_t> routes;
    std::vector<text_section> sections;
    if (!read_section_file("/appdrive/etc/routes.ini", sections)) {
        log_printf(LOG_DEBUG, "GPS: No config file /appdrive/etc/routes.ini\n");
        return routes;
    }
    waypoints known;
    gps_route_t* titled = nullptr; // zones behind a file's route go on with this one
    routes.reserve(MOST_ROUTES);
    for (const text_section& section : sections) {
        if (!section.name.empty() && routes.size() == MOST_ROUTES) {
            log_printf(LOG_DEBUG, "GPS: max routes exceeded\n");
            break;
        }
        const size_t comma = section.name.find(',');
        if (comma != section.name.npos) {
            const int number = leading_number(std::string_view(section.name).substr(comma + 1)).value_or(-1);
            const auto route =
                read_waypoint_file(std::string(str_trimmed(std::string_view(section.name).substr(0, comma))),
                                   number, usual_radius, known);
            if (route) {
                routes.push_back(*route);
            }
        } else if (!section.name.empty()) {
            titled = &routes.emplace_back(gps_route_t{name_of(section.name), {}});
        }
        for (const section_line& line : section.lines) {
            if (titled && !line.key.empty()) {
                take_zone_line(line, *titled, usual_radius);
            }
        }
    }
    log_printf(LOG_DEBUG, "GPS: found %d GPS routes\n", int(routes.size()));
    return routes;
}
