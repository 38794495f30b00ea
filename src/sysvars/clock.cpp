#include "sysvars/clock.h"

#include "base/format.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "sysvars/timezone.h"
#include "unit/eventlog.h"
#include "unit/events.h"
#include "unit/unitclock.h"

#include <atomic>
#include <cstdlib>
#include <mutex>

namespace {

constexpr int32_t DAY = 86400;
constexpr int32_t TOLERANCE = 2; // seconds between the unit's clock and the chip
constexpr int32_t TOLD_JUMP = 60;
constexpr int LAST_YEAR = 2037;
constexpr const char* MACHINE = "this machine"; // has set its own clock, which the chip follows

std::atomic<int32_t> date_format;
std::atomic<int32_t> time_format;
std::atomic<int32_t> jump;
std::atomic<int32_t> offset_change;
std::atomic<int32_t> known_offset;

void tell_event_database(int32_t now, int32_t previous, const char* reason) {
    std::string event = strprintf("RTC reset (%s)", reason);
    if (event.size() > sizeof event_entry::text) {
        event.resize(sizeof event_entry::text - 1);
        event += ')';
    }
    event_line_write(now, 0, event, utc_time_text(previous, "(%H:%M:%S %d/%b/%Y)"));
}

void tell_people(int32_t now, int32_t previous, const char* reason) {
    tell_event_database(now, previous, reason);
    if (std::abs(int64_t(now) - previous) > TOLD_JUMP) {
        errlog_printf("The clock was set (%s). Before it was %s, now", reason,
                      local_time_text(previous, "%H:%M:%S on %d-%m-%Y").c_str());
    }
}

void set_soft_clock(int32_t seconds, const char* reason) {
    const int32_t previous = time_current_secs();
    timerfn_set_clock(int64_t(seconds) * 1000);
    jump += seconds - previous;
    tell_people(seconds, previous, reason);
}

void offset_moved() {
    const int32_t offset = utc_offset;
    offset_change += offset - known_offset.exchange(offset);
}

void set_by_page(uint32_t seconds) {
    clock_set_rtc_logged(int32_t(seconds), "Webpage");
}

} // namespace

void init_clock_sysvars() {
    known_offset = utc_offset.load();
    create_sysvars<SV_SYSTEM>({
        {"current_julian", sv_get([] { return uint32_t(time_current_secs()); }, set_by_page), SV_NO_STORE,
         sv_within(0, LATEST_TIME)},
        {"date_format", date_format, 0, sv_on_off},
        {"locale", locale_name, SV_NO_STORE},
        {"time_format", time_format, 0, sv_on_off},
        {"utc_offset", utc_offset, offset_moved},
    });
    timerfn_add_second_hook([](int32_t, uintptr_t) { clock_check_dst(false); }, 0);
    timerfn_add_moment_hook(60, 30, [](int32_t) { clock_sync_soft_clock(); });
}

void clock_set_rtc_logged(int32_t seconds, const char* reason) {
    rtc_set_seconds(seconds);
    set_soft_clock(seconds, reason);
    clock_check_dst(true);
}

void clock_adjust(int64_t milliseconds, const char* reason) {
    const int64_t before = timerfn_clock();
    const int64_t now = before + milliseconds;
    if (now < 0 || now / 1000 > LATEST_TIME) {
        log_printf(LOG_DEBUG, "CLOCK: refused from %s: no clock of the unit can show that time\n", reason);
        return;
    }
    if (now / 1000 != before / 1000) {
        clock_set_rtc_logged(int32_t(now / 1000), reason);
    }
    timerfn_set_clock(now);
}

void adjust_time_and_set(int64_t milliseconds) {
    clock_adjust(milliseconds, "adjust_time_and_set");
}

void set_rtc_date_and_time(const rtc_time& parts) {
    if (parts.year > LAST_YEAR) {
        log_printf(LOG_DEBUG, "CLOCK: no clock of the unit can show the year %d\n", parts.year);
        return;
    }
    const int32_t before = rtc_seconds();
    rtc_drv_set_date_time(parts);
    const int32_t now = rtc_seconds();
    jump += now - before;
    log_printf(LOG_DEBUG, "CLOCK: (set_rtc_date_and_time) initialising soft_secs to %d\n", now);
    timerfn_set_clock(int64_t(now) * 1000);
    clock_check_dst(true);
}

void set_rtc_date(int day, int month, int year) {
    set_rtc_date_and_time({year, month, day, -1, -1, -1});
}

void set_rtc_time(int hour, int minute, int second) {
    set_rtc_date_and_time({-1, -1, -1, hour, minute, second});
}

void clock_sync_soft_clock() {
    static std::mutex syncing; // else two would tell of the same difference
    std::lock_guard guard(syncing);
    const int32_t chip = rtc_seconds();
    const int32_t soft = time_current_secs();
    if (chip < 0) {
        rtc_set_seconds(soft);
    } else if (std::abs(chip - soft) > TOLERANCE) {
        log_printf(LOG_DEBUG, "CLOCK: clock diff %d seconds (soft clock %d, RTC %d)\n", chip - soft, soft,
                   chip);
        set_soft_clock(chip, MACHINE);
    }
}

void clock_check_last_run(int32_t halted) {
    const int32_t now = time_current_secs();
    if (int64_t(halted) - now > TOLD_JUMP) {
        tell_people(now, halted, MACHINE);
    }
}

std::string clock_date_text(int32_t seconds) {
    return local_time_text(seconds, date_format ? "%b %d %Y %H:%M:%S" : "%d %b %Y %H:%M:%S");
}

void time_set_utc_offset_and_locale(int32_t offset, const char* zone) {
    if (std::abs(offset) < DAY) {
        utc_offset = offset;
        offset_moved();
        sysvar_changed("utc_offset");
    }
    locale_name.set(std::string_view(zone).substr(0, 29));
    sysvar_changed("locale");
}

int32_t clock_take_jump() {
    return jump.exchange(0);
}

int32_t clock_take_offset_change() {
    return offset_change.exchange(0);
}

void clock_set_base_utc_offset(int32_t seconds) {
    known_offset = seconds;
    offset_change = 0;
}
