#include "gps/gps.h"

#include "base/files.h"
#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "gps/receiverport.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/servant.h"
#include "os/thread.h"
#include "os/timerfn.h"
#include "pictures/pictext.h"
#include "reports/sms.h"
#include "sysvars/clock.h"
#include "sysvars/shared.h"
#include "unit/unitclock.h"

#include <array>
#include <chrono>
#include <cmath>
#include <mutex>
#include <vector>

using namespace std::chrono_literals;

notice<const gps_fix&> gps_fixed("position known");

namespace {

constexpr int SIMULATION = 28384; // in "gps_simulation": every position is taken for a fix
constexpr auto LONGEST_SILENCE = 5s;
constexpr int MOST_STRANGE_LINES = 3;
constexpr int64_t LARGEST_LOG = 1 << 20;

// The position of a fix stands in the first element, one without a fix in the second.
using two_texts = sv_text<32, 2>;
two_texts latitude, longitude, speed, course;
sv_text<32> latitude_raw, longitude_raw, time_text;
std::atomic<uint32_t> julian;
std::atomic<int32_t> clock_difference;
std::atomic<uint32_t> satellites, errors;
sv_text<80> receiver;
std::atomic<uint32_t> status;
sv_text<64> status_text;
sv_text<32> zone;                 // of the route
sv_array<uint32_t, 4> read_times; // of the last sentence of each kind
std::atomic<uint32_t> string_logging, raw_output;
std::atomic<int32_t> simulation;
std::atomic<uint32_t> sync_on_startup, startup_timeout, update_frequency, update_sync_back, sync_on_shutdown;

bool fitted = false;

std::mutex lock; // what follows
gps_fix last_fix = {};
gps_received received;
os_clock::time_point reading_since;
int64_t fix_offset = 0; // milliseconds between the time of the last fix and os_clock; 0: it had none

void set_status(gps_status wanted) {
    constexpr const char* texts[] = {"OK",      "UNHANDLED ERR", "SAT FAILURE",  "PORT CLOSED",
                                     "NO DATA", "DATA TIMEOUT",  "GPS DISABLED", "BAD INPUT DATA"};
    if (status.exchange(wanted) == uint32_t(wanted)) {
        return;
    }
    status_text.set(strprintf("%d:%s", wanted, texts[wanted]));
    clock_difference = wanted == GPS_OK ? clock_difference.load() : 0;
    sysvar_changed("gps_nav_warning");
    sysvar_changed("gps_nav_warning_string");
}

void reset_position() {
    const std::pair<two_texts*, std::array<const char*, 2>> defaults[] = {{&latitude, {"0", "Unknown"}},
                                                                          {&longitude, {"0", "Unknown"}},
                                                                          {&speed, {"-1", "0.0"}},
                                                                          {&course, {"0", "0.0 degrees"}}};
    for (const auto& [texts, values] : defaults) {
        texts->set(values[0], 0);
        texts->set(values[1], 1);
    }
    latitude_raw.set("0");
    longitude_raw.set("0");
    time_text.set("No fix");
    zone.set("");
}

// Time

int64_t now_ms() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(os_clock::now().time_since_epoch()).count();
}

// Seconds that the unit's clock is behind. Somebody may have set it since the last fix.
int32_t find_clock_difference() {
    std::lock_guard guard(lock);
    const int64_t difference = fix_offset + now_ms() - timerfn_clock();
    return fix_offset == 0 ? 0 : int32_t(std::llround(double(difference) / 1000));
}

void take_time(const gps_rmc_t& record) {
    const std::optional<int64_t> seconds = gps_seconds(record);
    const bool is_usable = seconds && *seconds <= LATEST_TIME;
    julian = is_usable ? uint32_t(*seconds) : UINT32_MAX;
    time_text.set(seconds ? utc_time_text(*seconds, "%d/%m/%y %H:%M:%S") : "Unknown");
    {
        std::lock_guard guard(lock);
        fix_offset = is_usable ? *seconds * 1000 - now_ms() : 0;
    }
    clock_difference = find_clock_difference();
}

// At most once in so many seconds
bool is_due(int32_t difference) {
    static uint32_t waited = 0; // SEC_TICK alone
    if (update_frequency == 0 || waited++ < update_frequency) {
        return false;
    }
    waited = 0;
    return difference > 0 || update_sync_back != 0;
}

bool is_wanted(gps_sync reason, int32_t difference) {
    return reason == gps_sync::startup    ? sync_on_startup != 0
           : reason == gps_sync::shutdown ? sync_on_shutdown != 0
                                          : is_due(difference);
}

void every_second(int32_t, uintptr_t) {
    static bool started = false;
    std::unique_lock guard(lock);
    const bool is_silent = os_clock::now() - reading_since > LONGEST_SILENCE;
    guard.unlock();
    if (is_silent && status != GPS_TIMEOUT) {
        log_printf(LOG_DEBUG, "GPS_DRV: GPS input timed out.\n");
        set_status(GPS_TIMEOUT);
        reset_position();
    }
    if (sync_on_startup != 0 && !started) {
        started = gps_sync_time(gps_sync::startup);
    } else {
        gps_sync_time(gps_sync::periodic);
    }
}

// Sentences

void show_position(const gps_fix& fix, int element) {
    const gps_rmc_t& record = fix.record;
    latitude.set(gps_latitude_text(fix.latitude, char(record.latitude_heading)), element);
    longitude.set(gps_longitude_text(fix.longitude, char(record.longitude_heading)), element);
    speed.set(strprintf("%05.1f", double(record.speed)), element);
    course.set(strprintf("%05.1f degrees", double(record.course)), element);
    for (two_texts* texts : {&latitude, &longitude, &speed, &course}) {
        texts->set(element == 1 && texts == &speed ? "-1" : "0", 1 - element);
    }
}

void take_fix(const gps_fix& fix) {
    const std::string bytes(reinterpret_cast<const char*>(&fix.record), sizeof fix.record);
    servant_request([bytes] { write_whole_file("/datadrive/rmc.dat", bytes); }, servant_mode::try_once);
    take_time(fix.record);
    latitude_raw.set(strprintf("%f", fix.latitude));
    longitude_raw.set(strprintf("%f", fix.longitude));
    show_position(fix, 0);
    set_status(GPS_OK);
    {
        std::lock_guard guard(lock);
        last_fix = fix;
    }
    gps_fixed.tell(fix);
}

void take_no_fix(const gps_fix& fix) {
    show_position(fix, 1);
    time_text.set("No fix");
    julian = 0;
    const char letter = upper_case(char(fix.record.nav_warning));
    set_status(letter == 'A' ? GPS_OK : letter == 'V' ? GPS_NO_FIX : GPS_UNKNOWN_STATE);
}

bool take_rmc(std::string_view sentence) {
    const std::optional<gps_fix> fix = gps_parse_rmc(sentence);
    if (!fix) {
        return false;
    }
    const bool is_valid = fix->record.nav_warning == 'A' || simulation == SIMULATION;
    if (is_valid) {
        take_fix(*fix);
    } else {
        take_no_fix(*fix);
    }
    for (const char* name :
         {"gps_speed", "gps_course", "gps_longitude", "gps_latitude", "gps_julian", "gps_time"}) {
        sysvar_changed(name);
    }
    return true;
}

template <class T> bool keep(const std::optional<T>& parsed, T gps_received::*place) {
    if (parsed) {
        std::lock_guard guard(lock);
        received.*place = *parsed;
    }
    return parsed.has_value();
}

bool take_gga(std::string_view sentence) {
    const std::optional<gps_gga_t> parsed = gps_parse_gga(sentence);
    if (parsed) {
        satellites = uint32_t(parsed->number_of_satellites);
        sysvar_changed("gps_satellites");
    }
    return keep(parsed, &gps_received::gga);
}

bool take_rmt(std::string_view sentence) {
    const std::optional<gps_rmt_t> parsed = gps_parse_rmt(sentence);
    if (parsed) {
        receiver.set(parsed->version);
        sysvar_changed("gps_receiver");
    }
    return keep(parsed, &gps_received::rmt);
}

struct sentence_kind {
    std::string_view name;
    bool (*take)(std::string_view sentence); // false: refused
};
constexpr sentence_kind kinds[] = {
    // as the elements of gps_string_read_time and the bits of gps_string_logging
    {"$GPRMC", take_rmc},
    {"$GPGGA", take_gga},
    {"$GPGSA", [](std::string_view sentence) { return keep(gps_parse_gsa(sentence), &gps_received::gsa); }},
    {"$PGRMT", take_rmt},
};

void log_sentence(std::string_view sentence) {
    const std::string line = std::string(sentence) + "\r\n";
    servant_request(
        [line] {
            append_to_log("/datadrive/data/GPS.log", "/datadrive/data/GPS_old.log", LARGEST_LOG, line);
        },
        servant_mode::try_once);
}

void take_sentence(std::string_view line) {
    for (size_t kind = 0; kind < std::size(kinds); ++kind) {
        if (!line.starts_with(kinds[kind].name)) {
            continue;
        }
        read_times[kind] = uint32_t(time_current_secs());
        if (!kinds[kind].take(line)) {
            ++errors;
        } else if (string_logging >> kind & 1) {
            log_sentence(line);
        }
    }
}

void read_sentences() {
    gps_line_reader reader;
    set_status(GPS_NO_DATA);
    reset_position();
    for (int strange_lines = 0;;) {
        const std::string line = reader.next();
        {
            std::lock_guard guard(lock);
            reading_since = os_clock::now();
        }
        if (strange_lines > MOST_STRANGE_LINES) {
            set_status(GPS_BAD_INPUT);
        }
        if (raw_output != 0) {
            log_printf(LOG_DEBUG, "GPS_DRV: line = [%s]\n", line.c_str());
        }
        strange_lines = line.starts_with('$') ? 0 : strange_lines + 1;
        take_sentence(line);
    }
}

// What others say of the position

picture_addition picture_text(camera_number) {
    if (status != GPS_OK && simulation != SIMULATION) {
        return {};
    }
    const std::pair<const char*, std::string> lines[] = {
        {"GPSTime", time_text.get()}, {"Lat", latitude.get(0)},  {"Long", longitude.get(0)},
        {"Speed", speed.get(0)},      {"Course", course.get(0)}, {"Zone", zone.get()}};
    picture_addition addition;
    for (const auto& [name, value] : lines) {
        addition.text += value.empty() ? "" : std::string(name) + ": " + value + "\n";
    }
    return addition;
}

std::string position_for_message(bool for_people) {
    const gps_rmc_t fix = gps_last_fix().record;
    if (for_people) {
        return strprintf(", %s, %s, %.1f&%.1f&%s", latitude.get(0).c_str(), longitude.get(0).c_str(),
                         double(fix.speed), double(fix.course), zone.get().c_str());
    }
    return strprintf("&%f&%f&%.1f&%.1f&%s", gps_parse_coord(fix.latitude, char(fix.latitude_heading)),
                     gps_parse_coord(fix.longitude, char(fix.longitude_heading)), double(fix.speed),
                     double(fix.course), zone.get().c_str());
}

} // namespace

void gps_init() {
    reset_position();
    create_sysvars<SV_SYSTEM>({
        {"gps_latitude", latitude, SV_READ_ONLY},
        {"gps_longitude", longitude, SV_READ_ONLY},
        {"gps_speed", speed, SV_READ_ONLY},
        {"gps_course", course, SV_READ_ONLY},
        {"gps_latitude_raw", latitude_raw, SV_READ_ONLY},
        {"gps_longitude_raw", longitude_raw, SV_READ_ONLY},
        {"gps_time", time_text, SV_READ_ONLY},
        {"gps_julian", julian, SV_READ_ONLY},
        {"gps_clock_diff", clock_difference, SV_READ_ONLY | SV_NO_STORE},
        {"gps_zone", zone, SV_READ_ONLY},
        {"gps_satellites", satellites, SV_READ_ONLY},
        {"gps_receiver", receiver, SV_READ_ONLY},
        {"gps_errors", errors, SV_READ_ONLY},
        {"gps_nav_warning", status, GPS_UNKNOWN_STATE, SV_READ_ONLY},
        {"gps_nav_warning_string", status_text, SV_READ_ONLY},
        {"gps_string_read_time", read_times, SV_READ_ONLY},
        {"gps_string_logging", string_logging, 0},
        {"gps_raw_output", raw_output, 0},
        {"gps_simulation", simulation, 0},
        {"gps_sync_on_startup", sync_on_startup, 0},
        {"gps_sync_on_startup_tout", startup_timeout, 60},
        {"gps_update_frequency", update_frequency, 0},
        {"gps_update_frequency_syncback", update_sync_back, 0},
        {"gps_sync_on_shutdown", sync_on_shutdown, 1},
    });
}

void gps_start() {
    simulation = 0;
    fitted = has_feature(FEATURE_GPS);
    if (!fitted) {
        set_status(GPS_DISABLED);
        return;
    }
    reading_since = os_clock::now();
    add_pic_text_callback(picture_text);
    sms_position_hook_set(position_for_message);
    stop_hook_add("GPS", [] { gps_sync_time(gps_sync::shutdown); });
    receiver_port_start();
    zqthread_create("GPS", read_sentences);
    timerfn_add_second_hook(every_second, 0);
}

std::string gps_zone() {
    return zone.get();
}

void gps_set_zone(std::string_view name) {
    if (zone.get() != name) {
        zone.set(name);
        sysvar_changed("gps_zone");
    }
}

gps_fix gps_last_fix() {
    std::lock_guard guard(lock);
    return last_fix;
}

gps_received gps_last_received() {
    std::lock_guard guard(lock);
    gps_received now = received;
    now.errors = errors;
    return now;
}

bool gps_sync_time(gps_sync reason) {
    const int32_t difference = find_clock_difference();
    if (status != GPS_OK || difference == 0 || !is_wanted(reason, difference)) {
        return false;
    }
    if (reason == gps_sync::startup && timerfn_now64() / 1000 >= startup_timeout) {
        log_printf(LOG_DEBUG, "GPS_DRV: GPS sync on startup timed out, nothing to do\n");
        return true;
    }
    constexpr const char* texts[] = {"GPS (Shutdown)", "GPS (Startup)", "GPS (Frequency)"};
    const char* text = texts[size_t(reason)];
    log_printf(LOG_DEBUG, "POWERMAN: sync time to GPS (diff=%d), reason=%s\n", difference, text);
    clock_set_rtc_logged(time_current_secs() + difference, text);
    clock_difference = 0;
    return true;
}
