#include "alarms/zonealarms.h"

#include "alarms/alarmoutputs.h"
#include "alarms/vmd.h"
#include "hub/config.h"
#include "os/log.h"
#include "os/task.h"
#include "recording/recorder.h"
#include "recording/singlepictures.h"
#include "reports/arc.h"
#include "reports/mail.h"
#include "reports/sms.h"
#include "store/rotation.h"
#include "sysvars/shared.h"
#include "unit/alarmcounts.h"
#include "unit/eeprom.h"
#include "unit/events.h"
#include "unit/unitclock.h"
#include "unit/zoneinputs.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>

namespace {

constexpr auto PASS = std::chrono::seconds(1);
constexpr int32_t PROTECTED_BEFORE = 10; // seconds around the alarm
constexpr int32_t PROTECTED_AFTER = 10;

template <class T> using for_zones = sv_array<T, ZONES>;
for_zones<uint32_t> cameras_low, cameras_high;
sv_text<32, ZONES> alarm_title;
for_zones<int32_t> alm_rec_duration; // seconds
for_zones<int32_t> alarm_camera;     // that the event belongs to; 0: none
for_zones<uint32_t> picture_cameras; // a bit each
for_zones<int32_t> relays, relay_seconds, relay_seconds_left;
for_zones<int32_t> messages;
for_zones<uint32_t> preview, sequence_seconds; // for those who show the alarm
std::atomic<uint32_t> protected_seconds;
sv_text<8> mail_resolution;

// Cameras that an alarm moves, and how long they take
struct camera_move {
    for_zones<int32_t> preset; // 0: none
    for_zones<int32_t> camera; // 0: that of the alarm
    for_zones<int32_t> seconds;
};
constexpr int MOVES = 4;
std::array<camera_move, MOVES> moves;

struct change {
    enum { begins, changes, ends } what;
    int zone;
    uint32_t mode = 0;
    zone_cause cause = {};
};
std::mutex lock;
std::vector<change> changes;
std::atomic<bool> partition_changed = false;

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

struct picture_wish {
    os_clock::time_point due; // the camera has moved
    int camera;
    std::string text;
};
std::vector<picture_wish> pictures;

mask64 cameras_of(size_t zone) {
    return {cameras_low[zone], cameras_high[zone]};
}

int number_of(size_t zone) {
    return alarm_of_zone(int(zone) + 1);
}

void release_relay(size_t zone) {
    if (const int relay = std::exchange(alarms[zone].relay, 0)) {
        log_printf(LOG_DEBUG, "ZONES: zone_relay_deactivate\n");
        alarm_relay_release(relay, number_of(zone));
    }
}

void hold_relay(size_t zone) {
    zone_alarm& alarm = alarms[zone];
    const int seconds = relay_seconds[zone];
    if (alarm.relay != relays[zone]) {
        release_relay(zone);
    }
    alarm.relay = relays[zone];
    alarm.relay_until =
        seconds > 0 ? os_clock::now() + std::chrono::seconds(seconds) : os_clock::time_point::max();
    log_printf(LOG_DEBUG, "ZONES: zone_relay_activate, %d\n", alarm.relay);
    alarm_relay_hold(alarm.relay, number_of(zone));
}

int camera_of(const camera_move& move, size_t zone) {
    return move.camera[zone] > 0 ? move.camera[zone] : alarm_camera[zone];
}

void move_cameras(size_t zone) {
    for (const camera_move& move : moves) {
        if (const int camera = camera_of(move, zone); move.preset[zone] > 0 && camera > 0) {
            alarm_go_to_preset(alarm_kind::zone, camera_number(camera), move.preset[zone]);
        }
    }
}

// Until a camera shows what the alarm is about
std::chrono::seconds time_to_move(size_t zone, int camera) {
    int seconds = 0;
    for (const camera_move& move : moves) {
        if (move.preset[zone] > 0 && camera_of(move, zone) == camera) {
            seconds = std::max(seconds, move.seconds[zone].load());
        }
    }
    return std::chrono::seconds(alarms[zone].mode & ZONE_MOVES_CAMERAS ? seconds : 0);
}

std::string title_of(size_t zone) {
    const std::string title = alarm_title.get(int(zone));
    return title.empty() ? "Zone " + std::to_string(zone + 1) : title;
}

// What is protected matters: an archive takes it along.
int64_t add_event(size_t zone, uint32_t mode) {
    event_entry entry = {};
    entry.archived = mode & ZONE_PROTECTS ? ARCHIVE_WANTED : ARCHIVE_NOT;
    entry.camera = uint32_t(alarm_camera[zone]);
    set_field(entry.text, title_of(zone));
    entry.sub_number = uint32_t(zone) + 1;
    entry.type = EVENT_ZONE;
    entry.before = PROTECTED_BEFORE;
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
    alarm_protect(alarm.begin - PROTECTED_BEFORE, PROTECTED_AFTER, protected_seconds);
}

// Each partition that an alarm lasts, however it ends
void renew_protection() {
    for (const zone_alarm& alarm : alarms) {
        if (alarm.active && alarm.mode & ZONE_PROTECTS) {
            protect(alarm);
        }
    }
}

void take_pictures(size_t zone) {
    for (const int camera : mask64(picture_cameras[zone], 0)) {
        pictures.push_back({os_clock::now() + time_to_move(zone, camera), camera, title_of(zone)});
    }
}

void report(size_t zone, zone_cause cause) {
    arc_zone_alarm alarm = {.zone = int(zone) + 1,
                            .title = title_of(zone),
                            .camera = alarm_camera[zone],
                            .cameras = cameras_of(zone),
                            .source = cause.source,
                            .other_source = cause.other_source,
                            .presets = {},
                            .seconds_until_shown = int(time_to_move(zone, alarm_camera[zone]).count())};
    for (const camera_move& move : moves) {
        if (move.preset[zone] > 0 && camera_of(move, zone) == alarm.camera) {
            alarm.presets.push_back(move.preset[zone]);
        }
    }
    arc_report_zone(alarm);
}

// With pictures it is a mail for each.
void mail(size_t zone) {
    mail_message message = {.subject = "Alarm-Report",
                            .text = mail_line("Site-Id", safe_get_site_id()) +
                                    mail_line("Activating-Channel", std::to_string(alarm_camera[zone])) +
                                    mail_line("Response-Area", title_of(zone)),
                            .cause = "zone " + std::to_string(zone + 1)};
    const mask64 cameras =
        alarms[zone].mode & ZONE_TAKES_PICTURES ? mask64(picture_cameras[zone], 0) : mask64();
    if (cameras.empty()) {
        send_mail(message);
    }
    for (const std::string zone_cause = message.cause; const int camera : cameras) {
        message.cause = zone_cause + ", camera " + std::to_string(camera);
        message.camera = camera;
        message.size = mail_resolution.get();
        message.shown = time_current_secs() + int32_t(time_to_move(zone, camera).count());
        send_mail(message);
    }
}

void tell_people(size_t zone, zone_cause cause) {
    if (alarms[zone].mode & ZONE_REPORTS) {
        report(zone, cause);
    }
    if (mail_wanted(MAIL_ZONES)) {
        mail(zone);
    }
    if (sms_wanted(SMS_ZONES)) {
        sms_report("ALARM", {std::to_string(alarm_camera[zone]),
                             sms_for_people() ? title_of(zone) : std::to_string(zone + 1)});
    }
}

void begin(size_t zone, uint32_t mode, zone_cause cause) {
    log_printf(LOG_DEBUG, "ZONES: Zone %d (%s) active, mode %08X\n", int(zone) + 1, title_of(zone).c_str(),
               mode);
    zone_alarm& alarm = alarms[zone];
    alarm.active = true;
    alarm.mode = mode;
    alarm.begin = time_current_secs();
    alarm.recorded_until = os_clock::now() + std::chrono::seconds(alm_rec_duration[zone]);
    snmp_alarms_count(COUNT_ZONES);
    alarm.event = mode & ZONE_SITE_CONTACT ? 0 : add_event(zone, mode);
    if (mode & ZONE_SWITCHES_RELAY && relays[zone] > 0) {
        hold_relay(zone);
    }
    if (mode & ZONE_MOVES_CAMERAS) {
        move_cameras(zone);
    }
    if (mode & ZONE_TAKES_PICTURES) {
        take_pictures(zone);
    }
    if (const int message = messages[zone]; mode & ZONE_PLAYS_MESSAGE && message > 0) {
        alarm_play_message(message);
    }
    if (mode & ZONE_PROTECTS) {
        protect(alarm);
    }
    if (!(mode & ZONE_SITE_CONTACT)) {
        tell_people(zone, cause);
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
            recorded = recorded | cameras_of(zone);
        }
    }
    if (std::exchange(before, recorded) != recorded) {
        as_alarm_mask_changed(recorded, alarm_source::zones);
    }
}

// What lasts as long as the alarm
void update_cameras() {
    mask64 still;
    for (size_t zone = 0; zone < ZONES; ++zone) {
        const uint32_t mode = alarms[zone].active ? alarms[zone].mode : 0;
        const auto put = [&](uint32_t action, camera_wish wish, mask64 cameras) {
            alarm_wish_put(wish, number_of(zone), mode & action ? cameras : mask64());
        };
        put(ZONE_MASKS_CAMERAS, camera_wish::masked, cameras_of(zone));
        put(ZONE_OVERLAY, camera_wish::with_overlay, cameras_of(zone));
        put(ZONE_ON_SPOT_MONITOR, camera_wish::on_spot_monitor, mask64::only(alarm_camera[zone]));
        still = mode & ZONE_INHIBITS_MOTION ? still | cameras_of(zone) : still;
    }
    vmd_inhibit_for_zones(still);
}

void update_relays() {
    for (size_t zone = 0; zone < ZONES; ++zone) {
        zone_alarm& alarm = alarms[zone];
        const bool is_timed = alarm.relay != 0 && alarm.relay_until != os_clock::time_point::max();
        const auto left = is_timed ? alarm.relay_until - os_clock::now() : os_clock::duration(0);
        relay_seconds_left[zone] = int32_t(std::chrono::ceil<std::chrono::seconds>(left).count());
        if (is_timed && left <= os_clock::duration(0)) {
            release_relay(zone);
        }
    }
}

void take_due_pictures() {
    std::erase_if(pictures, [now = os_clock::now()](const picture_wish& wish) {
        if (wish.due > now) {
            return false;
        }
        async_record(wish.camera, "REC", wish.text);
        return true;
    });
}

bool waits_for_time(const zone_alarm& alarm) {
    return (alarm.relay != 0 && alarm.relay_until != os_clock::time_point::max()) || is_recorded(alarm);
}

void follow(const change& next) {
    const auto zone = size_t(next.zone - 1);
    switch (next.what) {
    case change::begins:
        return begin(zone, next.mode, next.cause);
    case change::changes: // what has begun isn't begun again
        alarms[zone].mode &= next.mode;
        return;
    case change::ends:
        return end(zone);
    }
}

soon_task::duration follow_zones() {
    std::vector<change> taken;
    {
        std::lock_guard guard(lock);
        taken.swap(changes);
    }
    for (const change& next : taken) {
        follow(next);
    }
    if (partition_changed.exchange(false)) {
        renew_protection();
    }
    update_recording();
    update_cameras();
    update_relays();
    take_due_pictures();
    return !pictures.empty() || std::ranges::any_of(alarms, waits_for_time) ? PASS : soon_task::DONE;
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
    const auto any_camera = sv_within(0, config.recorder ? MAX_CAMERAS : config.cameras).otherwise(0);
    for (int zone = 0; zone < ZONES; ++zone) {
        const int camera = config.cameras > 0 ? zone % config.cameras + 1 : 0;
        alarm_camera[size_t(zone)] = camera;
        picture_cameras[size_t(zone)] = mask64::only(camera).low;
    }
    create_sysvars<SV_SYSTEM>({
        {"alarm_title", alarm_title},
        {"alm_rec_duration", alm_rec_duration, 0, sv_within(0, INT32_MAX)},
    });
    create_sysvars<SV_ZONES>({
        {"zone_cams_lo", cameras_low, 0},
        {"zone_cams_hi", cameras_high, 0},
        {"alarm_camera", alarm_camera, any_camera},
        {"acam_bitmask", picture_cameras},
        {"alarm_relay", relays, 0, sv_within(0, 64)},
        {"alarm_relay_duration", relay_seconds, 0, sv_within(0, INT32_MAX)},
        {"alarm_relay_timer", relay_seconds_left, SV_READ_ONLY | SV_NO_STORE},
        {"alarm_audio", messages, 0},
        {"alm_image_protection", protected_seconds, DAY, sv_within(0, INT32_MAX)},
        {"alm_mail_res", mail_resolution, "MED"},
        {"alm_preview", preview, 0},
        {"alm_seq_duration", sequence_seconds, 0},
        {"num_alarm_cam_presets", sv_get([] { return uint32_t(MOVES); }), SV_NO_STORE},
    });
    for (size_t number = 0; number < MOVES; ++number) {
        const std::string suffix = number == 0 ? "" : "_" + std::to_string(number);
        create_sysvars<SV_ZONES>({
            {"alarm_preset" + suffix, moves[number].preset, 0},
            {"alarm_ptz_cam" + suffix, moves[number].camera, 0, any_camera},
            {"alarm_ptz_delay" + suffix, moves[number].seconds, 0, sv_within(0, 3600).cut()},
        });
    }
    alarm_outputs_init();
}

void zone_alarms_start() {
    alarm_outputs_start();
    task.start("ZONES", follow_zones);
    partition_begun.listen([](const partition_change&) {
        partition_changed = true;
        task.run_soon();
    });
}

void zone_alarm_begin(int zone, uint32_t mode, zone_cause cause) {
    add({change::begins, zone, mode, cause});
}

void zone_alarm_change(int zone, uint32_t mode) {
    add({change::changes, zone, mode});
}

void zone_alarm_end(int zone) {
    add({change::ends, zone});
}

mask64 zone_alarm_cameras() {
    mask64 cameras;
    for (const int zone : mask64(zones_in_alarm, 0)) {
        cameras = cameras | cameras_of(size_t(zone - 1));
    }
    return cameras;
}
