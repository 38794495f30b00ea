#include "alarms/zonealarms.h"

#include "hub/config.h"
#include "os/log.h"
#include "os/task.h"
#include "recording/recorder.h"
#include "store/timelist.h"
#include "sysvars/unitvars.h"
#include "unit/eeprom.h"
#include "unit/events.h"
#include "unit/unitclock.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>

namespace {

constexpr auto PASS = std::chrono::seconds(1);
constexpr int32_t PROTECTED_BEFORE = 10; // seconds around the alarm
constexpr int32_t PROTECTED_AFTER = 10;

template <class T> using for_zones = sv_array<T, ZONES>;
for_zones<uint32_t> cameras_low, cameras_high;
for_zones<int32_t> alarm_camera; // that the event belongs to; 0: none
for_zones<int32_t> relays, relay_seconds, relay_seconds_left;
std::atomic<uint32_t> protected_seconds;
sv_mask normally_closed;

struct change {
    int zone;
    bool begins;
    uint32_t mode;
};
std::mutex lock;
std::vector<change> changes;

// All that follows belongs to this task.
soon_task& task = *new soon_task;

struct zone_alarm {
    bool active = false;
    uint32_t mode = 0;
    int32_t begin = 0; // of the unit's clock
    int64_t event = 0;
    os_clock::time_point recorded_until;
    int relay = 0;                    // that it holds
    os_clock::time_point relay_until; // max: until somebody else switches it
};
std::array<zone_alarm, ZONES> alarms;

void switch_relay(int relay, bool active) {
    active != normally_closed.has(relay) ? relay_contact_on(relay) : relay_contact_off(relay);
}

void hold_relay(size_t zone) {
    zone_alarm& alarm = alarms[zone];
    const int seconds = relay_seconds[zone];
    alarm.relay = relays[zone];
    alarm.relay_until =
        seconds > 0 ? os_clock::now() + std::chrono::seconds(seconds) : os_clock::time_point::max();
    log_printf(LOG_DEBUG, "ZONES: zone_relay_activate, %d\n", alarm.relay);
    switch_relay(alarm.relay, true);
}

void release_relay(zone_alarm& alarm) {
    const int relay = std::exchange(alarm.relay, 0);
    if (std::none_of(alarms.begin(), alarms.end(),
                     [=](const zone_alarm& other) { return other.relay == relay; })) {
        log_printf(LOG_DEBUG, "ZONES: zone_relay_deactivate\n");
        switch_relay(relay, false);
    }
}

std::string title_of(size_t zone) {
    const std::string title = unit.alarm_title.get(int(zone));
    return title.empty() ? "Zone " + std::to_string(zone + 1) : title;
}

int64_t add_event(size_t zone) {
    event_entry entry = {};
    entry.camera = uint32_t(alarm_camera[zone]);
    set_field(entry.text, title_of(zone));
    entry.sub_number = uint32_t(zone) + 1;
    entry.type = EVENT_ZONE;
    const int64_t id = dbase_new_entry();
    dbase_write_entry(id, entry);
    return id;
}

void end_event(const zone_alarm& alarm) {
    event_entry entry = {};
    entry.after = uint32_t(std::max(time_current_secs() - alarm.begin, 1));
    entry.status = EVENT_CLOSED;
    dbase_write_entry(alarm.event, entry);
}

void protect(const zone_alarm& alarm) {
    const int32_t now = time_current_secs();
    fs_protect(alarm.begin - PROTECTED_BEFORE, now + PROTECTED_AFTER, now + int32_t(protected_seconds));
}

void begin(size_t zone, uint32_t mode) {
    log_printf(LOG_DEBUG, "ZONES: Zone %d (%s) active, mode %08X\n", int(zone) + 1, title_of(zone).c_str(),
               mode);
    zone_alarm& alarm = alarms[zone];
    alarm.active = true;
    alarm.mode = mode;
    alarm.begin = time_current_secs();
    alarm.recorded_until = os_clock::now() + std::chrono::seconds(unit.alm_rec_duration[zone]);
    alarm.event = mode & ZONE_SITE_CONTACT ? 0 : add_event(zone);
    if (mode & ZONE_PROTECTS) {
        protect(alarm);
    }
    if (mode & ZONE_SWITCHES_RELAY && relays[zone] > 0) {
        hold_relay(zone);
    }
}

void end(size_t zone) {
    log_printf(LOG_DEBUG, "ZONES: Zone %d (%s) clear\n", int(zone) + 1, title_of(zone).c_str());
    zone_alarm& alarm = alarms[zone];
    alarm.active = false;
    if (alarm.event != 0) {
        end_event(alarm);
    }
    if (alarm.mode & ZONE_PROTECTS) {
        protect(alarm);
    }
}

bool is_recorded(const zone_alarm& alarm) {
    return alarm.mode & ZONE_RECORDS && (alarm.active || alarm.recorded_until > os_clock::now());
}

void update_recording() {
    static mask64 before;
    mask64 recorded;
    for (size_t zone = 0; zone < ZONES; ++zone) {
        if (is_recorded(alarms[zone])) {
            recorded = recorded | mask64(cameras_low[zone], cameras_high[zone]);
        }
    }
    if (std::exchange(before, recorded) != recorded) {
        as_alarm_mask_changed(recorded, alarm_source::zones);
    }
}

void update_relays() {
    for (size_t zone = 0; zone < ZONES; ++zone) {
        zone_alarm& alarm = alarms[zone];
        const bool is_timed = alarm.relay != 0 && alarm.relay_until != os_clock::time_point::max();
        const auto left = is_timed ? alarm.relay_until - os_clock::now() : os_clock::duration(0);
        relay_seconds_left[zone] = int32_t(std::chrono::ceil<std::chrono::seconds>(left).count());
        if (is_timed && left <= os_clock::duration(0)) {
            release_relay(alarm);
        }
    }
}

bool waits_for_time(const zone_alarm& alarm) {
    return alarm.relay != 0 || is_recorded(alarm);
}

soon_task::duration follow_zones() {
    std::vector<change> taken;
    {
        std::lock_guard guard(lock);
        taken.swap(changes);
    }
    for (const change& next : taken) {
        next.begins ? begin(size_t(next.zone - 1), next.mode) : end(size_t(next.zone - 1));
    }
    update_recording();
    update_relays();
    return std::any_of(alarms.begin(), alarms.end(), waits_for_time) ? PASS : soon_task::DONE;
}

void add(const change& next) {
    {
        std::lock_guard guard(lock);
        changes.push_back(next);
    }
    task.run_soon();
}

} // namespace

void zone_alarms_init() {
    constexpr uint32_t DAY = 86400;
    for (int zone = 0; zone < ZONES; ++zone) {
        alarm_camera[size_t(zone)] = config.cameras > 0 ? zone % config.cameras + 1 : 0;
    }
    create_sysvars<SV_ZONES>({
        {"zone_cams_lo", cameras_low, 0},
        {"zone_cams_hi", cameras_high, 0},
        {"alarm_camera", alarm_camera, sv_within(0, std::max(config.cameras, 0)).otherwise(0)},
        {"alarm_relay", relays, 0, sv_within(0, 64)},
        {"alarm_relay_duration", relay_seconds, 0, sv_within(0, INT32_MAX)},
        {"alarm_relay_timer", relay_seconds_left, SV_READ_ONLY | SV_NO_STORE},
        {"alm_image_protection", protected_seconds, DAY, sv_within(0, INT32_MAX)},
        {"zone_relay_norm_closed", normally_closed},
    });
}

void zone_alarms_start() {
    for (const int relay : normally_closed.get()) {
        switch_relay(relay, false);
    }
    task.start("ZONES", follow_zones);
}

void zone_alarm_begin(int zone, uint32_t mode) {
    add({zone, true, mode});
}

void zone_alarm_end(int zone) {
    add({zone, false, 0});
}
