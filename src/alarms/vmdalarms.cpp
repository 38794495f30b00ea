#include "alarms/vmdalarms.h"

#include "alarms/alarmoutputs.h"
#include "alarms/globalrelays.h"
#include "alarms/vmd.h"
#include "alarms/zonealarms.h"
#include "base/format.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/task.h"
#include "pictures/recordprofiles.h"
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
#include <optional>
#include <vector>

namespace {

using namespace std::chrono_literals;

constexpr size_t MOST_NOTICED = 1000; // while a script should handle them, and doesn't

enum motion_action : uint32_t { // bits of "vmd_mode"
    WRITE_EVENT = 0x1,
    RECORD_AT_ONCE = 0x2,
    RECORD = 0x4,
    REPORT = 0x8, // to receiving centres
    ARMED_ALWAYS = 0x10,
    TAKE_PICTURE = 0x20,
    PROTECT = 0x40,
    MOVE_CAMERA = 0x80,
    SWITCH_RELAY = 0x100,
    PLAY_MESSAGE = 0x200,
    EVALUATE_ZONES = 0x400, // which see all motion anyway
    MARK_END = 0x800,
    MAIL_PICTURE = 0x1000,
    SHOW_ON_SPOT_MONITOR = 0x2000,
    ARMED_UNSET = 0x4000,
    ARMED_SET = 0x8000,
    ARMED_OVERRIDE = 0x10000,
    MASK_CAMERA = 0x20000,
};
constexpr uint32_t ARMED_EVER = ARMED_ALWAYS | ARMED_UNSET | ARMED_SET | ARMED_OVERRIDE;

// What arms a camera in each state of the site; the last four are changes under way
constexpr uint32_t armed_by_state[] = {ARMED_UNSET, ARMED_SET,      ARMED_OVERRIDE, ARMED_SET,
                                       ARMED_SET,   ARMED_OVERRIDE, ARMED_OVERRIDE};

sv_mask active_cameras, enabled_cameras;
sv_array<uint32_t, MAX_CAMERAS> modes;
sv_array<int32_t, MAX_CAMERAS> relays;
sv_array<int32_t, MAX_CAMERAS> messages;
sv_text<8> mail_resolution;
std::atomic<uint32_t> without_events_of_analytics;
std::atomic<int32_t> scripted; // not 0: a script does what is to be done
std::atomic<uint32_t> seconds_before = 2, seconds_after = 10, protected_seconds = 86400, extension = 5;

struct motion_alarm {
    uint32_t actions = 0; // as they were when it began
    int32_t begin = 0;    // of the unit's clock
    os_clock::time_point until = {};
    int64_t event = 0;
    int relay = 0; // that it holds
};
std::array<motion_alarm, MAX_CAMERAS> alarms; // of the active cameras

// How the kinds differ. Motion has the first two rows.
struct kind_row {
    motion_kind kind;
    const char* text;
    int counter;
};
constexpr kind_row ACTIVITY = {MOTION_SEEN, "Activity", COUNT_ACTIVITY};
constexpr kind_row ZONE = {MOTION_SEEN, "VMD Zone %d", COUNT_MOTION_ZONES};
constexpr kind_row others[] = {
    {MOTION_PLATE, "ANPR", COUNT_PLATES},
    {MOTION_ANALYTICS, "Analytics", COUNT_ANALYTICS},
    {MOTION_TEXT, "VSD", COUNT_TEXT_EVENTS},
};

const kind_row& row_of(const motion_trigger& trigger) {
    if (trigger.kind == MOTION_SEEN) {
        return trigger.zone == ACTIVITY_ZONE ? ACTIVITY : ZONE;
    }
    return *std::ranges::find(others, trigger.kind, &kind_row::kind);
}

// Alarm zones look at motion too, also at such as is no alarm by itself now.
mask64 moving_for_zones;
std::array<os_clock::time_point, MAX_CAMERAS> last_motion;

std::mutex lock;
std::array<std::optional<motion_trigger>, MAX_CAMERAS> moving; // the last motion since the task has looked
std::vector<motion_trigger> noticed;                           // other things, each of which counts
std::atomic<bool> partition_changed = false;
soon_task& task = *new soon_task;

void motion_seen(const motion_trigger& trigger) {
    std::lock_guard guard(lock);
    if (trigger.kind == MOTION_SEEN) {
        moving[trigger.camera.index()] = trigger;
    } else if (noticed.size() < MOST_NOTICED) {
        noticed.push_back(trigger);
    }
    task.run_soon();
}

void choose_cameras() {
    mask64 watched;
    for (const camera_number camera : (enabled_cameras.get() & EVERY_CAMERA).cameras()) {
        watched.put(camera, modes[camera.index()] & ARMED_EVER);
    }
    vmd_set_cameras(watched);
}

bool is_armed(uint32_t mode) {
    const uint32_t state = uint32_t(get_site_state());
    return mode & (ARMED_ALWAYS | (state < std::size(armed_by_state) ? armed_by_state[state] : 0));
}

std::string text_of(const motion_trigger& trigger) {
    const char* text = row_of(trigger).text;
    return &row_of(trigger) == &ZONE ? strprintf("VMD Zone %d", trigger.zone) : text;
}

int64_t add_event(const motion_trigger& trigger, uint32_t mode) {
    event_entry entry = {};
    entry.archived = mode & PROTECT ? ARCHIVE_WANTED : ARCHIVE_NOT; // as those of zones
    entry.camera = uint32_t(trigger.camera.number());
    set_field(entry.text, text_of(trigger));
    entry.sub_number = uint32_t(trigger.zone);
    entry.type = EVENT_MOTION;
    entry.before = seconds_before;
    const int64_t id = dbase_new_entry();
    dbase_write_entry(id, entry);
    return id;
}

void end_event(const motion_alarm& alarm) {
    event_entry entry = {};
    entry.after = uint32_t(std::max(time_current_secs() - alarm.begin, 1));
    entry.status = alarm.actions & MARK_END ? uint32_t(EVENT_CLOSED) : 0;
    dbase_write_entry(alarm.event, entry);
}

void protect(const motion_alarm& alarm) {
    alarm_protect(alarm.begin - int32_t(seconds_before), seconds_after, protected_seconds);
}

// What all alarms have in common
void update_outputs() {
    mask64 recorded;
    for (const camera_number camera : active_cameras.get().cameras()) {
        recorded.put(camera, alarms[camera.index()].actions & (RECORD | RECORD_AT_ONCE));
    }
    as_alarm_mask_changed(recorded, alarm_source::motion);
    grelay_set(GRELAY_MOTION, !active_cameras.get().empty());
    sysvar_changed("vmd_active");
}

// What lasts as long as the alarm
void hold_outputs(camera_number camera, const motion_alarm& alarm) {
    const uint32_t actions = active_cameras.has(camera) ? alarm.actions : 0;
    const auto put = [&](uint32_t action, camera_wish wish) {
        alarm_wish_put(wish, alarm_of_motion(camera), actions & action ? mask64::only(camera) : mask64());
    };
    put(MASK_CAMERA, camera_wish::masked);
    put(SHOW_ON_SPOT_MONITOR, camera_wish::on_spot_monitor);
    if (alarm.relay > 0) {
        log_printf(LOG_DEBUG, "VMD_ALM: %s relay %d\n", actions ? "close" : "open", alarm.relay);
        if (actions) {
            alarm_relay_hold(alarm.relay, alarm_of_motion(camera));
        } else {
            alarm_relay_release(alarm.relay, alarm_of_motion(camera));
        }
    }
}

void act(const motion_trigger& trigger, uint32_t mode) {
    const camera_number camera = trigger.camera;
    if (mode & TAKE_PICTURE) {
        log_printf(LOG_DEBUG, "VMD_ALM: collect VMD image from camera %d\n", camera.number());
        async_record(camera.number(), "REC", text_of(trigger));
    }
    if (mode & MOVE_CAMERA && trigger.zone != ACTIVITY_ZONE) {
        alarm_go_to_preset(alarm_kind::motion, camera, trigger.zone);
    }
    if (const int message = messages[camera.index()]; mode & PLAY_MESSAGE && message > 0) {
        alarm_play_message(message);
    }
    if (mode & EVALUATE_ZONES) {
        log_printf(LOG_DEBUG, "VMD_ALM: channel %d generated combinatorial alarm\n", camera.number());
    }
}

void tell_people(const motion_trigger& trigger, uint32_t mode) {
    const std::string camera = std::to_string(trigger.camera.number()), zone = std::to_string(trigger.zone);
    if (mode & REPORT) {
        log_printf(LOG_DEBUG, "VID_ALM: report alarm on channel %d\n", trigger.camera.number());
        arc_report_motion(trigger.camera);
    }
    if (sms_wanted(SMS_MOTION)) {
        sms_report("VMD", {camera, zone});
    }
    if (mail_wanted(MAIL_MOTION)) {
        const std::string where = safe_get_cam_title(trigger.camera) +
                                  local_time_text(time_current_secs(), ", at %H:%M:%S on %d-%m-%Y");
        const std::string text = mail_line("Site-Id", safe_get_site_id()) +
                                 mail_line("Activating-Channel", camera) + mail_line("Zone", zone) +
                                 mail_line("Camera", where);
        send_mail({.subject = "VMD-Report",
                   .text = text,
                   .camera = mode & MAIL_PICTURE ? trigger.camera.number() : 0,
                   .size = mail_resolution.get(),
                   .cause = "motion at camera " + camera});
    }
}

void raise_alarm(const motion_trigger& trigger) {
    const camera_number camera = trigger.camera;
    const uint32_t mode = modes[camera.index()];
    if (!is_armed(mode)) {
        return;
    }
    motion_alarm& alarm = alarms[camera.index()];
    alarm.until = os_clock::now() + std::chrono::seconds(extension);
    if (active_cameras.has(camera)) {
        return;
    }
    log_printf(LOG_DEBUG, "VMD_ALM: VMD triggered on %d/%d\n", camera.number(), trigger.zone);
    snmp_alarms_count(row_of(trigger).counter);
    active_cameras.add(camera);
    alarm.actions = mode;
    alarm.begin = time_current_secs();
    alarm.event = mode & WRITE_EVENT ? add_event(trigger, mode) : 0;
    alarm.relay = mode & SWITCH_RELAY ? relays[camera.index()].load() : 0;
    update_outputs();
    hold_outputs(camera, alarm);
    act(trigger, mode);
    tell_people(trigger, mode);
    if (mode & PROTECT) {
        log_printf(LOG_DEBUG, "VMD_ALM: protect VMD images on channel %d\n", camera.number());
        protect(alarm);
    }
}

void end_alarm(camera_number camera) {
    log_printf(LOG_DEBUG, "VMD_ALM: channel %d activity cleared\n", camera.number());
    motion_alarm& alarm = alarms[camera.index()];
    active_cameras.remove(camera);
    update_outputs();
    hold_outputs(camera, alarm);
    if (alarm.event != 0) {
        end_event(alarm);
    }
    if (alarm.actions & PROTECT) {
        log_printf(LOG_DEBUG, "VMD_ALM: update VMD image protection on channel %d\n", camera.number());
        protect(alarm);
    }
}

// Motion has begun, or goes on after a pause that the zones may have seen.
bool begins_for_zones(camera_number camera) {
    const auto now = os_clock::now();
    moving_for_zones.add(camera);
    return now - std::exchange(last_motion[camera.index()], now) > 2s;
}

// Not before its detector has noticed, or the zones would still see it and never look again.
bool ends_for_zones(camera_number camera) {
    const auto end = last_motion[camera.index()] + std::chrono::seconds(extension);
    const bool ended = end < os_clock::now() && !vmd_zone_alarm(camera, 0);
    moving_for_zones.put(camera, !ended);
    return ended;
}

// What was read or recognised is an event of its own, alarm or not.
void write_down(const motion_trigger& trigger) {
    if (!trigger.text.empty() && (trigger.kind == MOTION_TEXT || !without_events_of_analytics)) {
        event_entry entry = {};
        entry.camera = uint32_t(trigger.camera.number());
        set_field(entry.text, trigger.text);
        entry.type = EVENT_MOTION;
        entry.after = 1;
        entry.status = EVENT_CLOSED;
        dbase_add_entry(entry);
    }
}

std::vector<motion_trigger> take_triggers() {
    std::lock_guard guard(lock);
    std::vector<motion_trigger> taken;
    for (auto& motion : moving) {
        if (motion) {
            taken.push_back(*std::exchange(motion, {}));
        }
    }
    std::ranges::move(std::exchange(noticed, {}), std::back_inserter(taken));
    return taken;
}

soon_task::duration update_alarms() {
    bool zones_change = false;
    for (const motion_trigger& trigger : scripted ? std::vector<motion_trigger>() : take_triggers()) {
        write_down(trigger);
        raise_alarm(trigger);
        zones_change |= begins_for_zones(trigger.camera);
    }
    const bool renews_protection = partition_changed.exchange(false); // however the alarm ends
    for (const camera_number camera : active_cameras.get().cameras()) {
        const motion_alarm& alarm = alarms[camera.index()];
        if (alarm.until < os_clock::now()) {
            end_alarm(camera);
        } else if (renews_protection && alarm.actions & PROTECT) {
            protect(alarm);
        }
    }
    for (const camera_number camera : moving_for_zones.cameras()) {
        zones_change |= ends_for_zones(camera);
    }
    if (zones_change) {
        zones_evaluate();
    }
    return (active_cameras.get() | moving_for_zones).empty() ? soon_task::DONE : 1s;
}

} // namespace

void vmd_alarms_init() {
    const int count = config.recorder ? MAX_CAMERAS : 1; // whatever comes from the network, too
    create_sysvars<SV_VMD>({
        {"vmd_active", active_cameras, SV_READ_ONLY | SV_NO_STORE},
        {"vmd_enable", enabled_cameras, choose_cameras},
        {"vmd_mode", sv_part(modes, 0, count), choose_cameras},
        {"vmd_relay", sv_part(relays, 0, count), sv_within(0, 64)},
        {"vmd_audio", sv_part(messages, 0, count), 0},
        {"vmd_mail_res", mail_resolution, "TN"},
        {"va_disable_db_events", without_events_of_analytics, 0},
        {"vmd_scripted", scripted, 0, [] { task.run_soon(); }},
        {"vmd_pre_alarm", seconds_before, sv_within(0, 3600).cut(),
         [] { record_profiles_set_pretrigger(int(seconds_before)); }},
        {"vmd_alm_duration", seconds_after},
        {"vmd_protection", protected_seconds},
        {"vmd_pulse_ext", extension, sv_within(1, INT32_MAX).cut()},
    });
}

void vmd_alarms_start() {
    choose_cameras();
    record_profiles_set_pretrigger(int(seconds_before));
    motion_triggered.listen(motion_seen);
    task.start("VMD_ALM", update_alarms);
    partition_begun.listen([](const partition_change&) {
        partition_changed = true;
        task.run_soon();
    });
}

mask64 cameras_in_alarm() {
    return active_cameras.get() | zone_alarm_cameras();
}
