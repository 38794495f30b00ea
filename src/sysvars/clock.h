#pragma once

// Setting the unit's clock: by hand, by a time server, and back to the clock chip when they have parted.

#include "drivers/rtc.h"

#include <cstdint>
#include <string>

void init_clock_sysvars(); // and the checks of every second

void clock_set_rtc_logged(int32_t seconds, const char* reason); // UTC; the event database hears of it
void clock_adjust(int64_t milliseconds, const char* reason);    // moves it by so much
void adjust_time_and_set(int64_t milliseconds);
void set_rtc_date_and_time(const rtc_time& time);
void set_rtc_date(int day, int month, int year);
void set_rtc_time(int hour, int minute, int second);
void clock_sync_soft_clock();
void clock_check_last_run(int32_t halted); // its events lie in the future when the clock was ahead

std::string clock_date_text(int32_t seconds); // local time, in the order that date_format asks for

void time_set_utc_offset_and_locale(int32_t offset, const char* zone);

// Read and cleared, for those who must follow: seconds that the clock jumped, and that local time moved.
int32_t clock_take_jump();
int32_t clock_take_offset_change();
void clock_set_base_utc_offset(int32_t seconds); // local time has been like this since the start
