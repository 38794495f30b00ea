#include "alarms/vmdalarms.h"

#include "../patience.h"
#include "alarms/vmd.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "sysvars/unitvars.h"
#include "unit/alarmcounts.h"
#include "video/cameras.h"

#include <gtest/gtest.h>

namespace {

std::string value(const char* name) {
    std::string text;
    find_sysvar_value(name, text);
    return text;
}

bool is_active(int camera) {
    return becomes_true([=] { return std::stoul(value("vmd_active[0]")) >> (camera - 1) & 1; });
}

} // namespace

TEST(MotionAlarms, count_by_what_was_noticed_and_wait_for_a_script_that_handles_them) {
    config.cameras = 3;
    unitvars_init();
    vmd_init();
    vmd_alarms_init();
    vmd_alarms_start();
    for (const char* mode : {"vmd_mode[0]", "vmd_mode[1]"}) {
        set_sysvar(mode, "16"); // armed always
    }
    EXPECT_FALSE(vmd_trigger({.camera = MAX_CAMERAS + 1}));
    EXPECT_FALSE(vmd_trigger({.camera = 1, .kind = motion_kind(2)}));

    EXPECT_TRUE(vmd_trigger({.camera = 3, .kind = MOTION_PLATE})); // not armed
    EXPECT_TRUE(vmd_trigger({.camera = 1, .kind = MOTION_PLATE}));
    EXPECT_TRUE(vmd_trigger({.camera = 1, .kind = MOTION_ANALYTICS})); // the same alarm
    EXPECT_TRUE(is_active(1));
    EXPECT_EQ(snmp_alarms_counted(COUNT_PLATES), 1u);

    set_sysvar("vmd_scripted", "1");
    EXPECT_TRUE(vmd_trigger({.camera = 2, .kind = MOTION_TEXT}));
    EXPECT_EQ(snmp_alarms_counted(COUNT_TEXT_EVENTS), 0u);
    set_sysvar("vmd_scripted", "0");
    EXPECT_TRUE(is_active(2));
    EXPECT_EQ(snmp_alarms_counted(COUNT_TEXT_EVENTS), 1u);
    EXPECT_EQ(snmp_alarms_counted(COUNT_ANALYTICS), 0u);
    EXPECT_EQ(value("vmd_active[0]"), "3");
}
