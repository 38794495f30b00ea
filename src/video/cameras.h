#pragma once

// The one truth about the unit's cameras, however their pictures come in. Numbers count from 1: first the
// unit's own inputs, then any other that a network camera or another unit's camera is given.

#include "base/mask64.h"

#include <functional>
#include <string>
#include <string_view>

inline constexpr int MAX_CAMERAS = 32;

enum camera_mode : int {
    CAMERA_UNUSED = 0,
    CAMERA_LOCAL = 2,   // an input of this unit; 1 too
    CAMERA_NETWORK = 3, // a camera on the network
    CAMERA_REMOTE = 4,  // a camera of another unit
};

void cameras_init();

int camera_count();           // the highest number that there is
int get_cam_mode(int camera); // a camera_mode; unused, too, for a number without a camera
bool is_local_camera(int camera);
std::string safe_get_cam_title(int camera); // from 0

mask64 safe_get_cam_mask();      // 1 to camera_count()
mask64 safe_get_live_cam_mask(); // those in use
mask64 camfail_get_mask();       // those in use that give no picture

std::string camera_fault(int camera); // why there is no picture, as people read it; empty when there is one

// The signals of the unit's own inputs are watched here. Whoever brings in other cameras tells the fault, or
// nothing when their pictures come.
void camera_set_fault(int camera, std::string_view fault);

// Called when a camera's signal comes or goes, on a thread that must not wait.
using camera_signal_hook = std::function<void(int camera, bool signal)>;
void camera_signal_hook_add(camera_signal_hook hook);

struct camera_picture {
    int width = 704;
    int height = 576;
    int rate = 25; // pictures a second
};
camera_picture camera_full_picture(int camera); // the usual one until it is known

// "key=value" for each thing that its users must know, such as the shape of its pixels; empty for a number
// without a camera.
std::string get_camconfig(int camera);
