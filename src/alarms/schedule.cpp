#include "alarms/schedule.h"

#include "alarms/holidays.h"
#include "hub/sysvar.h"

namespace {

constexpr uint32_t DAY = 86400;
constexpr int64_t FIRST_SUNDAY = 3; // of 1970, as a day from 0

enum : uint32_t {
    SCHEDULE_ON = 3, // in timer_enable
    WINDOWS_ON = 2,  // in schedule_mode
};

std::atomic<uint32_t> schedule_mode;
sv_array<uint32_t, 7> timer_set;
sv_array<uint32_t, 7> timer_unset;
std::atomic<uint32_t> override_set;
std::atomic<uint32_t> override_unset;

} // namespace

std::atomic<uint32_t> timer_enable;

void schedule_init() {
    const sv_limits second_of_day = sv_within(0, DAY);
    create_sysvars<SV_SYSTEM>({
        {"timer_enable", timer_enable, 0},
        {"schedule_mode", schedule_mode, 0},
        {"timer_set", timer_set, 0, second_of_day},
        {"timer_unset", timer_unset, 0, second_of_day},
        {"timer_override_set", override_set, 0, second_of_day},
        {"timer_override_unset", override_unset, 0, second_of_day},
    });
    holidays_init();
}

bool schedule_is_on() {
    return timer_enable & SCHEDULE_ON;
}

int scheduled_state(int64_t local_seconds) {
    const int64_t day = local_seconds / DAY;
    const auto second = uint32_t(local_seconds % DAY);
    if (schedule_mode & WINDOWS_ON) {
        const day_window window = {override_set, override_unset};
        if (window.has(second) || holiday_window(day).has(second)) {
            return 2;
        }
    }
    const auto weekday = size_t((day + 7 - FIRST_SUNDAY) % 7);
    const day_window window = {timer_set[weekday], timer_unset[weekday]};
    return window.start == window.end ? window.start != 0 : window.has(second);
}
