#include "platform/timerfn.h"

#include "platform/os.h"

#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <thread>

namespace {

// The test itself plays the timer interrupt where it needs exact counts: before timerfn_init() no one else
// does.
TEST(Timers, FireAtTheirMillisecond) {
    static int fired = 0, suspended_fired = 0;
    const timerfn_timer timer = {2, [](uintptr_t) { ++fired; }, 0, true, 3};
    const timerfn_timer other = {0, [](uintptr_t) { ++suspended_fired; }, 0, true, 0};
    ASSERT_EQ(timerfn_start(&timer), 0);
    ASSERT_EQ(timerfn_start(&other), 0);
    ASSERT_EQ(timerfn_suspend(&other), 0);
    const int expected[] = {0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3};
    for (int count : expected) {
        timerfn_tick(1);
        EXPECT_EQ(fired, count);
    }
    EXPECT_EQ(suspended_fired, 0);
    EXPECT_EQ(timerfn_resume(&other), 0);
    timerfn_tick(1);
    EXPECT_EQ(suspended_fired, 1);
    EXPECT_EQ(timerfn_cancel(&other), -1);
    EXPECT_EQ(timerfn_cancel(&timer), 0);
}

TEST(Timers, HaveLimits) {
    const timerfn_timer timer = {1000000, nullptr, 0, true, 0};
    for (int n = 0; n < 200; ++n) {
        ASSERT_EQ(timerfn_start(&timer), 0);
    }
    EXPECT_EQ(timerfn_start(&timer), -1);
    EXPECT_EQ(timerfn_cancel(&timer), 0);
    for (int n = 0; n < 30; ++n) {
        ASSERT_EQ(timerfn_add_tick_hook([] {}), 0);
    }
    EXPECT_EQ(timerfn_add_tick_hook([] {}), 1);
}

TEST(Seconds, HooksRunOnceTheClockIsSet) {
    static int32_t seen = 0;
    const auto hook = [](int32_t seconds, uintptr_t argument) { seen = seconds + int32_t(argument); };
    ASSERT_EQ(timerfn_add_second_hook_isr(hook, 5), 0);
    for (int n = 0; n < 1001; ++n) {
        timerfn_tick(1);
    }
    EXPECT_EQ(seen, 0);
    timerfn_set_clock(1000000);
    for (int n = 0; n < 1001; ++n) {
        timerfn_tick(1);
    }
    EXPECT_GE(seen, 1006);
    EXPECT_EQ(timerfn_remove_second_hook(hook, 4), 1);
    EXPECT_EQ(timerfn_remove_second_hook(hook, 5), 0);
}

TEST(Timers, CancelReturnsWhenNoCallIsRunning) {
    timerfn_init();
    static std::atomic<bool> running = false;
    static std::atomic<int> calls = 0;
    for (const bool in_interrupt : {true, false}) {
        const timerfn_timer timer = {0,
                                     [](uintptr_t) {
                                         running = true;
                                         ++calls;
                                         std::this_thread::sleep_for(std::chrono::milliseconds(2));
                                         running = false;
                                     },
                                     0, in_interrupt, 1};
        for (int n = 0; n < 50; ++n) {
            timerfn_start(&timer);
            std::this_thread::sleep_for(std::chrono::microseconds(500 * (n % 7)));
            timerfn_cancel(&timer);
            ASSERT_FALSE(running);
            const int before = calls;
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            ASSERT_EQ(calls, before);
        }
    }
    EXPECT_GT(calls, 20);
}

TEST(Timers, OneShotsCanBeStartedAgain) {
    static OS_SEM fired;
    OS_SEM_CREATE(&fired, "fired", 0);
    static OS_TIMER timer;
    EXPECT_EQ(OS_TIMER_DISABLE(&timer), OS_FAILURE);
    OS_TIMER_CREATE(
        &timer, "timer", [](uintptr_t) { OS_SEM_POST(&fired); }, 0, 5, 0, true, OS_TIMER_DEFERRED);
    EXPECT_EQ(OS_SEM_TIMEDWAIT(&fired, 500), OS_SUCCESS);
    EXPECT_EQ(OS_TIMER_ENABLE(&timer), OS_SUCCESS);
    EXPECT_EQ(OS_SEM_TIMEDWAIT(&fired, 500), OS_SUCCESS);
}

TEST(Time, FollowsTheHost) {
    const auto start = std::chrono::steady_clock::now();
    const uint32_t before = timerfn_now();
    const uint32_t deadline = timerfn_deadline(100);
    EXPECT_FALSE(timerfn_expired(deadline));
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    const auto passed =
        std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start)
            .count();
    EXPECT_TRUE(timerfn_expired(deadline));
    EXPECT_NEAR(double(timerfn_elapsed(before)), double(passed), 100);
}

} // namespace
