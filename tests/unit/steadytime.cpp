#include "unit/steadytime.h"

#include "../data_folder.h"
#include "board/kernel.h"
#include "drivers/rtc.h"
#include "os/timerfn.h"
#include "unit/rtcvar.h"

#include <chrono>
#include <vector>

namespace {

enum action { RUN, SET, START }; // the clock is set, or comes back from a restart, so many hours ahead
struct step {
    action what;
    int hours;
};

void follow(const step& each) {
    const int64_t changed = timerfn_clock() + each.hours * INT64_C(3'600'000);
    if (each.what != RUN) {
        timerfn_set_clock(changed);
    }
    if (each.what == START) {
        steady_time_start();
    }
    for (int hour = 0; each.what == RUN && hour < each.hours; ++hour) {
        time_pass(std::chrono::hours(1));
        steady_time_check();
    }
}

class steady : public DataFolder {};

TEST_F(steady, time_believes_only_a_clock_that_ran_on_for_a_day) {
    constexpr int YEAR = 365 * 24;
    const struct {
        const char* text;
        std::vector<step> steps;
        int behind; // the clock, by so many hours
    } cases[] = {
        {"set ahead", {{SET, YEAR}, {RUN, 23}}, YEAR},
        {"ahead for a day", {{SET, YEAR}, {RUN, 25}}, 0},
        {"ahead, put right", {{SET, YEAR}, {RUN, 23}, {SET, -YEAR}, {RUN, 1}}, 0},
        {"ahead, put right, ahead", {{SET, 48}, {RUN, 23}, {SET, -48}, {RUN, 1}, {SET, 48}, {RUN, 2}}, 48},
        {"ahead, and further", {{SET, 48}, {RUN, 23}, {SET, YEAR}, {RUN, 2}}, 48 + YEAR},
        {"ahead, and less so", {{SET, YEAR}, {RUN, 23}, {SET, -48}, {RUN, 2}}, YEAR - 48},
        {"behind", {{SET, -72}, {RUN, 1}}, 0},
        {"behind, put right", {{SET, -72}, {RUN, 1}, {SET, 72}, {RUN, 1}}, 72},
        {"behind, put right for a day", {{SET, -72}, {RUN, 1}, {SET, 72}, {RUN, 25}}, 0},
        {"off for a night", {{START, 12}, {RUN, 1}}, 0},
        {"off for days", {{START, 48}, {RUN, 23}}, 48},
        {"off for days, then ahead", {{START, 48}, {RUN, 23}, {SET, YEAR}, {RUN, 2}}, 48 + YEAR},
        {"off for days again and again", {{START, 48}, {RUN, 13}, {START, 48}, {RUN, 12}}, 0},
        {"back behind, put right", {{START, -72}, {RUN, 1}, {SET, 72}, {RUN, 1}}, 72},
        {"ahead, restarted", {{SET, 20}, {RUN, 2}, {START, 0}, {RUN, 1}}, 20},
        {"ahead, restarted, put right", {{SET, 20}, {RUN, 2}, {START, 0}, {SET, -20}, {RUN, 1}}, 0},
    };
    kernel::make_time_movable();
    open_memories();
    ASSERT_EQ(board_rtc_probe(), 0);
    ASSERT_EQ(rtc_drv_nv_init(RTC_SLOTS), 0);
    for (const auto& each : cases) {
        timerfn_set_clock(INT64_C(1'700'000'000'000));
        rtcvar_set(RTC_STEADY_TIME, 0); // a new unit
        steady_time_start();
        follow({RUN, 1});
        for (const step& next : each.steps) {
            follow(next);
        }
        EXPECT_NEAR(timerfn_seconds() - steady_time(), each.behind * 3600, 5) << each.text;
    }
}

} // namespace
