#include "alarms/holidays.h"

#include "base/format.h"
#include "base/number.h"
#include "hub/cgi.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace {

constexpr int64_t DAY = 86400;
constexpr size_t MOST = 30;
constexpr size_t PROFILES = 10;

std::mutex lock;                // of the list: both arrays belong together
sv_array<uint32_t, MOST> dates; // 0: free
sv_array<uint32_t, MOST> profiles;
sv_array<uint32_t, PROFILES> starts;
sv_array<uint32_t, PROFILES> ends;

struct holiday {
    int64_t day; // since 1970
    uint32_t profile;
};

int64_t today() {
    return (int64_t(time_current_secs()) + safe_get_utc_offset()) / DAY;
}

// In order, each day once, and none that has passed
std::vector<holiday> read_list() {
    std::vector<holiday> list;
    for (size_t i = 0; i < MOST; ++i) {
        if (dates[i] != 0 && dates[i] / DAY >= today()) {
            list.push_back({dates[i] / DAY, profiles[i]});
        }
    }
    std::stable_sort(list.begin(), list.end(),
                     [](const holiday& a, const holiday& b) { return a.day < b.day; });
    const auto same_day = [](const holiday& a, const holiday& b) { return a.day == b.day; };
    list.erase(std::unique(list.begin(), list.end(), same_day), list.end());
    return list;
}

void write_list(const std::vector<holiday>& list) {
    bool changed = false;
    for (size_t i = 0; i < MOST; ++i) {
        const holiday entry = i < list.size() ? list[i] : holiday{0, 0};
        const auto date = uint32_t(entry.day * DAY);
        changed |= dates[i].exchange(date) != date;
        changed |= profiles[i].exchange(entry.profile) != entry.profile;
    }
    if (changed) {
        sysvar_changed("holiday_date");
        sysvar_changed("holiday_profile");
    }
}

void drop_passed_days() {
    std::lock_guard guard(lock);
    write_list(read_list());
}

void remove_day(std::vector<holiday>& list, int64_t day) {
    const bool was_there = std::erase_if(list, [day](const holiday& entry) { return entry.day == day; }) > 0;
    log_printf(LOG_DEBUG,
               was_there ? "TIMER: Holiday %u deleted from list\n"
                         : "TIMER: Holiday %u not in the list - no action taken\n",
               uint32_t(day * DAY));
}

void put_day(std::vector<holiday>& list, const holiday& wanted) {
    const auto place =
        std::find_if(list.begin(), list.end(), [&](const holiday& entry) { return entry.day >= wanted.day; });
    if (place != list.end() && place->day == wanted.day) {
        *place = wanted;
    } else if (list.size() == MOST) {
        log_printf(LOG_DEBUG, "TIMER: No space to insert holiday into list\n");
    } else {
        list.insert(place, wanted);
    }
}

// "DATE,PROFILE" with a profile from 1; 0 takes the day out.
void add_holiday(std::string_view text) {
    const auto date = take_number<uint32_t>(text);
    const bool has_both = date && text.starts_with(',');
    const int profile = has_both ? leading_number(text.substr(1)).value_or(-1) : -1;
    if (profile < 0 || profile > int(PROFILES)) {
        log_printf(LOG_DEBUG, "TIMER: invalid parameter format\n");
        return;
    }
    const int64_t day = *date / DAY;
    if (day <= today()) {
        log_printf(LOG_DEBUG, "TIMER: holiday already expired, do not add to list\n");
        return;
    }
    std::lock_guard guard(lock);
    std::vector<holiday> list = read_list();
    if (profile == 0) {
        remove_day(list, day);
    } else {
        put_day(list, {day, uint32_t(profile - 1)});
    }
    write_list(list);
}

std::string lines_of(const std::vector<holiday>& list) {
    std::string text;
    for (const holiday& entry : list) {
        text += strprintf("%u, %u\n", uint32_t(entry.day * DAY), entry.profile + 1);
    }
    return text;
}

std::string script_of(const std::vector<holiday>& list) {
    std::string text = "holidays = new holiday_array()\n"
                       "function holiday(date, profile)\n{\n"
                       " this.date = date;\n this.profile = profile;\n return this;\n}\n"
                       "function holiday_array()\n{\n\tthis.length = 0;\n";
    for (size_t i = 0; i < list.size(); ++i) {
        text += strprintf("\tthis[%d] = new holiday(%u, %u);\n", int(i) + 1, uint32_t(list[i].day * DAY),
                          list[i].profile + 1);
    }
    return text + strprintf("\tthis.length = %d\n\treturn this\n}\n", int(MOST));
}

constexpr web_argument asked[] = {{"format", "js"}};

int holiday_page(web_answer& to, const web_query<asked>& ask) {
    std::vector<holiday> list;
    {
        std::lock_guard guard(lock);
        list = read_list();
    }
    return ask["format"] == "csv" ? to.text(lines_of(list)) : to.script(script_of(list));
}

} // namespace

void holidays_init() {
    const sv_limits second_of_day = sv_within(0, DAY);
    create_sysvars<SV_SYSTEM>({
        {"holiday_date", dates, 0},
        {"holiday_profile", profiles, 0, sv_within(0, PROFILES - 1)},
        {"holiday_on", starts, DAY, second_of_day},
        {"holiday_off", ends, DAY, second_of_day},
        {"holiday_add", sv_action(add_holiday), SV_NO_STORE},
        {"parse_holiday_dates", sv_action([](std::string_view) { drop_passed_days(); }), SV_NO_STORE},
    });
    timerfn_add_moment_hook(3600, 0, [](int32_t) { drop_passed_days(); });
    web_cgi_register("holiday.cgi", holiday_page, cgi_effect::reads);
}

day_window holiday_window(int64_t day) {
    std::lock_guard guard(lock);
    for (size_t i = 0; i < MOST; ++i) {
        if (dates[i] != 0 && dates[i] / DAY == day) {
            return {starts[profiles[i]], ends[profiles[i]]};
        }
    }
    return {};
}
