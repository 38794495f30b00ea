#pragma once

// What an alarm of a zone does, by the bits of its "alarm_mode": cameras are recorded faster and from before
// it began, their recordings protected, relays switched, people told; the event database hears of each.

#include "base/mask64.h"

#include <cstdint>

inline constexpr int ZONES = 32;

enum zone_action : uint32_t {
    ZONE_RECORDS = 0x2 | 0x4,
    ZONE_REPORTS = 0x8, // to receiving centres
    ZONE_TAKES_PICTURES = 0x20,
    ZONE_PROTECTS = 0x40,
    ZONE_MOVES_CAMERAS = 0x80,
    ZONE_SWITCHES_RELAY = 0x100,
    ZONE_PLAYS_MESSAGE = 0x200,
    ZONE_ON_SPOT_MONITOR = 0x1000,
    ZONE_SITE_CONTACT = 0x8000 | 0x80000, // sets and unsets the site: no alarm that is written down
    ZONE_INHIBITS_MOTION = 0x40000,       // of its cameras
    ZONE_OVERLAY = 0x800000,
    ZONE_MASKS_CAMERAS = 0x1000000,
};

void zone_alarms_init();
void zone_alarms_start();

struct zone_cause { // numbers of sources
    uint32_t source = 0;
    uint32_t other_source = 0; // that may have set it off as well; 0: none
};

// In order, without waiting: an alarm of zone 1 and up begins with this mode, has a new one, or ends.
void zone_alarm_begin(int zone, uint32_t mode, zone_cause cause);
void zone_alarm_change(int zone, uint32_t mode);
void zone_alarm_end(int zone);

mask64 zone_alarm_cameras(); // that belong to zones in alarm now
