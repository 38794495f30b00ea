#include "alarms/zones.h"

#include "../patience.h"
#include "alarms/alarmio.h"
#include "alarms/alarmoutputs.h"
#include "board/chips/clock.h"
#include "board/kernel.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "motion_settings.h"
#include "unit/zoneinputs.h"

#include <gtest/gtest.h>

namespace {

uint32_t zones_active_in(int site_state) {
    update_record_profiles(site_state);
    zones_evaluate();
    std::string text;
    find_sysvar_value("zone_active", text);
    return uint32_t(std::stoul(text));
}

void set(const char* name, uint32_t value) {
    EXPECT_EQ(set_sysvar(name, std::to_string(value).c_str()), 0) << name;
}

class Zones : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        kernel::make_time_movable();
        config.contacts = 8;
        config.relays = 6;
        config.cameras = 20;
        register_motion_settings();
        system_zone_inputs_init();
        alarm_io_init();
        zones_init();
        zones_start();
        update_record_profiles(0);
        set("cam_mode[16]", CAMERA_REMOTE);
        vmd_start();
        vmd_alarms_start();
    }
};

} // namespace

TEST_F(Zones, each_is_armed_in_its_own_states_of_the_site) {
    cbus_drive_output(15, 0, true);
    const uint32_t modes[] = {0x10, 0x100000, 0x200000, 0x400000, 0};
    for (size_t zone = 0; zone < std::size(modes); ++zone) {
        set(("zone_base[" + std::to_string(zone) + "]").c_str(), 97);
        set(("alarm_mode[" + std::to_string(zone) + "]").c_str(), modes[zone]);
    }
    const uint32_t by_state[] = {0b0011, 0b0101, 0b1001, 0b0101, 0b0101, 0b1001, 0b1001};
    for (int state = 0; state < 7; ++state) {
        EXPECT_EQ(zones_active_in(state), by_state[state]) << state;
    }
    cbus_drive_output(15, 0, false);
    EXPECT_EQ(zones_active_in(0), 0u);
    for (size_t zone = 0; zone < std::size(modes); ++zone) {
        set(("alarm_mode[" + std::to_string(zone) + "]").c_str(), 0);
    }
}

TEST_F(Zones, sources_are_combined) {
    struct {
        uint32_t base, first, second, also,
            without; // sources: bits 0 and 1 of module 15 are on, bit 2 is off
        bool alarm;
    } constexpr cases[] = {
        {97, 0, 0, 0, 0, true},          {99, 0, 0, 0, 0, false}, {0, 98, 0, 0, 0, true},
        {99, 99, 98, 0, 0, true},        {97, 0, 0, 98, 0, true}, {97, 0, 0, 99, 0, false},
        {97, 0, 0, 0, 98, false},        {97, 0, 0, 0, 99, true}, {0, 0, 0, 0, 99, false},
        {70, 0, 0, 0, 0, true},          {71, 0, 0, 0, 0, false}, {500, 0, 0, 0, 0, false},
        {0xFFFFFFFF, 0, 0, 0, 0, false},
    };
    cbus_write_outputs(15, 3);
    set("system_zone_input_mask[0]", 1 << 5);
    set("alarm_mode[31]", 0x10);
    for (const auto& c : cases) {
        set("zone_base[31]", c.base);
        set("zone_or[31]", c.first);
        set("zone_or_2[31]", c.second);
        set("zone_and[31]", c.also);
        set("zone_not[31]", c.without);
        EXPECT_EQ(zones_active_in(0), c.alarm ? 1u << 31 : 0) << "case " << &c - cases;
    }
    cbus_write_outputs(15, 0);
}

TEST_F(Zones, hear_of_motion_at_every_camera) {
    vmd_set_cameras(mask64::only(17));
    const auto moves = [] {
        vmd_deliver_zones(camera_number(17), mask64::only(3));
        return vmd_zone_alarm(camera_number(17), 3);
    };
    set("alarm_mode[31]", 0x10);
    for (const uint32_t source : {33, 80, 81, 82}) {
        set("zone_base[31]", source);
        const uint32_t active = source == 81 ? 1u << 31 : 0;
        EXPECT_TRUE(becomes_true([&] { return moves() && zones_active_in(0) == active; })) << source;
    }
    set("alarm_mode[31]", 0);
}

TEST_F(Zones, hear_of_motion_that_is_no_alarm_by_itself) {
    set("vmd_mode[16]", 0x8000); // only while the site is set
    set("vmd_enable[0]", 1 << 16);
    set("zone_base[31]", 81);
    set("alarm_mode[31]", 0x10);
    const auto shows = [](uint32_t zones) { return [zones] { return zones_in_alarm == zones; }; };
    set("vmd_pulse_ext", 1); // of a camera whose unit falls silent, less is known for longer
    for (const bool says_that_it_ends : {true, false}) {
        EXPECT_TRUE(becomes_true([&] {
            vmd_deliver_zones(camera_number(17), mask64::only(3));
            return shows(1u << 31)();
        }));
        if (says_that_it_ends) {
            vmd_deliver_zones(camera_number(17), {});
        }
        EXPECT_TRUE(becomes_true([&] { return time_pass(std::chrono::seconds(1)) && shows(0)(); }));
    }
    set("vmd_pulse_ext", 5);
    set("alarm_mode[31]", 0);
}

TEST_F(Zones, let_no_motion_count_at_their_cameras_as_long_as_they_alarm) {
    constexpr uint32_t always = 0x10, no_motion = 0x40000;
    const auto moves = [](bool wanted) {
        return becomes_true([=] {
            vmd_deliver_zones(camera_number(17), mask64::only(3));
            return vmd_zone_alarm(camera_number(17), 3) == wanted;
        });
    };
    vmd_set_cameras(mask64::only(17));
    set("zone_cams_lo[7]", 1 << 16);
    set("zone_base[7]", 97);
    set("alarm_mode[7]", always | no_motion);
    EXPECT_TRUE(moves(true));
    cbus_drive_output(15, 0, true);
    EXPECT_TRUE(moves(false));
    cbus_drive_output(15, 0, false);
    EXPECT_TRUE(moves(true));
    cbus_drive_output(15, 0, true);
    EXPECT_TRUE(moves(false));
    set("alarm_mode[7]", always); // while it lasts
    EXPECT_TRUE(moves(true));
    cbus_drive_output(15, 0, false);
    set("alarm_mode[7]", 0);
}

TEST_F(Zones, move_cameras) {
    static std::atomic<int> own_preset, other_preset;
    alarm_preset_wanted.listen([](alarm_kind kind, camera_number camera, int preset) {
        EXPECT_EQ(kind, alarm_kind::zone); // which moves them whatever goes on there
        (camera.number() == 2 ? other_preset : own_preset) = camera.number() * 100 + preset;
    });
    set("alarm_camera[8]", 5);
    set("alarm_preset[8]", 3);
    set("alarm_preset_3[8]", 4);
    set("alarm_ptz_cam_3[8]", 2);
    set("zone_base[8]", 97);
    set("alarm_mode[8]", 0x90);
    cbus_drive_output(15, 0, true);
    EXPECT_TRUE(becomes_true([] { return own_preset == 503 && other_preset == 204; }));
    cbus_drive_output(15, 0, false);
    set("alarm_mode[8]", 0);
}

TEST_F(Zones, have_their_cameras_recorded_for_some_time) {
    const auto is_recorded = [] { return record_profiles_mask().has(2); };
    const auto relay_seconds = [] {
        std::string text;
        find_sysvar_value("alarm_relay_timer[5]", text);
        return std::stoi(text);
    };
    set("global_rec_rate[0]", 0);
    set("global_alm_rec_rate[0]", 25);
    set("zone_cams_lo[5]", 2);
    set("alm_rec_duration[5]", 60);
    set("alarm_relay[5]", 1);
    set("alarm_relay_duration[5]", 600);
    set("zone_base[5]", 97);
    set("alarm_mode[5]", 0x114);
    EXPECT_FALSE(is_recorded());
    cbus_drive_output(15, 0, true);
    EXPECT_TRUE(becomes_true(is_recorded));
    cbus_drive_output(15, 0, false);
    time_pass(std::chrono::seconds(30));
    EXPECT_TRUE(becomes_true([&] { return relay_seconds() <= 570; }));
    EXPECT_TRUE(is_recorded());
    time_pass(std::chrono::seconds(31));
    EXPECT_TRUE(becomes_true([&] { return !is_recorded(); }));
    set("alarm_mode[5]", 0);
}
