#include "os/hwtimer.h"

#include "drivers/dma.h"
#include "os/os.h"

#include <atomic>
#include <gtest/gtest.h>
#include <vector>

namespace {

TEST(InterruptCalls, RunInTheirOrder) {
    static std::vector<uintptr_t> order;
    static std::atomic<bool> hold = true, entered = false, done = false;
    const auto wait = [](uintptr_t) {
        EXPECT_EQ(OS_CURRENT_CONTEXT(), OS_CONTEXT_INTERRUPT);
        for (entered = true; hold;) {
            OS_THREAD_YIELD();
        }
    };
    const auto note = [](uintptr_t value) {
        order.push_back(value);
        done = value == 99;
    };
    EXPECT_EQ(iproc_call(nullptr, 0), 2);
    EXPECT_EQ(iproc_call(wait, 0), 0);
    while (!entered) {
        OS_THREAD_YIELD();
    }
    for (uintptr_t n = 0; n < 100; ++n) {
        EXPECT_EQ(iproc_call(note, n), 0);
    }
    EXPECT_EQ(iproc_call(note, 100), 1);
    hold = false;
    while (!done) {
        OS_THREAD_YIELD();
    }
    ASSERT_EQ(order.size(), 100u);
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
}

TEST(FastClock, CallsTheEarliestFirst) {
    static std::vector<uintptr_t> order;
    static OS_SEM called;
    OS_SEM_CREATE(&called, "called", 0);
    const auto note = [](uintptr_t value) {
        order.push_back(value);
        OS_SEM_POST(&called);
    };
    constexpr uint32_t MS = 1000 * TIMER_TICKS_PER_US;
    for (bool began_at_once = false; !began_at_once;) { // else a busy machine changes their order
        order.clear();
        const uint32_t start = timer_now();
        fast_clk_add(600 * MS, note, 3);
        fast_clk_add(200 * MS, note, 1);
        fast_clk_add(400 * MS, note, 2);
        began_at_once = !timer_expired(start + 200 * MS);
        for (int n = 0; n < 3; ++n) {
            OS_SEM_WAIT(&called);
        }
        EXPECT_TRUE(timer_expired(start + 600 * MS));
    }
    EXPECT_EQ(order, (std::vector<uintptr_t>{1, 2, 3}));
    for (int n = 0; n < 16; ++n) {
        EXPECT_EQ(fast_clk_add(30000 * MS, note, 4), 0);
    }
    EXPECT_EQ(fast_clk_add(1, note, 4), -1);
}

TEST(Dma, CopiesAndFillsBlocksOfLines) {
    char picture[] = "................";
    dma_copy_block(picture + 1, "abcd", 2, 4, 2);
    dma_fill_block(picture + 9, 0x79787978, 3, 4, 2);
    EXPECT_STREQ(picture, ".ab..cd..xyx.xyx");
}

} // namespace
