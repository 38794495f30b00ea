#include "unit/unitclock.h"

#include "base/format.h"
#include "board/chips/clock.h"
#include "drivers/rtc.h"
#include "os/log.h"
#include "os/timerfn.h"

#include <ctime>

std::atomic<int32_t> utc_offset = 0;
sv_text<32> locale_name("GMT");

void time_start() {
    const int32_t seconds = rtc_seconds();
    log_printf(LOG_DEBUG, "TIME: (time_ms_all) initialising soft_secs to %d\n", seconds);
    timerfn_set_clock(int64_t(seconds) * 1000 + clock_chip_ms());
}

int32_t time_current_secs() {
    return timerfn_seconds();
}

void time_secs_ms(int32_t* seconds, int32_t* milliseconds) {
    const int64_t now = timerfn_clock();
    *seconds = int32_t(now / 1000);
    *milliseconds = int32_t(now % 1000);
}

int32_t safe_get_utc_offset() {
    return utc_offset;
}

std::string safe_get_locale() {
    return locale_name.get();
}

std::string local_time_text(int64_t seconds, const char* format) {
    return utc_time_text(seconds + utc_offset, format);
}

std::string utc_time_text(int64_t seconds, const char* format) {
    const time_t time = seconds;
    tm parts;
    gmtime_r(&time, &parts);
    char text[128];
    return {text, strftime(text, sizeof text, format, &parts)};
}

std::string utc_offset_text() {
    return strprintf("%+05d", utc_offset / 36);
}
