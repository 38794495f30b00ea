#pragma once

// What time it is at the unit: UTC from the battery-backed clock, and the local time of its zone.

#include "hub/sysvar.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

void time_start(); // from the clock chip; once, before anybody asks

int32_t time_current_secs(); // since 1970 UTC
void time_secs_ms(int32_t* seconds, int32_t* milliseconds);

// The latest that anybody may set, the end of 2037: three weeks later a clock of 32 bits falls back to 1901.
inline constexpr int32_t LATEST_TIME = 2'145'916'799;

int32_t safe_get_utc_offset(); // seconds that local time is ahead of UTC
std::string safe_get_locale(); // the zone's short name, such as "GMT"

// The clocks may have changed since another time, or will do so until then: the time zone knows.
int32_t utc_offset_at(int64_t seconds);
int64_t utc_of_local(int64_t local); // of an hour that comes twice the first; one left out is the next

// As strftime; the seconds are UTC in both.
std::string local_time_text(int64_t seconds, const char* format); // as the clocks were set then
std::string utc_time_text(int64_t seconds, const char* format);
std::string utc_offset_text(); // of now: "+0550" for five and a half hours
std::string utc_offset_text(int64_t seconds);

// Seconds since 1970, or hour:minute:second:day:month:year with the year counted from 1900. -1 for a year
// that no clock knows.
std::optional<int64_t> moment_from_text(std::string_view text);

// The clock module sets these.
extern std::atomic<int32_t> utc_offset;
extern sv_text<32> locale_name;
