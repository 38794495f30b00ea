#pragma once

// Output modes: how large the picture on a monitor is, and the layouts in which a mode shows cameras. Some
// are built in, more come from "/appdrive/etc/voutconfig.ini". Pages read them all as the variables "vo_...".
// The mode that is selected for a monitor holds from the next start on.

#include "display/placing.h"

#include <array>
#include <cstdint>
#include <string>
#include <vector>

inline constexpr int MAX_MONITORS = 18;
inline constexpr int MAX_LAYOUTS = 10;         // of a mode
inline constexpr int MAX_LAYOUT_SEGMENTS = 24; // of a layout

enum video_mode : int32_t {
    VIDEO_PAL = 0,
    VIDEO_NTSC = 1,
    VIDEO_SAFE = 2,
    VIDEO_480P = 3,
    VIDEO_576P = 4,
    VIDEO_720P = 5,
    VIDEO_1080I = 6,
    VIDEO_1080P = 7,
    VIDEO_VGA = 8, // and above: 640x480, 800x480, 800x600, 1024x768, 1280x1024, 1600x1200
};

struct vout_size {
    int width = 0;
    int height = 0;
};
vout_size video_mode_size(int32_t mode); // of the whole picture that the monitor gets

struct vout_config {
    int32_t width = 0; // the part of the monitor's picture that layouts fill
    int32_t height = 0;
    int32_t start_pixel = 0;
    int32_t start_line = 0;
    int32_t mode = 0; // a video_mode
    int32_t interlaced = 0;
    int32_t display_aspect_x = 0;
    int32_t display_aspect_y = 0;
    int32_t pixel_aspect_x = 0;
    int32_t pixel_aspect_y = 0;
};

struct vout_segment {
    int32_t top_left_x = 0;
    int32_t top_left_y = 0;
    int32_t width = 0;
    int32_t height = 0;
    int32_t title_x = 0; // where its title begins
    int32_t title_y = 0;
    int32_t field = 0; // of the source: even, odd, any, last, nlast
    int32_t scale = 0; // full, two thirds, half, a third, a quarter
    int32_t plane = 0; // those of lower planes cover the others
};

struct vout_layout {
    std::string name;
    std::vector<vout_segment> segments;
};

// Where a segment lies on the monitor; empty when nothing of it is seen
pixel_area vout_segment_area(const vout_config& config, const vout_segment& segment);

void voutconfig_init();     // builds the modes and registers their variables
void voutconfig_activate(); // the selected ones, once the settings are read

vout_config voutconfig_get_config(int monitor);                    // of the mode that is active
const vout_layout* voutconfig_get_layout(int monitor, int layout); // null when there is none
