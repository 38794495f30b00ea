#pragma once

// Motion detection in the pictures of the unit's own inputs: 16 zones of each camera, which alarm, and a grid
// of activity, which also tells in every picture where something moved. Six pictures a second are looked at,
// on one thread for all cameras.

#include "alarms/motionzones.h"

void vmd_init();  // registers the settings
void vmd_start(); // once they are read

void vmd_set_cameras(mask64 cameras);      // those whose zones are watched
bool vmd_zone_alarm(int camera, int zone); // whether it is triggered now; zone 0: any

inline constexpr int ACTIVITY_ZONE = 0; // motion in the grid

// Called on the detector's thread, which must not wait, with every picture as long as there is motion.
using motion_hook = void (*)(int camera, int zone);
void vmd_hook_set(motion_hook hook);
