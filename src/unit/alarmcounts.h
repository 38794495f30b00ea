#pragma once

// How often alarms and failures of each kind have come since the start, for who watches over many units.

#include <cstdint>

enum alarm_counter : int {
    COUNT_DETECTORS = 0,
    COUNT_MOTION_ZONES = 1,
    COUNT_ACTIVITY = 2,
    COUNT_OWNERS_INPUTS = 3, // module 15 of alarms/alarmio.h
    COUNT_ZONES = 4,
    COUNT_TEXTS = 5,
    COUNT_TEXT_EVENTS = 6,
    COUNT_SYSTEM_INPUTS = 8, // unit/zoneinputs.h
    COUNT_PLATES = 9,
    COUNT_ANALYTICS = 10,
    COUNT_REPORTS = 11, // that receiving centres have
    COUNT_CAMERAS_FAILED = 12,
    COUNT_CAMERAS_OMITTED = 14,
    ALARM_COUNTERS = 18,
};

void snmp_alarms_count(int counter, uint32_t more = 1);
uint32_t snmp_alarms_counted(int counter); // 0 for a number without a counter
