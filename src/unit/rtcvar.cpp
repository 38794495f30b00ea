#include "unit/rtcvar.h"

#include "board/chips/clock.h"
#include "board/options.h"
#include "drivers/rtc.h"
#include "hub/config.h"
#include "os/log.h"

#include <algorithm>
#include <cstring>
#include <mutex>

namespace {

constexpr uint32_t MARKER = 0x12345678;
constexpr uint32_t REBOOT_LIMIT = 15;
constexpr uint32_t FORCED_LIMIT = 240; // written by those who want engineering mode at the next start
constexpr int32_t RAPID_SECONDS = 3600;
constexpr uint32_t MAX_COUNT = 255;
constexpr size_t ASSERT_FILE_SIZE = 16;

std::mutex change_lock; // around every read that leads to a write

uint32_t take_byte(int shift) {
    std::lock_guard guard(change_lock);
    const uint32_t counters = rtcvar_get(RTC_COUNTERS);
    rtcvar_set(RTC_COUNTERS, counters & ~(0xFFu << shift));
    return counters >> shift & 0xFF;
}

int leave_for_safe_mode(const char* reason, int mode) {
    log_printf(LOG_DEBUG, "%s", reason);
    rtcvar_clear_reboot_count();
    return mode;
}

int count_rapid_boot(uint32_t count, bool long_ago) {
    if (long_ago) {
        return leave_for_safe_mode("RTC_DRV: reset boot count\n", SAFE_MODE_OFF);
    }
    if (!options.restarted) { // the power was away, which is no fault of the unit
        return SAFE_MODE_OFF;
    }
    ++count;
    log_printf(LOG_DEBUG, "RTC_DRV: boot_count incremented to  %u\n", count);
    if (count >= REBOOT_LIMIT) {
        return leave_for_safe_mode("RTC_DRV: max reboot count exceeded\n", SAFE_MODE_REBOOT_COUNT);
    }
    rtcvar_set(RTC_REBOOT_COUNT, count);
    return SAFE_MODE_OFF;
}

} // namespace

uint32_t rtcvar_get(rtc_slot slot) {
    uint32_t value = 0;
    rtc_drv_sysvar_read(slot, &value);
    return value;
}

void rtcvar_set(rtc_slot slot, uint32_t value) {
    rtc_drv_sysvar_write(slot, value);
}

void rtcvar_prepare() {
    if (clock_chip_fresh()) {
        rtcvar_set(RTC_BOOT_MARKER, MARKER);
        clock_chip_prepared();
    }
}

int rtc_boot_check() {
    const bool counting = !(rtcvar_get(RTC_SKIP_COUNT) & 1);
    const int32_t last_boot = int32_t(rtcvar_get(RTC_LAST_BOOT));
    const uint32_t count = rtcvar_get_reboot_count();
    const int32_t now = rtc_seconds();
    if (counting) {
        rtcvar_set(RTC_LAST_BOOT, uint32_t(now));
    }
    if (rtcvar_get(RTC_BOOT_MARKER) != MARKER) {
        for (unsigned slot = 0; slot < RTC_SLOTS; ++slot) {
            rtcvar_set(rtc_slot(slot), 0);
        }
        log_printf(LOG_DEBUG, "RTC_DRV: First time in, setting BOOT magic number\n");
        rtcvar_set(RTC_BOOT_MARKER, MARKER);
        return SAFE_MODE_INIT;
    }
    if (counting) {
        rtcvar_count_boot();
    }
    if (count >= FORCED_LIMIT) {
        return leave_for_safe_mode("RTC_DRV: max reboot count exceeded - forced engmode\n", SAFE_MODE_USER);
    }
    if (count >= REBOOT_LIMIT) {
        return leave_for_safe_mode("RTC_DRV: max reboot count exceeded - engmode\n", SAFE_MODE_REBOOT_COUNT);
    }
    return counting ? count_rapid_boot(count, int64_t(now) - last_boot > RAPID_SECONDS) : int(SAFE_MODE_OFF);
}

void rtcvar_clear_reboot_count() {
    rtcvar_set(RTC_REBOOT_COUNT, 0);
}

uint32_t rtcvar_get_reboot_count() {
    return rtcvar_get(RTC_REBOOT_COUNT);
}

run_time rtcvar_get_run_time() {
    if (rtcvar_get(RTC_RUN_VALID) == MARKER) {
        return {rtcvar_get(RTC_RUN_SECONDS), int32_t(rtcvar_get(RTC_LAST_ALIVE))};
    }
    const int32_t now = rtc_seconds();
    rtcvar_set_run_time(0, now);
    rtcvar_set_dbase_reset_time(now);
    rtcvar_set(RTC_RUN_VALID, MARKER);
    return {0, now};
}

void rtcvar_set_run_time(uint32_t run_seconds, int32_t now) {
    rtcvar_set(RTC_RUN_SECONDS, run_seconds);
    rtcvar_set(RTC_LAST_ALIVE, uint32_t(now));
}

void rtcvar_set_assert_location(const char* file, int line) {
    uint32_t words[ASSERT_FILE_SIZE / sizeof(uint32_t)] = {};
    memcpy(words, file, strnlen(file, ASSERT_FILE_SIZE));
    for (unsigned i = 0; i < std::size(words); ++i) {
        rtcvar_set(rtc_slot(RTC_ASSERT_FILE + i), words[i]);
    }
    rtcvar_set(RTC_ASSERT_LINE, uint32_t(line));
}

int rtcvar_get_assert_location(std::string& file) {
    char name[ASSERT_FILE_SIZE];
    for (unsigned i = 0; i < sizeof name / sizeof(uint32_t); ++i) {
        const uint32_t word = rtcvar_get(rtc_slot(RTC_ASSERT_FILE + i));
        memcpy(name + i * sizeof word, &word, sizeof word);
    }
    file.assign(name, strnlen(name, sizeof name));
    return int(rtcvar_get(RTC_ASSERT_LINE));
}

void rtcvar_set_wo_range(uint32_t partitions) {
    rtcvar_set(RTC_WRITE_ONCE_RANGE, partitions);
}

uint32_t rtcvar_get_wo_range() {
    return rtcvar_get(RTC_WRITE_ONCE_RANGE);
}

void rtcvar_set_wo_flags(uint32_t flags) {
    rtcvar_set(RTC_WRITE_ONCE_FLAGS, flags);
}

uint32_t rtcvar_get_wo_flags() {
    return rtcvar_get(RTC_WRITE_ONCE_FLAGS);
}

alarm_timers rtcvar_get_timer_state() {
    return {rtcvar_get(RTC_ALARM_STATE), int32_t(rtcvar_get(RTC_SET_END)), int32_t(rtcvar_get(RTC_UNSET_END)),
            int32_t(rtcvar_get(RTC_OVERRIDE_END))};
}

void rtcvar_set_system_state(uint32_t state) {
    rtcvar_set(RTC_ALARM_STATE, state);
}

void rtcvar_set_forced_set_end(int32_t time) {
    rtcvar_set(RTC_SET_END, uint32_t(time));
}

void rtcvar_set_forced_unset_end(int32_t time) {
    rtcvar_set(RTC_UNSET_END, uint32_t(time));
}

void rtcvar_set_forced_override_end(int32_t time) {
    rtcvar_set(RTC_OVERRIDE_END, uint32_t(time));
}

void rtcvar_set_dbase_reset_time(int32_t time) {
    rtcvar_set(RTC_DBASE_RESET, uint32_t(time));
}

int32_t rtcvar_get_dbase_reset_time() {
    return int32_t(rtcvar_get(RTC_DBASE_RESET));
}

uint32_t rtcvar_get_vibration_lo() {
    return rtcvar_get(RTC_VIBRATION_LO);
}

uint32_t rtcvar_get_vibration_hi() {
    return rtcvar_get(RTC_VIBRATION_HI);
}

void rtcvar_clear_vibration_lo(uint32_t value) {
    if (value == 0) {
        rtcvar_set(RTC_VIBRATION_LO, 0);
    }
}

void rtcvar_clear_vibration_hi(uint32_t value) {
    if (value == 0) {
        rtcvar_set(RTC_VIBRATION_HI, 0);
    }
}

void rtcvar_count_boot() {
    std::lock_guard guard(change_lock);
    const uint32_t counters = rtcvar_get(RTC_COUNTERS);
    if ((counters & 0xFF) < MAX_COUNT) {
        rtcvar_set(RTC_COUNTERS, counters + 1);
    }
}

uint32_t rtcvar_take_boot_count() {
    return take_byte(0);
}

uint32_t rtcvar_take_drive_fail() {
    return take_byte(8);
}

void rtcvar_add_cam_fail_mask(mask64 cameras) {
    std::lock_guard guard(change_lock);
    rtcvar_set(RTC_CAM_FAIL, rtcvar_get(RTC_CAM_FAIL) | cameras.low);
    rtcvar_set(RTC_CAM_FAIL_HIGH, rtcvar_get(RTC_CAM_FAIL_HIGH) | cameras.high);
}

std::string rtcvar_take_cam_fail_string() {
    std::lock_guard guard(change_lock);
    const mask64 cameras(rtcvar_get(RTC_CAM_FAIL), rtcvar_get(RTC_CAM_FAIL_HIGH));
    rtcvar_set(RTC_CAM_FAIL, 0);
    rtcvar_set(RTC_CAM_FAIL_HIGH, 0);
    return mask64_to_list(cameras);
}
