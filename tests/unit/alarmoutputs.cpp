#include "alarms/alarmoutputs.h"

#include "hub/config.h"
#include "hub/sysvar.h"
#include "unit/relays.h"

#include <gtest/gtest.h>

TEST(AlarmOutputs, a_relay_is_on_as_long_as_an_alarm_holds_it) {
    config.relays = 6;
    relays_init();
    alarm_outputs_init();
    alarm_outputs_start();
    const auto closed = [] { return relay_close_mask.get().low; };
    const int door = alarm_of_zone(1), camera = alarm_of_motion(camera_number(1));

    alarm_relay_hold(2, door);
    alarm_relay_hold(2, camera);
    alarm_relay_release(2, camera);
    EXPECT_EQ(closed(), 2u);
    alarm_relay_release(2, door);
    EXPECT_EQ(closed(), 0u);

    alarm_relay_hold(2, door);
    relay_contact_off(2); // by hand: the door no longer keeps it on
    alarm_relay_hold(2, camera);
    EXPECT_EQ(closed(), 2u);
    alarm_relay_release(2, camera);
    EXPECT_EQ(closed(), 0u);

    set_sysvar("zone_relay_norm_closed[0]", "3");
    EXPECT_EQ(closed(), 3u);
    alarm_relay_hold(1, door);
    EXPECT_EQ(closed(), 2u);
    set_sysvar("zone_relay_norm_closed[0]", "0");
    EXPECT_EQ(closed(), 1u);
}

TEST(AlarmOutputs, wishes_of_several_alarms_add_up) {
    static mask64 told;
    alarm_wishes_changed.listen([](camera_wish wish) { told = alarm_wishes(wish); });
    alarm_wish_put(camera_wish::masked, alarm_of_zone(1), mask64::first(2));
    alarm_wish_put(camera_wish::masked, alarm_of_motion(camera_number(2)), mask64::only(2));
    alarm_wish_put(camera_wish::masked, alarm_of_zone(1), {});
    EXPECT_EQ(told, mask64::only(2));
}
