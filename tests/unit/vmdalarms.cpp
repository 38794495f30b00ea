#include "alarms/vmdalarms.h"

#include "../patience.h"
#include "board/chips/clock.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "motion_settings.h"
#include "os/clock.h"
#include "unit/alarmcounts.h"

#include <gtest/gtest.h>

namespace {

constexpr std::chrono::seconds PULSE(1000); // so long does an alarm last

std::string value(const char* name) {
    std::string text;
    find_sysvar_value(name, text);
    return text;
}

bool is_active_now(int camera) {
    return std::stoul(value("vmd_active[0]")) >> (camera - 1) & 1;
}

bool is_active(int camera) {
    return becomes_true([=] { return is_active_now(camera); });
}

// Motion at a camera where nothing moves yet: then all that came before has been looked at.
void let_it_look(int other_camera = MAX_CAMERAS) {
    set_sysvar(("vmd_mode[" + std::to_string(other_camera - 1) + "]").c_str(), "16");
    EXPECT_TRUE(vmd_trigger({.camera = camera_number(other_camera)}));
    EXPECT_TRUE(is_active(other_camera));
}

void end_all() {
    EXPECT_TRUE(becomes_true([] { return time_pass(PULSE) && value("vmd_active[0]") == "0"; }));
}

class MotionAlarms : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        kernel::make_time_movable();
        config.cameras = 3;
        register_motion_settings();
        vmd_start();
        vmd_alarms_start();
        set_sysvar("vmd_pulse_ext", std::to_string(PULSE.count()).c_str());
    }
};

} // namespace

TEST_F(MotionAlarms, are_armed_by_the_state_of_the_site) {
    set_sysvar("vmd_mode[0]", "16384");
    set_sysvar("vmd_mode[1]", "32768");
    set_sysvar("vmd_mode[2]", "65536");
    const int armed[] = {1, 2, 3, 2, 2, 3, 3};
    for (int state = 0; state < 7; ++state) {
        update_record_profiles(state);
        for (const int camera : {1, 2, 3}) {
            vmd_trigger({.camera = camera_number(camera)});
        }
        let_it_look();
        EXPECT_EQ(std::stoul(value("vmd_active[0]")) & 7, 1u << (armed[state] - 1)) << state;
        end_all();
    }
    set_sysvar("vmd_mode[2]", "0");
}

TEST_F(MotionAlarms, last_until_nothing_has_moved_for_a_while) {
    set_sysvar("vmd_mode[0]", "16");
    const uint32_t before = snmp_alarms_counted(COUNT_ACTIVITY);
    for (const int other_camera : {11, 12, 13}) {
        vmd_trigger({.camera = camera_number(1)});
        let_it_look(other_camera);
        time_pass(PULSE * 2 / 3);
    }
    let_it_look(14);
    EXPECT_TRUE(is_active_now(1));
    EXPECT_EQ(snmp_alarms_counted(COUNT_ACTIVITY), before + 5); // one at each camera
    end_all();
}

TEST_F(MotionAlarms, come_from_the_grid_where_that_is_wanted) {
    const auto moves_at_17 = [] { vmd_deliver_activity(camera_number(17), {.seen = true}); };
    set_sysvar("cam_mode[16]", std::to_string(CAMERA_REMOTE).c_str());
    set_sysvar("vmd_mode[16]", "16");
    set_sysvar("act_actions[16]", "1");
    EXPECT_TRUE(becomes_true([&] {
        moves_at_17();
        return is_active_now(17);
    }));
    vmd_inhibit(camera_number(17), true); // while the camera itself moves
    EXPECT_TRUE(becomes_true([&] {
        moves_at_17();
        return time_pass(PULSE) && !is_active_now(17);
    }));
    set_sysvar("act_actions[16]", "0");
    vmd_inhibit(camera_number(17), false);
}

TEST_F(MotionAlarms, count_by_what_was_noticed_and_wait_for_a_script_that_handles_them) {
    for (const char* mode : {"vmd_mode[0]", "vmd_mode[1]"}) {
        set_sysvar(mode, "16"); // armed always
    }
    EXPECT_FALSE(vmd_trigger({.camera = camera_number(MAX_CAMERAS + 1)}));
    EXPECT_FALSE(vmd_trigger({.camera = camera_number(1), .kind = motion_kind(2)}));

    EXPECT_TRUE(vmd_trigger({.camera = camera_number(3), .kind = MOTION_PLATE})); // not armed
    EXPECT_TRUE(vmd_trigger({.camera = camera_number(1), .kind = MOTION_PLATE}));
    EXPECT_TRUE(vmd_trigger({.camera = camera_number(1), .kind = MOTION_ANALYTICS})); // the same alarm
    EXPECT_TRUE(is_active(1));
    EXPECT_EQ(snmp_alarms_counted(COUNT_PLATES), 1u);

    set_sysvar("vmd_scripted", "1");
    EXPECT_TRUE(vmd_trigger({.camera = camera_number(2), .kind = MOTION_TEXT}));
    EXPECT_EQ(snmp_alarms_counted(COUNT_TEXT_EVENTS), 0u);
    set_sysvar("vmd_scripted", "0");
    EXPECT_TRUE(is_active(2));
    EXPECT_EQ(snmp_alarms_counted(COUNT_TEXT_EVENTS), 1u);
    EXPECT_EQ(snmp_alarms_counted(COUNT_ANALYTICS), 0u);
    EXPECT_EQ(value("vmd_active[0]"), "3");
}
