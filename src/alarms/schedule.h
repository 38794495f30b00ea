#pragma once

// When the site is set by itself: by the day of the week, extra secure in a window of each day and on
// holidays. The variables timer_set and timer_unset hold a second of the day for each weekday, from Sunday
// on.

#include <atomic>
#include <cstdint>

extern std::atomic<uint32_t>
    timer_enable; // a bit for each who may set the site; the lowest two: the schedule

void schedule_init(); // its variables, those of the holidays, and holiday.cgi

bool schedule_is_on();
int scheduled_state(int64_t local_seconds); // 0 unset, 1 set, 2 override
