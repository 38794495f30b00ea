#pragma once

// The meaning of the battery-backed words, which survive power cuts and restarts.

#include "base/mask64.h"

#include <cstdint>
#include <string>

enum rtc_slot : unsigned {
    RTC_ERROR_DETAIL = 1, // interrupt or script line of an error; -1: none
    RTC_SCRIPT_ERROR = 2,
    RTC_RESTART_CODE = 3, // 0: none
    RTC_ERROR_RANGES = 4, // three words: first slot in the high half, count in the low half
    RTC_FTP_STATE = 16,
    RTC_TERMINAL_HIGH = 17,
    RTC_TERMINAL_LOW = 18,
    RTC_STEADY_TIME = 19,   // unit/steadytime.h
    RTC_CLOCK_DOUBTED = 20, // seconds
    RTC_PROTECTED_RUN = 21, // store/protection.cpp
    RTC_PROTECTED_UNTIL = 22,
    RTC_SKIP_COUNT = 23,    // bit 0: this start does not count as a restart
    RTC_TOTAL_SECONDS = 24, // of all runs
    RTC_OVERRIDE_END = 25,
    RTC_SET_END = 26,
    RTC_UNSET_END = 27,
    RTC_ALARM_STATE = 28,
    RTC_WRITE_ONCE_FLAGS = 29,
    RTC_WRITE_ONCE_RANGE = 30,
    RTC_COUNTERS = 31, // byte 0 starts, byte 1 drive failures
    RTC_CAM_FAIL = 32,
    RTC_CAM_FAIL_HIGH = 33,
    RTC_VIBRATION_LO = 34,
    RTC_VIBRATION_HI = 35,
    RTC_ASSERT_FILE = 36, // four words
    RTC_ASSERT_LINE = 40,
    RTC_DBASE_RESET = 41,
    RTC_RUN_VALID = 42,
    RTC_RUN_SECONDS = 43,
    RTC_LAST_ALIVE = 44,
    RTC_BOOT_MARKER = 45,
    RTC_REBOOT_COUNT = 46,
    RTC_LAST_BOOT = 47,
    RTC_SLOTS = 48,
    RTC_WORDS = 256, // those behind the unit's are free for its owner's programs
};
constexpr bool rtcvar_is_own(unsigned slot) { // the unit's; those before have always been open to programs
    return slot >= RTC_FTP_STATE && slot < RTC_SLOTS;
}

uint32_t rtcvar_get(rtc_slot slot); // 0 without battery-backed memory
void rtcvar_set(rtc_slot slot, uint32_t value);

// Once at the start: 0 for a normal one, else a safe_mode_reason.
int rtc_boot_check();
void rtcvar_prepare(); // makes a new unit's memory such that its first start is a normal one

void rtcvar_clear_reboot_count(); // before every controlled restart or stop
uint32_t rtcvar_get_reboot_count();

struct run_time {
    uint32_t seconds;   // of the last run
    int32_t last_alive; // UTC
};
run_time rtcvar_get_run_time();
void rtcvar_set_run_time(uint32_t run_seconds, int32_t now); // every second

void rtcvar_set_assert_location(const char* file, int line);
int rtcvar_get_assert_location(std::string& file); // the line

void rtcvar_set_wo_range(uint32_t partitions);
uint32_t rtcvar_get_wo_range();
void rtcvar_set_wo_flags(uint32_t flags);
uint32_t rtcvar_get_wo_flags();

struct alarm_timers {
    uint32_t state;
    int32_t set_end;
    int32_t unset_end;
    int32_t override_end;
};
alarm_timers rtcvar_get_timer_state();
void rtcvar_set_system_state(uint32_t state);
void rtcvar_set_forced_set_end(int32_t time);
void rtcvar_set_forced_unset_end(int32_t time);
void rtcvar_set_forced_override_end(int32_t time);

void rtcvar_set_dbase_reset_time(int32_t time);
int32_t rtcvar_get_dbase_reset_time();

uint32_t rtcvar_get_vibration_lo();
uint32_t rtcvar_get_vibration_hi();
void rtcvar_clear_vibration_lo(uint32_t value); // 0 clears, anything else is ignored
void rtcvar_clear_vibration_hi(uint32_t value);

// What happened since it was last asked for.
void rtcvar_count_boot();
uint32_t rtcvar_take_boot_count();
uint32_t rtcvar_take_drive_fail();
void rtcvar_add_cam_fail_mask(mask64 cameras);
std::string rtcvar_take_cam_fail_string();
