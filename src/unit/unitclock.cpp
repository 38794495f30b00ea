#include "unit/unitclock.h"

#include "base/format.h"
#include "base/number.h"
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
    return utc_time_text(seconds + utc_offset_at(seconds), format);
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

std::string utc_offset_text(int64_t seconds) {
    return strprintf("%+05d", utc_offset_at(seconds) / 36);
}

std::optional<int64_t> moment_from_text(std::string_view text) {
    tm parts = {};
    int* const fields[] = {&parts.tm_hour, &parts.tm_min, &parts.tm_sec,
                           &parts.tm_mday, &parts.tm_mon, &parts.tm_year};
    if (text.find(':') == text.npos) {
        return leading_number<int32_t>(text);
    }
    for (int* field : fields) {
        const std::optional<int> value = take_number(text);
        if (!value) {
            return {};
        }
        *field = *value;
        text.remove_prefix(text.starts_with(':'));
    }
    --parts.tm_mon;
    return parts.tm_year < 3 || parts.tm_year > 137 ? -1 : timegm(&parts);
}
