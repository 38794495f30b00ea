#include "reports/arc.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/format.h"
#include "base/ip4.h"
#include "fs/wholefile.h"
#include "hub/sysvar.h"
#include "net/connection.h"
#include "net/line/connectionprofiles.h"
#include "net/netmgr.h"
#include "net/ping.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/os.h"
#include "os/task.h"
#include "reports/unsent.h"
#include "sysvars/shared.h"
#include "unit/alarmcounts.h"
#include "unit/eventlog.h"
#include "unit/records.h"
#include "unit/unitclock.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <sstream>
#include <utility>

notice<bool> arc_failing("reports fail");

namespace {

using namespace std::chrono_literals;

constexpr uint16_t USUAL_PORT = 23;
constexpr char STARTUP_FILE[] = "/logdrive/logs/arc_log.txt";

enum reported : uint32_t { // bits of "alarm_reporting"
    REPORT_ALARMS = 0x1,
    REPORT_CAMERAS = 0x2,
    REPORT_DETECTORS = 0x4,
    REPORT_STARTUP = 0x8,
    WITHOUT_PING = 0x10,
    PING_PATIENTLY = 0x20,
};

constexpr size_t ZONES = 32;

struct receiving_centre {
    sv_text<255> host;
    sv_text<32> profile;
};
std::array<receiving_centre, 2> centres;

std::atomic<uint32_t> reporting;
sv_text<256> nat_address;
std::atomic<uint16_t> nat_port;
std::atomic<uint32_t> retries_in_a_row, most_retries, retry_minutes, retry_seconds, long_retry_minutes;
std::atomic<uint32_t> hangup, entry_time, exit_time, exit_relay; // for those who ask for them
std::atomic<uint32_t> sequence_seconds, sequence_seconds_before;
sv_text<32, int(ZONES)> levels;

enum event_list {
    ZONE_ALARMS,
    MOTION_ALARMS,
    CAMERA_STATES,
    TAMPERING,
    DETECTORS
}; // in the order of reports
constexpr const char* list_names[] = {"ALARM", "VMD", "CAMFAIL", "TAMPER", "DETECTOR"};

struct arc_event {
    event_list list;
    int source; // zone, camera or detector, from 1
    uint32_t wanted_by;
    int32_t time;      // UTC; when the recording shows it
    std::string lines; // what its report says of it
    uint32_t number = 0;
};

std::mutex lock;
std::vector<arc_event> events; // in the order in which they are reported
uint32_t last_number = 0;
std::string site_status;

std::atomic<bool> startup_waits = false;
soon_task& task = *new soon_task;
unsent_texts& unsent = *new unsent_texts;

std::string crlf(const std::string& line) {
    return line + "\r\n";
}

// Events

// With the lock held
void insert(arc_event event) {
    const auto is_of_source = [&](const arc_event& other) {
        return other.list == event.list && other.source == event.source;
    };
    const auto latest = std::find_if(events.rbegin(), events.rend(), is_of_source);
    if (std::ranges::count_if(events, is_of_source) > 1) {
        *latest = std::move(event);
    } else {
        const auto order = [](const arc_event& one) { return std::pair(one.list, one.source); };
        const auto place = std::ranges::upper_bound(events, order(event), {}, order);
        events.insert(place, std::move(event));
    }
}

void add(arc_event event, const std::string& log) {
    if (!has_feature(FEATURE_REPORTS) || !(reporting & event.wanted_by)) {
        return;
    }
    errlog_printf("Alarm-Log : %s", log.c_str());
    {
        std::lock_guard guard(lock);
        event.number = ++last_number;
        insert(std::move(event));
    }
    task.run_soon();
    unsent.changed();
}

unsent_texts::texts events_as_texts() {
    std::lock_guard guard(lock);
    unsent_texts::texts texts;
    for (const arc_event& event : events) {
        texts.push_back(strprintf("%d %d %u %d ", event.list, event.source, event.wanted_by, event.time) +
                        event.lines);
    }
    return texts;
}

std::optional<arc_event> event_of(const std::string& text) {
    arc_event event = {};
    int list = -1;
    std::istringstream fields(text);
    fields >> list >> event.source >> event.wanted_by >> event.time;
    std::getline(fields.ignore(), event.lines, '\0');
    event.list = event_list(std::clamp<int>(list, ZONE_ALARMS, DETECTORS));
    return fields && event.list == list ? std::optional(event) : std::nullopt;
}

// What has been reported since the start comes behind it.
void add_left(const unsent_texts::texts& texts) {
    {
        std::lock_guard guard(lock);
        std::vector<arc_event> newer = std::exchange(events, {});
        for (const std::string& text : texts) {
            if (std::optional<arc_event> event = event_of(text)) {
                event->number = ++last_number;
                insert(std::move(*event));
            }
        }
        std::ranges::for_each(newer, [](arc_event& event) { insert(std::move(event)); });
    }
    task.run_soon();
}

void forget_events() {
    std::lock_guard guard(lock);
    events.clear();
}

void add_exception(event_list list, int source, const std::string& line, const std::string& log) {
    add({list, source, list == CAMERA_STATES ? REPORT_CAMERAS : REPORT_DETECTORS, time_current_secs(),
         crlf("System-Exception: START REPORT") + crlf(line) + crlf("System-Exception: END")},
        log);
}

std::optional<arc_event> next_event() {
    std::lock_guard guard(lock);
    const auto next =
        std::ranges::find_if(events, [](const arc_event& event) { return reporting & event.wanted_by; });
    return next == events.end() ? std::nullopt : std::optional(*next);
}

void remove(const arc_event& sent) {
    std::lock_guard guard(lock);
    std::erase_if(events, [&](const arc_event& event) { return event.number == sent.number; });
    unsent.changed();
}

// Connections

struct connection_counts { // of failures, for the log
    os_clock::time_point since;
    std::array<int, 2> failed{};
    int total = 0; // since the last report that arrived

    int recent() const { return failed[0] + failed[1]; }
} counts;

std::string path_of(size_t centre) {
    return centres[centre].host.get() + "/" + centres[centre].profile.get();
}

// A profile that nobody has described stands for the network.
std::string line_of(size_t centre) {
    const std::string profile = centres[centre].profile.get();
    return hostrd_find_profile(profile) ? profile : "ETHER";
}

uint32_t own_address(const std::string& profile) {
    const connection_profile* found = hostrd_find_profile(profile);
    uint32_t address = 0;
    net_link_addr_get(found ? found->port : "eth0", address);
    return address;
}

bool is_reachable(const std::string& host) {
    if (reporting & WITHOUT_PING) {
        return true;
    }
    log_printf(LOG_DEBUG, "ALM_DIAL: locate ARC server %s\n", host.c_str());
    for (int tries = reporting & PING_PATIENTLY ? 30 : 1; tries > 0; --tries) {
        constexpr int SECOND = 100; // in ticks
        if (ping_remote(host.c_str(), 1, SECOND, 5 * SECOND, nullptr, false) != 0) {
            return true; // also when this unit may not ask
        }
    }
    log_printf(LOG_DEBUG, "ALM_DIAL: Failed to get ping response\r\n");
    return false;
}

// A connected socket, or -1
int connect_to(const std::string& host) {
    ip_endpoint centre = {0, boot_data_in_force().arc_port};
    if (net_resolve(host.c_str(), centre.address) != resolve_status::found) {
        return -1;
    }
    return centre.port != 0 ? socket_connect_named(centre) : socket_connect({centre.address, USUAL_PORT});
}

std::string network_lines(const std::string& profile) {
    std::string lines = crlf("Local-IP: " + ip4_text(own_address(profile)));
    if (const std::string address = nat_address.get(); !address.empty()) {
        lines += crlf("NAT-IP: " + address);
    }
    return lines + (nat_port != 0 ? crlf("NAT-Port: " + std::to_string(nat_port)) : "");
}

using report_text = std::function<std::string(const std::string& profile)>; // known once the line is up

bool send_report(size_t centre, const report_text& report) {
    const std::string host = centres[centre].host.get();
    const std::string profile = line_of(centre);
    const profile_line line(profile);
    if (!line.is_up()) {
        errlog_printf("Connection-Status : Device %s not ready", profile.c_str());
        return false;
    }
    const int socket = !net_is_ether(profile) || is_reachable(host) ? connect_to(host) : -1;
    if (socket < 0) {
        log_printf(LOG_DEBUG, "ALM_DIAL: failed to open connection to server\n");
        return false;
    }
    errlog_printf("Connection-Status : Connection to %s", path_of(centre).c_str());
    const std::string text = report(profile);
    const bool arrived = socket_send(socket, text.data(), text.size()) == ssize_t(text.size()) &&
                         socket_finish_delivered(socket);
    socket_close(socket);
    errlog_printf("Connection-Status : Connection closed");
    return arrived;
}

// Reports

std::string event_report(const arc_event& event, const std::string& profile) {
    std::string status;
    {
        std::lock_guard guard(lock);
        status = site_status;
    }
    return crlf("Site-Id: " + safe_get_site_id()) +
           crlf("Arc-ID: " + field_text(boot_data_in_force().arc_id)) + crlf("System-Status: " + status) +
           network_lines(profile) + event.lines +
           crlf("Alarm-Time: " + local_time_text(event.time, "%H:%M:%S on %d-%m-%Y"));
}

std::string startup_report(const std::string& profile) {
    std::string log;
    if (!read_whole_file(STARTUP_FILE, log)) {
        log = strprintf("Failed to open VAVI startup report (%s) for reading\r\n", STARTUP_FILE);
        errlog_printf("Failed to open VAVI startup report for reading");
    }
    return crlf("Site-Id: " + safe_get_site_id()) +
           crlf("ARC-Id: " + field_text(boot_data_in_force().arc_id)) + network_lines(profile) + log;
}

bool report_start(size_t centre) {
    if (!send_report(centre, startup_report)) {
        return false;
    }
    sys::unlink(STARTUP_FILE);
    startup_waits = false;
    return true;
}

bool report_event(size_t centre, const arc_event& event) {
    if (!send_report(centre, [&](const std::string& profile) { return event_report(event, profile); })) {
        return false;
    }
    remove(event);
    snmp_alarms_count(COUNT_REPORTS);
    log_printf(LOG_DEBUG, "ALM_DIAL: reported %s event\n", list_names[event.list]);
    return true;
}

// The task

struct {
    size_t next_centre = 0;
    uint32_t in_a_row = 0;
    uint32_t total = 0;
} attempts;

std::optional<size_t> choose_centre() {
    for (const size_t centre : {attempts.next_centre, 1 - attempts.next_centre}) {
        if (!centres[centre].host.get().empty()) {
            return centre;
        }
    }
    return {};
}

void tell_failures() {
    const auto time = os_clock::now() - counts.since;
    if (time < 1min) {
        return;
    }
    const auto& [first, second] = counts.failed;
    const std::string used = strprintf("%d using /tool/telnet/%s and %d using /tool/telnet/%s. Reported",
                                       first, path_of(0).c_str(), second, path_of(1).c_str());
    if (time < 2min) {
        errlog_printf("Connection-Status : %d Connection attempts failed in the last minute, %s",
                      counts.recent(), used.c_str());
    } else {
        errlog_printf("Connection-Status : %d Connection attempts failed , %d the before extended retry time "
                      "and 1 after. %s",
                      counts.recent(), counts.recent() - 1, used.c_str());
    }
    counts.failed = {};
}

void count_failure(size_t centre) {
    if (counts.recent() == 0) {
        counts.since = os_clock::now();
    }
    ++counts.failed[centre];
    ++counts.total;
    errlog_printf("Connection-Status : Connection attempt %d using \\TELNET\\%s failed", counts.total,
                  path_of(centre).c_str());
    tell_failures();
}

soon_task::duration retry_in(std::chrono::seconds pause) {
    log_printf(LOG_DEBUG, "ALM_DIAL: connection failed, retry after %d seconds\n", int(pause.count()));
    return pause;
}

soon_task::duration after_failure(size_t centre) {
    count_failure(centre);
    attempts.next_centre = 1 - centre;
    ++attempts.total;
    ++attempts.in_a_row;
    if (const uint32_t most = most_retries; most != 0 && attempts.total >= most) {
        errlog_printf("Connection-Status: Retry limit %u reached, failed to send alarm", most);
        attempts.total = attempts.in_a_row = 0;
        arc_failing.tell(true);
        return soon_task::DONE; // until there is something new to report
    }
    if (attempts.in_a_row >= retries_in_a_row) {
        attempts.in_a_row = 0;
        arc_failing.tell(true);
        return retry_in(std::chrono::minutes(long_retry_minutes));
    }
    return retry_in(std::chrono::seconds(std::clamp<uint32_t>(retry_seconds, 5, 999)));
}

void after_success() {
    if (counts.total > 0) {
        errlog_printf("Retry Info : Connected after %d total retries. (%d in last minute)", counts.total,
                      counts.recent());
    }
    counts = {};
    attempts = {};
    arc_failing.tell(false);
}

soon_task::duration report_all() {
    const bool starts = startup_waits && reporting & REPORT_STARTUP;
    if (centres[0].profile.get().empty() || (!starts && !next_event())) {
        return soon_task::DONE;
    }
    const std::optional<size_t> centre = choose_centre();
    if (!centre) {
        return retry_in(std::chrono::seconds(long_retry_minutes));
    }
    if (attempts.in_a_row == 0) {
        errlog_printf("Connection-Status: request connection for Alarm Reporting");
    }
    if (starts && !report_start(*centre)) {
        return after_failure(*centre);
    }
    while (const std::optional<arc_event> event = next_event()) {
        if (!report_event(*centre, *event)) {
            return after_failure(*centre);
        }
    }
    after_success();
    return soon_task::DONE;
}

void settings_changed() {
    task.run_soon();
}

} // namespace

void arc_report_zone(const arc_zone_alarm& alarm) {
    std::string sources = "Activating-Detector: " + std::to_string(alarm.source);
    sources += alarm.other_source != 0 ? " or " + std::to_string(alarm.other_source) : "";
    for (const int preset : alarm.presets) {
        sources += " preset " + std::to_string(preset);
    }
    std::string pictures = "Response-Images: " + std::to_string(alarm.camera);
    for (const int camera : alarm.cameras) {
        pictures += "," + std::to_string(camera);
    }
    const int32_t shown = time_current_secs() + alarm.seconds_until_shown;
    add({ZONE_ALARMS, alarm.zone, REPORT_ALARMS, shown,
         crlf("Activating-Channel: " + std::to_string(alarm.camera)) + crlf(sources) + crlf(pictures) +
             crlf("Response-Area: " + alarm.title) +
             crlf("Response-Level: " + levels.get(std::clamp(alarm.zone, 1, int(ZONES)) - 1)) +
             crlf("Rec-Index: " + utc_time_text(shown, "%H:%M:%S on %d-%m-%Y"))},
        "Alarm initiated : " + alarm.title);
}

void arc_report_motion(camera_number camera) {
    const int32_t now = time_current_secs();
    const std::string title = safe_get_cam_title(camera);
    const std::string number = std::to_string(camera.number());
    add({MOTION_ALARMS, camera.number(), REPORT_ALARMS, now,
         crlf("Activating-Channel: " + number) + crlf("Response-images: " + number) +
             crlf("Response-Area: VMD " + title) +
             crlf("Rec-Index: " + utc_time_text(now, "%H:%M:%S on %d-%m-%Y"))},
        "VMD Alarm initiated : " + title);
}

void arc_report_camera(camera_number camera, camera_state state) {
    const bool is_restored = state == camera_state::restored;
    const char* omitted = state == camera_state::omitted ? ", reporting suspended" : "";
    const char* omitted_log = state == camera_state::omitted ? ", fail reporting suspended" : "";
    add_exception(CAMERA_STATES, camera.number(),
                  strprintf("Camera-Fail: Camera %d %s%s", camera.number(),
                            is_restored ? "restored" : "failed", omitted),
                  strprintf("Camera %s : (%d) %s%s", is_restored ? "restored" : "failed", camera.number(),
                            safe_get_cam_title(camera).c_str(), omitted_log));
}

void arc_report_detector(int detector, detector_fault fault) {
    if (fault == detector_fault::short_circuit || fault == detector_fault::open_circuit) {
        const char* circuit = fault == detector_fault::short_circuit ? "Short" : "Open";
        add_exception(TAMPERING, detector,
                      strprintf("Tamper:  %s circuit tamper fault on detector %d", circuit, detector),
                      strprintf("Alarm %s circuit tamper : %d ", circuit, detector));
        return;
    }
    const char* reason = fault == detector_fault::stuck ? "stuck" : "repetitive";
    add_exception(DETECTORS, detector, strprintf("Omit-detector: %d Reason - %s", detector, reason),
                  strprintf("Detector %s : %d ", reason, detector));
}

void arc_report_startup() {
    if (has_feature(FEATURE_REPORTS) && reporting & REPORT_STARTUP) {
        log_printf(LOG_DEBUG, "ALM_DIAL: report startup\n");
        startup_waits = true;
        task.run_soon();
    }
}

void arc_set_site_status(std::string_view status) {
    std::lock_guard guard(lock);
    site_status = status;
}

void arc_init() {
    const boot_data site = boot_data_in_force();
    for (int zone = 0; zone < int(ZONES); ++zone) {
        levels.set("YELLOW", zone);
    }
    const auto arc_id = sv_get_text(
        [] { return field_text(boot_data_pending().arc_id); },
        [](std::string_view id) { boot_data_edit([=](boot_data& boot) { set_field(boot.arc_id, id); }); });
    create_sysvars<SV_SYSTEM>({
        {"alarm_reporting", reporting, 0, settings_changed},
        {"alarm_host0", centres[0].host, field_text(site.arc_host), settings_changed},
        {"alarm_host1", centres[1].host, settings_changed},
        {"alarm_profile0", centres[0].profile, field_text(site.arc_profile), settings_changed},
        {"alarm_profile1", centres[1].profile, settings_changed},
        {"alarm_arc_id", arc_id, SV_NO_STORE},
        {"alarm_level", levels},
        {"nat_ip", nat_address},
        {"nat_port", nat_port, 0},
        {"dial_retry_count", retries_in_a_row, 10},
        {"dial_retry_limit", most_retries, 0},
        {"dial_retry_time", retry_minutes, 5, SV_NO_STORE,
         [] {
             retry_seconds = retry_minutes * 60;
             sysvar_changed("short_dial_retry_time");
         }},
        {"short_dial_retry_time", retry_seconds, 5},
        {"extended_dial_retry_time", long_retry_minutes, 30, sv_within(1, 525600).cut()},
        {"alarm_hangup", hangup, 1},
        {"alarm_entry_time", entry_time, 30},
        {"alarm_exit_time", exit_time, 30},
        {"alarm_exit_relay", exit_relay, 0},
        {"alarm_sequence_duration", sequence_seconds, 0},
        {"alarm_sequence_pre", sequence_seconds_before, 0},
    });
}

void arc_start() {
    task.start("ADIAL", report_all);
    unsent.start("reports", {events_as_texts, add_left, forget_events});
}
