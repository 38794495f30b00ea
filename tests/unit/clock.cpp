#include "os/clock.h"

#include "board/chips/clock.h"
#include "os/os.h"
#include "os/task.h"
#include "os/timerfn.h"

#include "../patience.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

TEST(Time, PassesForEverythingThatWaits) {
    kernel::make_time_movable();
    timerfn_init();
    timerfn_set_clock(1'000'000'000);

    enum awaited { SLEEP, SEMAPHORE, TIMER, TASK, MOMENT, ALL };
    static std::atomic<bool> passed[ALL] = {};
    OS_SEM never;
    OS_SEM_CREATE(&never, "never", 0);
    joined_thread sleeper, waiter;
    sleeper.start("sleeper", [] {
        OS_THREAD_SLEEP(24 * 3600 * 100);
        passed[SLEEP] = true;
    });
    waiter.start("waiter", [&] {
        EXPECT_EQ(OS_SEM_TIMEDWAIT(&never, 24 * 3600 * 100), OS_TIMED_OUT);
        passed[SEMAPHORE] = true;
    });
    const auto on_timer = [](uintptr_t) { passed[TIMER] = true; };
    const timerfn_timer timer = {24 * 3600 * 1000, on_timer, 0, true, 0};
    timerfn_start(&timer);
    soon_task task;
    task.start("task", [] {
        passed[TASK] = true;
        return soon_task::DONE;
    });
    task.run_within(24h);
    timerfn_add_moment_hook(86400, 0, [](int32_t) { passed[MOMENT] = true; });
    std::this_thread::sleep_for(20ms);
    const auto is_set = [](const std::atomic<bool>& flag) { return flag.load(); };
    EXPECT_TRUE(std::ranges::none_of(passed, is_set));

    // Until the threads wait, their day has not begun.
    EXPECT_TRUE(becomes_true([&] {
        EXPECT_TRUE(time_pass(24h));
        return std::ranges::all_of(passed, is_set);
    }));
    EXPECT_GE(timerfn_seconds(), 1'000'000 + 24 * 3600);
}

} // namespace
