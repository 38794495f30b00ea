#pragma once

// The picture on the monitor: the segments of its layout, each with the newest picture of its source, and
// over them names, times and alarms. One thread draws, and only what has changed.

#include "display/placing.h"
#include "display/voutconfig.h"

#include "board/media/frame.h"
#include "board/screen.h"
#include "pictures/picture.h"

#include <cstdint>
#include <memory>
#include <vector>

inline constexpr int MAX_SEGMENTS = 32; // of a monitor

struct monitor_picture {
    frame_view frame;
    std::shared_ptr<const void> owner; // keeps the frame
    pic_struct header{};               // whose picture it is, and when it was taken; else all zero
    double pixel = 0;                  // its shape, see placing.h
    bool in_alarm = false;
};
using shown_picture = std::shared_ptr<const monitor_picture>; // null: nothing but black

void monitor_init(); // registers settings
bool monitor_start(screen_events events, std::string& problem);

void monitor_set_layout(const vout_layout* layout); // null: none

// From any thread; it never waits.
void monitor_show(int segment, shown_picture picture);

// For what is shown only as long as nothing better comes: counts the pictures of a segment.
uint64_t monitor_pictures(int segment);
void monitor_show_instead(int segment, shown_picture picture, uint64_t pictures);

struct monitor_image {
    int width = 0;
    int height = 0;
    std::vector<uint32_t> pixels; // blue, green, red and 255
};
monitor_image monitor_copy();
