#pragma once

// What is known of each camera: its title, whether it is used, and whether it gives a picture now.

#include "base/mask64.h"

#include <string>

enum camera_mode : int {
    CAMERA_UNUSED = 0,
    CAMERA_LOCAL = 2, // an input of this unit; 1 too
    CAMERA_REMOTE = 4,
};

void camstate_init();

std::string safe_get_cam_title(int camera); // from 0
int get_cam_mode(int camera);               // from 1
mask64 safe_get_cam_mask();                 // all that the unit has
mask64 safe_get_live_cam_mask();            // those in use
mask64 camfail_get_mask();                  // those without a signal
bool camera_has_failed(int camera);         // from 1

// "key=value" for each thing that its users must know, such as the shape of its pixels; empty for a camera
// that isn't there.
std::string get_camconfig(int camera); // from 1
