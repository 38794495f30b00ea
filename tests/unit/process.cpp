#include "board/process.h"

#include <atomic>
#include <gtest/gtest.h>
#include <sys/mman.h>

namespace {

// A firmware that ends with this code a number of times, and then stops.
[[noreturn]] void run(int times, process_end code) {
    void* memory =
        mmap(nullptr, sizeof(std::atomic<int>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    auto& runs = *new (memory) std::atomic<int>(0);
    exit(supervise([&runs, times, code]() -> int {
        if (runs++ == times) {
            return END_STOP;
        }
        board_reset("because", code);
    }));
}

TEST(Supervisor, PausesOnlyAfterFaults) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto stops = testing::ExitedWithCode(END_STOP);
    EXPECT_EXIT(run(8, END_RESTART), stops, "^(The unit restarts: because\n){8}$");
    EXPECT_EXIT(run(4, END_FAULT), stops, "4 times: the next one begins in 1 s");
}

} // namespace
