#pragma once

// The time zone chosen by "timezone_data": its file on the application drive tells the offset, the names and
// the days on which daylight saving begins and ends.

#include <cstdint>

int clock_init_timezones(); // 1 when daylight-saving days are known, else 0
void clock_check_dst(bool force);
int32_t clock_summer_offset(); // seconds; 0 in standard time
