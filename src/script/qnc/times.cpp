// What scripts call of the C library for dates and times. "struct tm" has nine ints.

#include "base/format.h"
#include "os/timerfn.h"
#include "script/qnc/run.h"
#include "sysvars/timezone.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <iterator>

namespace {

constexpr size_t FIELDS = 9;
using script_time = int32_t[FIELDS];

void put_time(script_run& run, uint32_t to, int64_t seconds, bool is_summer) {
    const time_t moment = time_t(seconds);
    tm parts = {};
    gmtime_r(&moment, &parts);
    const script_time record = {parts.tm_sec,  parts.tm_min,  parts.tm_hour, parts.tm_mday, parts.tm_mon,
                                parts.tm_year, parts.tm_wday, parts.tm_yday, is_summer};
    memcpy(run.memory.at(to, sizeof record), record, sizeof record);
}

tm take_time(script_run& run, const host_value& from) {
    script_time record;
    memcpy(record, run.memory.at(uint32_t(from.number), sizeof record), sizeof record);
    tm parts = {};
    int* const fields[] = {&parts.tm_sec,  &parts.tm_min, &parts.tm_hour,
                           &parts.tm_mday, &parts.tm_mon, &parts.tm_year};
    for (size_t i = 0; i < std::size(fields); i++) {
        *fields[i] = record[i];
    }
    parts.tm_wday = record[6];
    return parts;
}

int32_t take_moment(script_run& run, const host_value& from) {
    int32_t seconds;
    memcpy(&seconds, run.memory.at(uint32_t(from.number), 4), 4);
    return seconds;
}

template <bool LOCAL> host_value split(script_run& run, const host_value* a, int count) {
    const int64_t moment = take_moment(run, a[0]);
    const int32_t offset = LOCAL ? utc_offset_at(moment) : 0;
    const bool is_summer = LOCAL && offset != safe_get_utc_offset() - clock_summer_offset();
    const uint32_t to = count > 1 ? uint32_t(a[1].number) : run.fixed("tm", sizeof(script_time));
    put_time(run, to, moment + offset, is_summer);
    return host_address(to);
}

host_value asctime_(script_run& run, const host_value* a, int) {
    static constexpr const char* DAYS[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    static constexpr const char* MONTHS[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                             "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const tm parts = take_time(run, a[0]);
    const uint32_t to = run.fixed("asctime", 96);
    run.memory.put_text(to, strprintf("%s %s %2d %02d:%02d:%02d %d\n", DAYS[std::clamp(parts.tm_wday, 0, 6)],
                                      MONTHS[std::clamp(parts.tm_mon, 0, 11)], parts.tm_mday, parts.tm_hour,
                                      parts.tm_min, parts.tm_sec, int(uint32_t(parts.tm_year) + 1900)));
    return host_address(to);
}

const host_function TIMES[] = {
    {"time", "p", 'l',
     [](script_run& run, const host_value* a, int) {
         const int32_t now = time_current_secs();
         if (a[0].number) {
             memcpy(run.memory.at(uint32_t(a[0].number), 4), &now, 4);
         }
         return host_number(now);
     }},
    {"mktime", "p", 'l',
     [](script_run& run, const host_value* a, int) {
         tm parts = take_time(run, a[0]);
         return host_number(int32_t(utc_of_local(timegm(&parts))));
     }},
    {"asctime", "p", 's', asctime_},
    {"gmtime", "p", 't', split<false>},
    {"localtime", "p", 't', split<true>},
    {"localtime_r", "pp", 't', split<true>},
    {"msticks", "", 'i',
     [](script_run&, const host_value*, int) { return host_number(int32_t(timerfn_now())); }},
    {"sleep", "i", 'i',
     [](script_run& run, const host_value* a, int) {
         run.sleep(std::chrono::milliseconds(10) * std::max(a[0].number, 0));
         return host_number(0);
     }},
};

} // namespace

const host_functions TIME_FUNCTIONS = {TIMES, std::size(TIMES)};
