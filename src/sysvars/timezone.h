#pragma once

// The time zone chosen by "timezone_data": its file on the application drive tells the offset, the names and
// the days on which daylight saving begins and ends.

#include <cstdint>
#include <string>

int clock_init_timezones(); // 1 when daylight-saving days are known, else 0
void clock_check_dst(bool force);
int32_t clock_summer_offset(); // seconds; 0 in standard time

// For other times than now: the clocks may have changed since, or will do so until then.
int32_t clock_offset_at(int64_t time); // seconds that local time is ahead of UTC
int64_t clock_time_of_local(int64_t local);
std::string clock_text_at(int64_t time, const char* format); // local, as strftime
