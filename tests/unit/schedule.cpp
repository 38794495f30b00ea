#include "alarms/schedule.h"

#include "hub/sysvar.h"
#include "os/timerfn.h"
#include "unit/unitclock.h"

#include <gtest/gtest.h>

namespace {

constexpr int64_t DAY = 86400;
constexpr int64_t SUNDAY = 21920 * DAY; // 6 January 2030

std::string value(const std::string& name) {
    std::string text;
    find_sysvar_value(name.c_str(), text);
    return text;
}

struct moment {
    int64_t day; // from that Sunday
    int hour, minute;
    int state;
};

class Schedule : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        timerfn_set_clock(SUNDAY * 1000);
        schedule_init();
    }

    static void expect(const std::vector<moment>& moments) {
        for (const moment& at : moments) {
            EXPECT_EQ(scheduled_state(SUNDAY + at.day * DAY + at.hour * 3600 + at.minute * 60), at.state)
                << "day " << at.day << ", " << at.hour << ":" << at.minute;
        }
    }

    static void set(const std::vector<std::pair<const char*, const char*>>& settings) {
        for (const auto& [name, text] : settings) {
            EXPECT_EQ(set_sysvar(name, text), 0) << name;
        }
    }
};

} // namespace

TEST_F(Schedule, each_day_of_the_week_has_its_own_times) {
    set({{"timer_set[0]", "1"}, // all of Sunday
         {"timer_unset[0]", "1"},
         {"timer_set[1]", "79200"}, // Monday from 22:00 on, and until 7:00
         {"timer_unset[1]", "25200"},
         {"timer_set[2]", "43200"}, // Tuesday at noon for an hour
         {"timer_unset[2]", "46800"}});
    expect({{0, 0, 0, 1},
            {0, 23, 59, 1},
            {1, 0, 0, 1},
            {1, 6, 59, 1},
            {1, 7, 0, 0},
            {1, 21, 59, 0},
            {1, 22, 0, 1},
            {2, 0, 0, 0},
            {2, 11, 59, 0},
            {2, 12, 0, 1},
            {2, 13, 0, 0},
            {3, 12, 0, 0},
            {7, 12, 0, 1},
            {-5, 12, 0, 1}});
    EXPECT_EQ(set_sysvar("timer_set[3]", "86401"), -1);
}

TEST_F(Schedule, windows_and_holidays_are_more_secure_than_any_day) {
    set({{"timer_set[1]", "79200"}, // Monday from 22:00 on, and until 7:00
         {"timer_unset[1]", "25200"},
         {"timer_override_set", "82800"}, // 23:00 to 1:00
         {"timer_override_unset", "3600"},
         {"holiday_date[0]", std::to_string(SUNDAY + 3 * DAY).c_str()},
         {"holiday_profile[0]", "9"},
         {"holiday_on[9]", "0"},
         {"holiday_off[9]", "64800"}});
    expect({{3, 12, 0, 0}, {1, 23, 30, 1}}); // they don't count yet
    set({{"schedule_mode", "2"}});
    expect({{1, 23, 30, 2}, {2, 0, 59, 2}, {2, 1, 0, 0}, {3, 12, 0, 2}, {3, 18, 0, 0}, {4, 12, 0, 0}});
    EXPECT_EQ(set_sysvar("holiday_profile[0]", "10"), -1);
    set({{"schedule_mode", "0"}, {"holiday_date[0]", "0"}});
}

TEST_F(Schedule, holidays_are_kept_in_order_and_each_day_once) {
    const int64_t today = time_current_secs() / DAY;
    const auto add = [&](int64_t days, int profile) {
        set_sysvar("holiday_add",
                   (std::to_string((today + days) * DAY + 5) + "," + std::to_string(profile)).c_str());
    };
    const auto entry = [&](int i) {
        const std::string index = "[" + std::to_string(i) + "]";
        const int64_t date = std::stoll(value("holiday_date" + index));
        return std::pair(date ? date / DAY - today : 0, value("holiday_profile" + index));
    };
    using pair = std::pair<int64_t, std::string>;
    add(20, 3);
    add(10, 1);
    add(20, 10); // takes its place
    add(0, 1);   // today is too late
    add(30, 11); // no such profile
    set_sysvar("holiday_add", "1893456000");
    EXPECT_EQ(entry(0), pair(10, "0"));
    EXPECT_EQ(entry(1), pair(20, "9"));
    EXPECT_EQ(entry(2), pair(0, "0"));
    add(10, 0);
    EXPECT_EQ(entry(0), pair(20, "9"));

    set({{"holiday_date[0]", std::to_string((today - 1) * DAY).c_str()},
         {"holiday_date[1]", std::to_string(today * DAY).c_str()},
         {"parse_holiday_dates", "1"}});
    EXPECT_EQ(value("holiday_date[0]"), std::to_string(today * DAY)); // until it is over
    set({{"holiday_date[0]", "0"}});
    add(20, 10);

    for (int day = 100; day < 140; ++day) {
        add(day, 1);
    }
    EXPECT_EQ(entry(29), pair(128, "0"));
    add(50, 1); // there is no room for it
    EXPECT_EQ(entry(1), pair(100, "0"));
}
