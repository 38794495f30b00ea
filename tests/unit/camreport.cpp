#include "video/camreport.h"

#include <gtest/gtest.h>

namespace {

constexpr int32_t NOON = 1330948800;
using enum failure_history::verdict;

TEST(failure_history, leaves_out_a_camera_that_fails_again_and_again) {
    failure_history camera;
    EXPECT_EQ(camera.failed(NOON, 3), told);
    EXPECT_TRUE(camera.restored_is_told());
    EXPECT_EQ(camera.failed(NOON + 60, 3), told);
    EXPECT_EQ(camera.failed(NOON + 3600, 3), omitted_now);
    EXPECT_FALSE(camera.restored_is_told());
    EXPECT_EQ(camera.failed(NOON + 3700, 3), omitted);
    EXPECT_EQ(camera.end_omission(NOON + 7200, 3), -1);
    EXPECT_EQ(camera.end_omission(NOON + 7201, 3), 1);
    EXPECT_TRUE(camera.restored_is_told());
    EXPECT_EQ(camera.end_omission(NOON + 7202, 3), -1);
    EXPECT_EQ(camera.failed(NOON + 7300, 3), told);

    // It fails on: the hour begins anew.
    for (int i = 1; i < 4; ++i) {
        camera.failed(NOON + 8000 + i, 3);
    }
    EXPECT_EQ(camera.failed(NOON + 9000, 3), omitted);
    EXPECT_EQ(camera.failed(NOON + 9001, 3), omitted);
    EXPECT_EQ(camera.end_omission(NOON + 12000, 3), -1);
    EXPECT_GE(camera.end_omission(NOON + 1000, 3), 0) << "the clock was set back";
}

TEST(failure_history, tells_rare_failures_and_all_without_a_limit) {
    failure_history camera;
    for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(camera.failed(NOON + i * 1801, 3), told);
    }
    for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(camera.failed(NOON + 20000 + i, 0), told);
    }
    EXPECT_EQ(camera.failed(NOON + 20010, 3), omitted_now);
    EXPECT_EQ(camera.end_omission(NOON + 20011, 0), 0);
}

} // namespace
