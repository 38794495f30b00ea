#include "drivers/rtc.h"

#include "base/errors.h"
#include "board/chips/clock.h"
#include "drivers/i2cdrv.h"
#include "os/log.h"

#include <algorithm>
#include <ctime>

namespace {

constexpr uint32_t RAMTRON_ID = 0x10001; // with 2 KiB

rtc_drv_ops* driver;
size_t variables;
int probe_result = RTC_ABSENT;

} // namespace

int rtc_drv_ops::nv_write(size_t, const void*, size_t) {
    return sys::einval;
}

int rtc_drv_ops::nv_read(size_t, void*, size_t) {
    return sys::einval;
}

int rtc_drv_install(rtc_drv_ops* installed) {
    if (!installed || installed->id() == 0) {
        return sys::einval;
    }
    driver = installed;
    variables = 0;
    return 0;
}

int rtc_drv_nv_init(size_t wanted) {
    if (!driver) {
        return sys::einval;
    }
    variables = std::min(wanted, driver->nv_size() / sizeof(uint32_t));
    return driver->init();
}

int rtc_drv_set_date_time(const rtc_time& time) {
    return driver ? driver->set(time) : int(sys::einval);
}

int rtc_drv_get_date_time(rtc_time& time) {
    return driver ? driver->get(time) : int(sys::einval);
}

rtc_time rtc_time_of(int64_t seconds) {
    const time_t time = seconds;
    tm parts;
    gmtime_r(&time, &parts);
    return {parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday, parts.tm_hour, parts.tm_min, parts.tm_sec};
}

int64_t rtc_time_seconds(const rtc_time& time) {
    tm parts = {};
    parts.tm_year = time.year - 1900;
    parts.tm_mon = time.month - 1;
    parts.tm_mday = time.day;
    parts.tm_hour = time.hour;
    parts.tm_min = time.minute;
    parts.tm_sec = time.second;
    return timegm(&parts);
}

int32_t rtc_seconds() {
    rtc_time time;
    rtc_drv_get_date_time(time);
    return int32_t(rtc_time_seconds(time));
}

int rtc_set_seconds(int32_t seconds) {
    return rtc_drv_set_date_time(rtc_time_of(seconds));
}

int rtc_drv_sysvar_read(unsigned slot, uint32_t* value) {
    *value = 0;
    if (slot >= variables) {
        if (variables > 0) {
            log_printf(LOG_DEBUG,
                       "RTC_DRV: Attempt to read system variable %u, var num outside valid range\n", slot);
        }
        return sys::einval;
    }
    return driver->nv_read(slot * sizeof *value, value, sizeof *value);
}

int rtc_drv_sysvar_write(unsigned slot, uint32_t value) {
    if (slot >= variables) {
        if (variables > 0) {
            log_printf(
                LOG_DEBUG,
                "RTC_DRV: Attempt to write system variable %u (value %d), var num outside valid range\n",
                slot, int(value));
        }
        return sys::einval;
    }
    return driver->nv_write(slot * sizeof value, &value, sizeof value);
}

int board_rtc_probe() {
    uint8_t present = 0;
    if (i2c_get_wait(CLOCK_CHIP, 1, CLOCK_PRESENT, 1, &present) != 0 || present == 0) {
        log_printf(LOG_DEBUG, "NO RTC\r\n");
        soft_rtc_install();
        return probe_result = RTC_ABSENT;
    }
    log_printf(LOG_DEBUG, "RTC Detected\r\n");
    return probe_result = ramtron_install(RAMTRON_ID, CLOCK_CHIP, 1);
}

int board_rtc_state() {
    return probe_result;
}
