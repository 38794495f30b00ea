#include "gps/routetracking.h"

#include "base/format.h"
#include "base/text.h"
#include "gps/gps.h"
#include "gps/routes.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"
#include "reports/sms.h"
#include "sysvars/shared.h"
#include "unit/eeprom.h"
#include "unit/events.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

namespace {

enum wanted_report : uint32_t { REPORT_DISTANCE = 0x2, REPORT_ROUTE = 0x4, ROUTE_EVENTS = 0x8 };
constexpr int MOST_ROUTES = 100;
constexpr auto DISTANCE_PAUSE = std::chrono::seconds(60);

std::atomic<uint32_t> gps_enable, gps_period, report_distance, off_track_pause;
std::atomic<int32_t> followed_route, usual_radius;
sv_text<32, MOST_ROUTES> titles;
std::atomic<int32_t> routes_found;
std::atomic<double> since_report = 0;

// The receiver's thread alone
std::vector<gps_route_t> routes;
std::string followed_title;
std::string last_zone;
bool off_track = false;
os_clock::time_point off_track_report;
std::optional<gps_point> last_place;
double total_distance = 0;
os_clock::time_point next_distance_report;

std::string harmless(std::string text) {
    std::ranges::replace_if(
        text, [](char c) { return is_control(c) || c == ',' || c == '&' || c == '"'; }, ' ');
    return text;
}

void send_report(const char* event, const gps_fix& fix, const std::string& zone) {
    const gps_rmc_t& record = fix.record;
    const int32_t now = time_current_secs();
    const std::string site = harmless(safe_get_site_id());
    const char north = char(record.latitude_heading), east = char(record.longitude_heading);
    std::string text;
    if (sms_for_people()) {
        text = strprintf("%s, %s, %s %s, %s, %s, %.1f, %.1f, %s, %.1f", event, site.c_str(),
                         local_time_text(now, "%c").c_str(), utc_offset_text().c_str(),
                         gps_latitude_text(fix.latitude, north).c_str(),
                         gps_longitude_text(fix.longitude, east).c_str(), double(record.speed),
                         double(record.course), harmless(zone).c_str(), since_report.load());
    } else {
        text = strprintf("%s?%s&%d&%f&%f&%.1f&%.1f&%s&%.1f", event, site.c_str(), now + safe_get_utc_offset(),
                         gps_parse_coord(fix.latitude, north), gps_parse_coord(fix.longitude, east),
                         double(record.speed), double(record.course), harmless(zone).c_str(),
                         since_report.load());
    }
    sms_send(text);
    since_report = 0;
}

void tell(const char* event, const char* title, const gps_fix& fix, const std::string& zone) {
    if (gps_enable & REPORT_ROUTE) {
        send_report(event, fix, zone);
    }
    if (gps_enable & ROUTE_EVENTS && title) {
        event_entry entry{};
        entry.type = EVENT_GPS;
        entry.status = EVENT_CLOSED;
        set_field(entry.text, std::string(title) + ":" + harmless(zone));
        dbase_add_entry(entry);
    }
}

void in_zone(const gps_zone_t& zone, const gps_route_t& route, const gps_fix& fix) {
    if (gps_zone() != zone.name) {
        log_printf(LOG_DEBUG, "GPS_DRV: zone change, entered zone %s, exited zone %s, route %s\n",
                   zone.name.c_str(), gps_zone().c_str(), route.title.c_str());
        tell("ZONECHG", "ZONE", fix, zone.name);
    }
    gps_set_zone(zone.name);
    last_zone = zone.name;
    if (std::exchange(off_track, false)) {
        log_printf(LOG_DEBUG, "GPS_DRV: on track, zone %s, route %s\n", zone.name.c_str(),
                   route.title.c_str());
        tell("ONTRACK", "ONTRACK", fix, zone.name);
    }
}

// Messages are repeated, the event isn't.
void out_of_zones(const gps_route_t& route, const gps_fix& fix) {
    gps_set_zone("");
    const auto now = os_clock::now();
    const bool is_due =
        off_track_pause != 0 && now - off_track_report > std::chrono::seconds(off_track_pause);
    const bool is_new = !std::exchange(off_track, true);
    if (is_new || is_due) {
        log_printf(LOG_DEBUG, "GPS_DRV: out of zone, last zone %s, route %s\n", last_zone.c_str(),
                   route.title.c_str());
        off_track_report = now;
        tell("OFFTRACK", is_new ? "OFFTRACK" : nullptr, fix, last_zone);
    }
}

void follow_route(const gps_fix& fix, gps_point place) {
    const int32_t number = followed_route;
    if (number < 0 || number >= int(routes.size())) {
        return;
    }
    const gps_route_t& route = routes[size_t(number)];
    if (route.title != followed_title) {
        followed_title = route.title;
        last_zone.clear();
        log_printf(LOG_DEBUG, "GPS: select %s as current route\n", route.title.c_str());
    }
    if (route.zones.empty()) {
        return;
    }
    const gps_zone_t* zone = gps_find_zone(route, place);
    if (zone) {
        in_zone(*zone, route, fix);
    } else {
        out_of_zones(route, fix);
    }
}

void add_distance(const gps_fix& fix, gps_point place) {
    const std::optional<gps_point> before = std::exchange(last_place, place);
    if (!before) {
        return;
    }
    const double moved = gps_distance_between(*before, place);
    total_distance += moved;
    since_report = since_report + moved;
    if (!(gps_enable & REPORT_DISTANCE) || since_report <= report_distance) {
        return;
    }
    if (const auto now = os_clock::now(); has_feature(FEATURE_SMS) && now >= next_distance_report) {
        log_printf(LOG_DEBUG, "GPS_DRV: total distance %f, delta %f\n", total_distance, since_report.load());
        send_report("DISTANCE", fix, gps_zone());
        next_distance_report = now + DISTANCE_PAUSE;
    }
    since_report = 0;
}

void take_fix(const gps_fix& fix) {
    const gps_point place = {gps_coord_minutes(fix.latitude, char(fix.record.latitude_heading)),
                             gps_coord_minutes(fix.longitude, char(fix.record.longitude_heading))};
    add_distance(fix, place);
    follow_route(fix, place);
}

} // namespace

void route_tracking_init() {
    for (int i = 0; i < MOST_ROUTES; ++i) {
        titles.set(gps_route_t().title, i);
    }
    create_sysvars<SV_SYSTEM>({
        {"gps_enable", gps_enable, 0},
        {"gps_period", gps_period, 0},
        {"gps_distance", report_distance, 0},
        {"gps_route", followed_route, 0},
        {"gps_radius", usual_radius, 1},
        {"gps_offtrack", off_track_pause, 300},
        {"gps_routes_found", routes_found, SV_READ_ONLY | SV_NO_STORE},
        {"rt_title", titles, SV_READ_ONLY | SV_NO_STORE},
    });
}

void route_tracking_start() {
    routes = gps_read_routes(usual_radius * 0.001);
    for (size_t i = 0; i < routes.size(); ++i) {
        titles.set(routes[i].title, int(i));
    }
    routes_found = int32_t(routes.size());
    gps_fixed.listen(take_fix);
}

double gps_distance_since_report() {
    return since_report;
}
