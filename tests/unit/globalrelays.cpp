#include "alarms/globalrelays.h"

#include "hub/config.h"
#include "hub/sysvar.h"
#include "unit/relays.h"

#include <gtest/gtest.h>

namespace {

struct step {
    const char* setting; // null: an output is set instead
    const char* value;
    global_output output;
    bool on;
    uint32_t closed; // afterwards, a bit for each relay
};

step change(const char* setting, const char* value, uint32_t closed) {
    return {setting, value, GLOBAL_OUTPUTS, false, closed};
}
step put(global_output output, bool on, uint32_t closed) {
    return {nullptr, "", output, on, closed};
}

} // namespace

TEST(globalrelays, a_relay_is_on_as_long_as_one_condition_wants_it) {
    config.relays = 6;
    relays_init();
    grelay_init();
    std::string number;
    find_sysvar_value("global_relay_number[9]", number);
    EXPECT_EQ(number, "3");
    relay_contact_on(6); // by hand

    const step steps[] = {
        put(GRELAY_ZONE_ALARM, true, 0x20), // not used yet
        change("global_relay_mask", "3", 0x21),
        change("global_relay_number[1]", "0", 0x21),
        put(GRELAY_MOTION, true, 0x21),
        put(GRELAY_ZONE_ALARM, false, 0x21),
        put(GRELAY_MOTION, false, 0x20),
        change("global_relay_norm_closed[0]", "1", 0x21),
        put(GRELAY_MOTION, true, 0x20),
        change("global_relay_number[1]", "4", 0x31),  // takes its request along
        change("global_relay_module[1]", "1", 0x421), // the fifth of an expansion
        change("global_relay_module[1]", "9", 0x21),  // that can't be
        change("global_relay_module[1]", "0", 0x31),
        change("global_relay_mask", "0", 0x21), // released: the first one rests closed
    };
    for (const step& step : steps) {
        if (step.setting) {
            EXPECT_EQ(set_sysvar(step.setting, step.value), 0);
        } else {
            grelay_set(step.output, step.on);
        }
        EXPECT_EQ(relay_close_mask.get().low, step.closed) << "step " << &step - steps;
    }
}
