#include "alarms/vmdalarms.h"

#include "alarms/globalrelays.h"
#include "alarms/vmd.h"
#include "base/format.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/task.h"
#include "pictures/recordprofiles.h"
#include "recording/recorder.h"
#include "store/timelist.h"
#include "sysvars/unitvars.h"
#include "unit/eeprom.h"
#include "unit/events.h"
#include "unit/unitclock.h"
#include "unit/zoneinputs.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>

namespace {

using namespace std::chrono_literals;

enum motion_action : uint32_t { // bits of "vmd_mode"
    WRITE_EVENT = 0x1,
    RECORD_AT_ONCE = 0x2,
    RECORD = 0x4,
    ARMED_ALWAYS = 0x10,
    PROTECT = 0x40,
    SWITCH_RELAY = 0x100,
    EVALUATE_ZONES = 0x400,
    MARK_END = 0x800,
    ARMED_UNSET = 0x4000,
    ARMED_SET = 0x8000,
    ARMED_OVERRIDE = 0x10000,
};
constexpr uint32_t ARMED_EVER = ARMED_ALWAYS | ARMED_UNSET | ARMED_SET | ARMED_OVERRIDE;

// What arms a camera in each state of the site; the last four are changes under way
constexpr uint32_t armed_by_state[] = {ARMED_UNSET, ARMED_SET,      ARMED_OVERRIDE, ARMED_SET,
                                       ARMED_SET,   ARMED_OVERRIDE, ARMED_OVERRIDE};

sv_mask active_cameras, enabled_cameras;
sv_array<uint32_t, MAX_CAMERAS> modes;
sv_array<int32_t, MAX_CAMERAS> relays;
std::atomic<uint32_t> seconds_before = 2, seconds_after = 10, protected_seconds = 86400, extension = 5;

struct motion_alarm {
    uint32_t actions = 0; // as they were when it began
    int32_t begin = 0;    // of the unit's clock
    os_clock::time_point until = {};
    int64_t event = 0;
    int relay = 0; // that it holds
};
std::array<motion_alarm, MAX_CAMERAS> alarms; // of the active cameras

std::mutex lock;
mask64 moving;                      // since the task last looked
std::array<int, MAX_CAMERAS> zones; // of the last motion
soon_task& task = *new soon_task;

void motion_seen(int camera, int zone) {
    std::lock_guard guard(lock);
    moving.add(camera);
    zones[size_t(camera - 1)] = zone;
    task.run_soon();
}

void choose_cameras() {
    mask64 watched;
    for (const int camera : enabled_cameras.get() & mask64::first(MAX_CAMERAS)) {
        watched.put(camera, modes[size_t(camera - 1)] & ARMED_EVER);
    }
    vmd_set_cameras(watched);
}

bool is_armed(uint32_t mode) {
    const uint32_t state = uint32_t(get_site_state());
    return mode & (ARMED_ALWAYS | (state < std::size(armed_by_state) ? armed_by_state[state] : 0));
}

int64_t add_event(int camera, int zone) {
    event_entry entry = {};
    entry.camera = uint32_t(camera);
    set_field(entry.text, zone == ACTIVITY_ZONE ? "Activity" : strprintf("VMD Zone %d", zone));
    entry.sub_number = uint32_t(zone);
    entry.type = EVENT_MOTION;
    entry.before = seconds_before;
    const int64_t id = dbase_new_entry();
    dbase_write_entry(id, entry);
    return id;
}

void end_event(const motion_alarm& alarm) {
    event_entry entry = {};
    entry.after = uint32_t(std::max(time_current_secs() - alarm.begin, 1));
    entry.status = alarm.actions & MARK_END ? EVENT_CLOSED : 0;
    dbase_write_entry(alarm.event, entry);
}

void protect(const motion_alarm& alarm) {
    const auto in_future = [now = int64_t(time_current_secs())](uint32_t seconds) {
        return int32_t(std::min<int64_t>(now + seconds, INT32_MAX));
    };
    fs_protect(alarm.begin - int32_t(seconds_before), in_future(seconds_after), in_future(protected_seconds));
}

void hold_relay(motion_alarm& alarm, int relay) {
    log_printf(LOG_DEBUG, "VMD_ALM: close relay %d\n", relay);
    alarm.relay = relay;
    relay_contact_on(relay);
}

void release_relay(motion_alarm& alarm) {
    const int relay = std::exchange(alarm.relay, 0);
    if (std::ranges::find(alarms, relay, &motion_alarm::relay) == alarms.end()) {
        relay_contact_off(relay);
    }
}

// What all alarms have in common
void update_outputs() {
    mask64 recorded;
    for (const int camera : active_cameras.get()) {
        recorded.put(camera, alarms[size_t(camera - 1)].actions & (RECORD | RECORD_AT_ONCE));
    }
    as_alarm_mask_changed(recorded, alarm_source::motion);
    grelay_set(GRELAY_MOTION, !active_cameras.get().empty());
    sysvar_changed("vmd_active");
}

void raise_alarm(int camera, int zone) {
    const uint32_t mode = modes[size_t(camera - 1)];
    if (!is_armed(mode)) {
        return;
    }
    motion_alarm& alarm = alarms[size_t(camera - 1)];
    alarm.until = os_clock::now() + std::chrono::seconds(extension);
    if (active_cameras.has(camera)) {
        return;
    }
    log_printf(LOG_DEBUG, "VMD_ALM: VMD triggered on %d/%d\n", camera, zone);
    active_cameras.add(camera);
    alarm.actions = mode;
    alarm.begin = time_current_secs();
    alarm.event = mode & WRITE_EVENT ? add_event(camera, zone) : 0;
    update_outputs();
    if (mode & PROTECT) {
        log_printf(LOG_DEBUG, "VMD_ALM: protect VMD images on channel %d\n", camera);
        protect(alarm);
    }
    if (const int relay = relays[size_t(camera - 1)]; mode & SWITCH_RELAY && relay > 0) {
        hold_relay(alarm, relay);
    }
    if (mode & EVALUATE_ZONES) {
        zones_evaluate();
    }
}

void end_alarm(int camera) {
    log_printf(LOG_DEBUG, "VMD_ALM: channel %d activity cleared\n", camera);
    motion_alarm& alarm = alarms[size_t(camera - 1)];
    active_cameras.remove(camera);
    update_outputs();
    if (alarm.event != 0) {
        end_event(alarm);
    }
    if (alarm.actions & PROTECT) {
        log_printf(LOG_DEBUG, "VMD_ALM: update VMD image protection on channel %d\n", camera);
        protect(alarm);
    }
    if (alarm.relay != 0) {
        release_relay(alarm);
    }
    if (alarm.actions & EVALUATE_ZONES) {
        zones_evaluate();
    }
}

soon_task::duration update_alarms() {
    mask64 triggered;
    std::array<int, MAX_CAMERAS> at;
    {
        std::lock_guard guard(lock);
        triggered = std::exchange(moving, {});
        at = zones;
    }
    for (const int camera : triggered) {
        raise_alarm(camera, at[size_t(camera - 1)]);
    }
    for (const int camera : active_cameras.get()) {
        if (alarms[size_t(camera - 1)].until < os_clock::now()) {
            end_alarm(camera);
        }
    }
    return active_cameras.get().empty() ? soon_task::DONE : 1s;
}

} // namespace

void vmd_alarms_init() {
    const int count = std::min(config.cameras, MAX_CAMERAS);
    create_sysvars<SV_VMD>({
        {"vmd_active", active_cameras, SV_READ_ONLY | SV_NO_STORE},
        {"vmd_enable", enabled_cameras, choose_cameras},
        {"vmd_mode", sv_part(modes, 0, count), choose_cameras},
        {"vmd_relay", sv_part(relays, 0, count), sv_within(0, 64)},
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
    vmd_hook_set(motion_seen);
    task.start("VMD_ALM", update_alarms);
}
