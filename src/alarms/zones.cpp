#include "alarms/zones.h"

#include "alarms/alarmio.h"
#include "alarms/detectors.h"
#include "alarms/globalrelays.h"
#include "alarms/sitestate.h"
#include "alarms/vmd.h"
#include "alarms/zonealarms.h"
#include "disks/drivemgr.h"
#include "hub/sysvar.h"
#include "pictures/recordprofiles.h"
#include "pictures/textalarms.h"
#include "store/totals.h"
#include "unit/alarmcounts.h"
#include "unit/zoneinputs.h"

#include <bit>
#include <mutex>
#include <utility>

namespace {

enum arming : uint32_t { // bits of "alarm_mode"
    ARMED_ALWAYS = 0x10,
    OVERRIDES_SITE = 0x80000,
    ARMED_UNSET = 0x100000,
    ARMED_SET = 0x200000,
    ARMED_OVERRIDE = 0x400000,
};

// The last four are changes under way.
constexpr uint32_t armed_by_state[] = {ARMED_UNSET, ARMED_SET,      ARMED_OVERRIDE, ARMED_SET,
                                       ARMED_SET,   ARMED_OVERRIDE, ARMED_OVERRIDE};

using zone_numbers = sv_array<uint32_t, ZONES>; // a source for each zone; 0: none
zone_numbers modes, base, or_first, or_second, and_also, and_not;
uint32_t alarms = 0; // with the zone that sets the site

struct source_kind {
    int first, count;
    bool (*is_active)(int index); // from 0
    int counter = -1;             // of how often it was found active; below 0: none
};
constexpr source_kind kinds[] = {
    {1, 32, [](int index) { return detector_is_active(index + 1); }, COUNT_DETECTORS},
    {33, 16, [](int index) { return vmd_zone_alarm(camera_number::at(index), 0); }},
    {65, 16, [](int input) { return system_zone_inputs.has(input + 1); }, COUNT_SYSTEM_INPUTS},
    {81, 16, [](int index) { return vmd_zone_alarm(camera_number::at(index + 16), 0); }},
    {97, 16, [](int bit) { return cbus_read_input(15, bit) > 0; }, COUNT_OWNERS_INPUTS},
    {113, 16, [](int index) { return vmd_zone_alarm(camera_number::at(index), 0); }},
    {129, 32, [](int input) { return text_zone_inputs().has(input + 1); }, COUNT_TEXTS},
};

bool is_active(uint32_t source) {
    for (const source_kind& kind : kinds) {
        const int64_t index = int64_t(source) - kind.first;
        if (index < 0 || index >= kind.count) {
            continue;
        }
        const bool active = kind.is_active(int(index));
        if (active && kind.counter >= 0) {
            snmp_alarms_count(kind.counter);
        }
        return active;
    }
    return false;
}

bool sources_alarm(size_t zone) {
    return (is_active(base[zone]) || is_active(or_first[zone]) || is_active(or_second[zone])) &&
           (and_also[zone] == 0 || is_active(and_also[zone])) && !is_active(and_not[zone]);
}

uint32_t find_alarms(uint32_t armed) {
    uint32_t found = 0;
    for (size_t zone = 0; zone < ZONES; ++zone) {
        if (modes[zone] & (armed | ARMED_ALWAYS | ZONE_SITE_CONTACT) && sources_alarm(zone)) {
            found |= uint32_t(1) << zone;
        }
    }
    return found;
}

// The last one that is told to; 0: none
uint32_t site_contact() {
    uint32_t contact = 0;
    for (size_t zone = 0; zone < ZONES; ++zone) {
        contact = modes[zone] & ZONE_SITE_CONTACT ? uint32_t(1) << zone : contact;
    }
    return contact;
}

site_state wanted_by(uint32_t contact, uint32_t found) {
    if (contact == 0) {
        return SITE_UNKNOWN;
    }
    const uint32_t mode = modes[size_t(std::countr_zero(contact))];
    return !(found & contact) ? SITE_UNSET : mode & OVERRIDES_SITE ? SITE_OVERRIDE : SITE_SET;
}

void begin_alarm(size_t zone) {
    zone_alarm_begin(int(zone) + 1, modes[zone], {base[zone], or_first[zone]});
}

void evaluate() {
    static std::mutex one_at_a_time;
    std::lock_guard guard(one_at_a_time);
    detectors_update();
    const auto state = size_t(get_site_state());
    const bool is_known = state < std::size(armed_by_state);
    const uint32_t found = find_alarms(is_known ? armed_by_state[state] : 0);
    const uint32_t contact = site_contact();
    site_state_follow_contact(wanted_by(contact, found));
    if (!is_known) {
        return;
    }
    const uint32_t shown = found & ~contact;
    if (zones_in_alarm.exchange(shown) != shown) {
        sysvar_changed("zone_active");
    }
    const uint32_t changed = std::exchange(alarms, found) ^ found;
    for (int zone = 0; zone < ZONES; ++zone) {
        if (changed >> zone & 1) {
            if (found >> zone & 1) {
                begin_alarm(size_t(zone));
            } else {
                zone_alarm_end(zone + 1);
            }
        }
    }
    grelay_set(GRELAY_ZONE_ALARM, shown != 0);
}

void mode_changed(int zone) {
    zone_alarm_change(zone + 1, modes[size_t(zone)]);
    zones_evaluate();
}

} // namespace

void zones_init() {
    create_sysvars<SV_ZONES>({
        {"alarm_mode", modes, 0, mode_changed},
        {"zone_base", base, 0, zones_evaluate},
        {"zone_or", or_first, 0, zones_evaluate},
        {"zone_or_2", or_second, 0, zones_evaluate},
        {"zone_and", and_also, 0, zones_evaluate},
        {"zone_not", and_not, 0, zones_evaluate},
        {"zone_active", zones_in_alarm, SV_READ_ONLY | SV_NO_STORE},
        {"alm_zones", sv_get([] { return uint32_t(ZONES); }), SV_NO_STORE},
    });
    detectors_init();
    zone_alarms_init();
}

void zones_start() {
    zone_alarms_start();
    zones_changed.listen(evaluate);
    drive_alarm_raised.listen([](bool failed) { system_zone_input_set(ZONE_INPUT_DISK, failed); });
    protection_full.listen([](bool full) { system_zone_input_set(ZONE_INPUT_PROTECTION, full); });
    zones_evaluate();
}
