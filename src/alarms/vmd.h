#pragma once

// Motion detection in the pictures of the unit's own inputs: 16 zones of each camera, which alarm, and a grid
// of activity, which also tells in every picture where something moved. Six pictures a second are looked at,
// on one thread for all cameras. Other units tell what they have found in the pictures of theirs.

#include "alarms/activitygrid.h"
#include "alarms/motionzones.h"
#include "os/notice.h"

#include <string>

void vmd_init();  // registers the settings
void vmd_start(); // once they are read

void vmd_set_cameras(mask64 cameras);                // those whose zones are watched
void vmd_set_cameras_for_units(mask64 cameras);      // and those that other units want to hear of
bool vmd_zone_alarm(camera_number camera, int zone); // whether it is triggered now; zone 0: any

// Cameras whose motion counts for nothing: while one moves itself, and as long as an alarm zone wants it
void vmd_inhibit(camera_number camera, bool moves);
void vmd_inhibit_for_zones(mask64 cameras);

// From another unit, with each picture that it has looked at
void vmd_deliver_zones(camera_number camera, mask64 triggered);
void vmd_deliver_activity(camera_number camera, const activity& found);

// For whoever tells other units: with each picture whose motion may be an alarm there. It must not wait.
extern notice<camera_number, mask64, const activity&> motion_found; // the camera and its triggered zones

inline constexpr int ACTIVITY_ZONE = 0; // motion in the grid

enum motion_kind : int {
    MOTION_SEEN = 1,
    MOTION_PLATE = 4, // of a car
    MOTION_ANALYTICS = 8,
    MOTION_TEXT = 16,
};

struct motion_trigger {
    camera_number camera;
    motion_kind kind = MOTION_SEEN;
    int zone = ACTIVITY_ZONE;
    std::string text = ""; // what was read or recognised
};

// Raised here with every picture as long as there is motion, and by whoever else notices something. False
// for a camera or a kind that doesn't exist.
bool vmd_trigger(const motion_trigger& trigger);

extern notice<const motion_trigger&> motion_triggered; // it must not wait
extern notice<camera_number, int, bool>
    motion_zone_changed; // the camera, its zone, and whether that is triggered
