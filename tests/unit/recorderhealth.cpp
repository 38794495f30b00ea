#include "recording/recorderhealth.h"

#include "../patience.h"
#include "board/kernel.h"
#include "recording/recordtrouble.h"
#include "unit/exceptions.h"

#include <gtest/gtest.h>

namespace {

TEST(recorder_health, restarts_the_unit_when_cameras_stay_away_for_two_checks) {
    const mask64 both = mask64::first(2);
    const mask64 first = mask64::only(1);
    const struct {
        mask64 recorded;
        mask64 stored;
        uint32_t fault;
    } minutes[] = {
        {both, both, 0},
        {both, first, 0},
        {both, both, 0},
        {both, first, 0},
        {both, first, EXCEPTION_RECORDING_SOME},
        {first, first, 0},
        {both, {}, 0},
        {both, {}, EXCEPTION_RECORDING_ALL},
    };
    kernel::make_time_movable();
    recorder_health health(domain_number::primary);
    auto now = recorder_health::host_clock::now();
    health.check(both, 0, now);
    const auto pass = [&](std::chrono::milliseconds time, mask64 recorded, mask64 stored) {
        kernel::move_time(time);
        now += time;
        for (const int camera : stored) {
            health.stored(camera_number(camera));
        }
        health.check(recorded, 0, now);
    };
    for (const auto& minute : minutes) {
        for (int look = 0; look < 55; ++look) {
            pass(std::chrono::milliseconds(1100), minute.recorded, minute.stored);
        }
        EXPECT_EQ(get_system_exception(), minute.fault) << "minute " << &minute - minutes;
    }
    pass(std::chrono::seconds(1), both, both);
    for (int standstill = 0; standstill < 3; ++standstill) { // of the whole program
        pass(std::chrono::seconds(90), both, {});
        EXPECT_EQ(get_system_exception(), 0u);
    }
}

TEST(recorder_health, tells_which_camera_is_not_recorded) {
    const mask64 both = mask64::first(2);
    record_trouble_start();
    recorder_health health(domain_number::primary);
    auto now = recorder_health::host_clock::now();
    for (int second = 0; second < 62; ++second) {
        health.stored(camera_number(1));
        health.check(both, 0, now += std::chrono::seconds(1));
    }
    EXPECT_TRUE(becomes_true([] { return record_trouble() == "Camera 2 isn't recorded"; }));
    EXPECT_EQ(health.unrecorded(), mask64::only(2));
    health.stored(camera_number(2));
    health.check(both, 0, now);
    EXPECT_TRUE(becomes_true([] { return record_trouble().empty(); }));
}

TEST(recorder_health, lets_a_unit_be_that_has_nothing_to_record) {
    kernel::make_time_movable();
    get_system_exception();
    recorder_health health(domain_number::primary);
    for (int minute = 0; minute < 30; ++minute) {
        health.check_without_store();
        kernel::move_time(std::chrono::seconds(61));
    }
    EXPECT_EQ(get_system_exception(), 0u);
}

// A test that lets hours pass in a moment leaves the cameras no time for a picture.
TEST(recorder_health, gives_cameras_a_minute_of_their_own_time) {
    kernel::make_time_movable();
    get_system_exception();
    recorder_health health(domain_number::primary);
    for (int minute = 0; minute < 30; ++minute) {
        health.check(mask64::first(2), 0);
        kernel::move_time(std::chrono::seconds(61));
    }
    EXPECT_EQ(get_system_exception(), 0u);
}

} // namespace
