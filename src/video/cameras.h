#pragma once

// The one truth about the unit's cameras, however their pictures come in. First come the unit's
// own inputs, then any other number that a network camera or another unit's camera is given.

#include "base/cameranumber.h"
#include "base/mask64.h"
#include "os/notice.h"

#include <functional>
#include <string>
#include <string_view>

enum camera_mode : int {
    CAMERA_UNUSED = 0,
    CAMERA_LOCAL = 2,   // an input of this unit; 1 too
    CAMERA_NETWORK = 3, // a camera on the network
    CAMERA_REMOTE = 4,  // a camera of another unit
};

void cameras_init();

int camera_count();                         // the highest number that there is
int get_cam_mode(camera_number camera);     // a camera_mode; unused, too, for a number without a camera
bool is_local_camera(camera_number camera); // an input of this unit brings its pictures
void cameras_set_recoded(mask64 cameras);   // network cameras that do so through an input, from then on
std::string safe_get_cam_title(camera_number camera);

// Where the pictures come from of a camera that is no input of this unit
struct camera_place {
    std::string address; // of a network camera as people write it, "10.0.0.7/snap.jpg"; else the other unit
    int port = 0;        // 0: the usual one
    int number = 1;      // of the camera there
    bool operator==(const camera_place&) const = default;
};
camera_place get_camera_source(camera_number camera);
std::string camera_source_host(camera_number camera); // without a log-in and a path

// Called after a camera's mode, source or log-in was changed, on a thread that must not wait.
extern notice<> camera_source_changed;

mask64 safe_get_cam_mask();      // 1 to camera_count()
mask64 safe_get_live_cam_mask(); // those in use
mask64 camfail_get_mask();       // those in use that give no picture
mask64 cameras_awaited();        // those of them that haven't answered yet

std::string
camera_fault(camera_number camera); // why there is no picture, as people read it; empty when there is one

// The signals of the unit's own inputs are watched here. Whoever brings in other cameras tells the fault, or
// nothing when their pictures come, and how large these are.
void camera_set_fault(camera_number camera, std::string_view fault);
void camera_end_fault(camera_number camera, std::string_view fault); // if that is the one it has

struct camera_picture {
    int width = 704;
    int height = 576;
    int rate = 25;   // pictures a second
    double lens = 0; // radius in half widths of what a wide-angle lens shows; 0: an ordinary one
};
camera_picture camera_full_picture(camera_number camera); // the usual one until it is known
void camera_set_full_picture(camera_number camera, const camera_picture& picture);

// "key=value" for each thing that its users must know, such as the shape of its pixels; empty for a number
// without a camera.
std::string get_camconfig(camera_number camera);
