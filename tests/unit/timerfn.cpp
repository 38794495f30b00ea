#include "os/timerfn.h"

#include "../patience.h"
#include "os/os.h"
#include "os/timerlist.h"

#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace {

std::vector<uintptr_t> due(timer_list& timers, int64_t now) {
    std::vector<uintptr_t> arguments;
    timers.take_due(now, [&](const timer_call& call, bool) { arguments.push_back(call.argument); });
    return arguments;
}

TEST(TimerList, KnowsWhatIsDue) {
    using calls = std::vector<uintptr_t>;
    const auto callback = [](uintptr_t) {};
    const timerfn_timer repeated = {2, callback, 1, true, 3};
    const timerfn_timer once = {0, callback, 2, true, 0};
    timer_list timers;
    EXPECT_EQ(timers.next_due(), timer_list::NEVER);
    timers.add(repeated, &repeated, 100);
    timers.add(once, &once, 100);
    EXPECT_EQ(timers.next_due(), 101);
    EXPECT_TRUE(timers.suspend(&once, 100));
    EXPECT_FALSE(timers.suspend(&once, 100));
    EXPECT_EQ(timers.next_due(), 103);
    EXPECT_EQ(due(timers, 102), calls());
    EXPECT_EQ(due(timers, 103), calls({1}));
    EXPECT_EQ(timers.next_due(), 107);
    EXPECT_TRUE(timers.resume(&once, 200));
    EXPECT_EQ(due(timers, 201), calls({1, 2})); // once, although it should have run often since
    EXPECT_EQ(timers.next_due(), 205);
    EXPECT_FALSE(timers.has(&once));
    EXPECT_TRUE(timers.has(&repeated));
}

TEST(Moments, AreToldOnceWhenTheyHavePassed) {
    struct question {
        int32_t seconds;
        bool passed;
    };
    constexpr question questions[] = {
        {1000019, false}, {1000021, true}, {1000022, false},
        {1000080, true},  {1000500, true}, // several at once
        {1000100, false}, {1000140, true}, // the clock was set back
    };
    passed_moments full_minutes(60, 0, 1000000);
    for (const question& each : questions) {
        EXPECT_EQ(full_minutes.passed(each.seconds), each.passed) << each.seconds;
    }
}

TEST(Seconds, HooksRunWhenTheClockIsSetAndWhenItMoves) {
    timerfn_init();
    struct calls {
        std::atomic<int> count = 0;
        std::atomic<int32_t> seen = 0;
    };
    static calls in_interrupt, in_thread;
    const auto hook = [](int32_t seconds, uintptr_t argument) {
        auto& called = *reinterpret_cast<calls*>(argument);
        called.seen = seconds;
        ++called.count;
    };
    timerfn_add_second_hook_isr(hook, uintptr_t(&in_interrupt));
    timerfn_add_second_hook(hook, uintptr_t(&in_thread));
    EXPECT_EQ(in_interrupt.count + in_thread.count, 0);
    timerfn_set_clock(1000950);
    for (calls* called : {&in_interrupt, &in_thread}) {
        EXPECT_TRUE(becomes_true([=] { return called->count >= 2 && called->seen >= 1001; }));
        EXPECT_EQ(timerfn_remove_second_hook(hook, 4), 1);
        EXPECT_EQ(timerfn_remove_second_hook(hook, uintptr_t(called)), 0);
    }
}

TEST(TickHooks, RunEveryMillisecond) {
    timerfn_init();
    static std::atomic<int> ticks = 0;
    const timerfn_tick_hook hook = [] { ++ticks; };
    const uint32_t start = timerfn_now();
    timerfn_add_tick_hook(hook);
    while (ticks < 100) {
        OS_THREAD_SLEEP(1);
    }
    EXPECT_GE(timerfn_elapsed(start), 99u);
    timerfn_remove_tick_hook(hook);
    const int after = ticks;
    OS_THREAD_SLEEP(1);
    EXPECT_EQ(ticks, after);
}

TEST(Timers, CancelReturnsWhenNoCallIsRunning) {
    timerfn_init();
    static std::atomic<bool> running = false;
    static std::atomic<int> calls;
    for (const bool in_interrupt : {true, false}) {
        calls = 0;
        const timerfn_timer timer = {0,
                                     [](uintptr_t) {
                                         running = true;
                                         ++calls;
                                         std::this_thread::sleep_for(std::chrono::milliseconds(2));
                                         running = false;
                                     },
                                     0, in_interrupt, 1};
        for (int n = 0; n < 50 || calls < 10; ++n) { // a busy machine calls late
            timerfn_start(&timer);
            std::this_thread::sleep_for(std::chrono::microseconds(500 * (n % 7)));
            timerfn_cancel(&timer);
            ASSERT_FALSE(running);
            const int before = calls;
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            ASSERT_EQ(calls, before);
        }
    }
}

TEST(Timers, OneShotsCanBeStartedAgain) {
    static OS_SEM fired;
    OS_SEM_CREATE(&fired, "fired", 0);
    static OS_TIMER timer;
    EXPECT_EQ(OS_TIMER_DISABLE(&timer), OS_FAILURE);
    OS_TIMER_CREATE(
        &timer, "timer", [](uintptr_t) { OS_SEM_POST(&fired); }, 0, 5, 0, true, OS_TIMER_DEFERRED);
    EXPECT_EQ(OS_SEM_TIMEDWAIT(&fired, PATIENCE_TICKS), OS_SUCCESS);
    EXPECT_EQ(OS_TIMER_ENABLE(&timer), OS_SUCCESS);
    EXPECT_EQ(OS_SEM_TIMEDWAIT(&fired, PATIENCE_TICKS), OS_SUCCESS);
}

} // namespace
