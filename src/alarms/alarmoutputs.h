#pragma once

// What alarms of zones and of motion have the unit do, where several of them may want the same. A relay stays
// on as long as one alarm holds it. What other parts of the unit carry out, such as moving a camera, they
// hear of here.

#include "base/cameranumber.h"
#include "base/mask64.h"
#include "os/notice.h"

#include <cstdint>

void alarm_outputs_init();  // registers "zone_relay_norm_closed"
void alarm_outputs_start(); // once it is read

// An alarm's own number, among those of all kinds
constexpr int alarm_of_zone(int zone) {
    return zone;
}
constexpr int alarm_of_motion(camera_number camera) {
    return 32 + camera.number();
}

void alarm_relay_hold(int relay, int alarm);
void alarm_relay_release(int relay, int alarm);

enum class alarm_kind { zone, motion };
void alarm_go_to_preset(alarm_kind kind, camera_number camera, int preset);
extern notice<alarm_kind, camera_number, int> alarm_preset_wanted;

void alarm_play_message(int message);
extern notice<int> alarm_message_wanted;

enum class camera_wish { masked, on_spot_monitor, with_overlay };
inline constexpr int CAMERA_WISHES = 3;

void alarm_wish_put(camera_wish wish, int alarm, mask64 cameras); // none: it is over
mask64 alarm_wishes(camera_wish wish);                            // of all alarms
extern notice<camera_wish> alarm_wishes_changed;

// Protects what is recorded from that time until some seconds after now, and does so for a while. No alarm
// waits for the disk.
void alarm_protect(int32_t from, uint32_t seconds_after, uint32_t duration);
