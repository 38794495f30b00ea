#include "unit/watchdog.h"

#include "board/process.h"
#include "os/os.h"
#include "os/timerfn.h"

#include <gtest/gtest.h>

namespace {

[[noreturn]] void expire(int reason) {
    timerfn_init();
    wdog_init();
    wdog_expire(reason);
    for (;;) {
        OS_THREAD_SLEEP(100);
    }
}

TEST(Watchdog, RestartsTheUnitAndSaysWhy) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto restarts = testing::ExitedWithCode(END_RESTART);
    EXPECT_EXIT(expire(0), testing::ExitedWithCode(END_FAULT), "The unit restarts: The system watchdog expired");
    EXPECT_EXIT(expire(1), restarts, "The unit restarts: Reset from script SYSBOOT command");
    EXPECT_EXIT(expire(3), restarts, "The unit restarts: Reset from script SYSBOOT 3 command");
}

} // namespace
