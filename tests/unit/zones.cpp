#include "alarms/zones.h"

#include "alarms/alarmio.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "pictures/recordprofiles.h"
#include "sysvars/unitvars.h"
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
        config.contacts = 8;
        unitvars_init();
        system_zone_inputs_init();
        alarm_io_init();
        zones_init();
        zones_start();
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
}
