#pragma once

// The picture on the monitor: the segments of its layout, each with the newest picture of its source, and
// over them names, times and alarms. One thread draws, and only what has changed.

#include "display/placing.h"
#include "display/voutconfig.h"

#include "board/media/frame.h"
#include "board/screen.h"
#include "pictures/picture.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

inline constexpr int MAX_SEGMENTS = 32; // of a monitor

struct monitor_picture {
    frame_view frame;
    std::shared_ptr<const void> owner; // keeps the frame
    pic_struct header{};               // whose picture it is, and when it was taken; else all zero
    double pixel = 0;                  // its shape, see placing.h
    double lens = 0;                   // see lens.h; 0: an ordinary one
    bool in_alarm = false;
};
using shown_picture = std::shared_ptr<const monitor_picture>; // null: nothing but black

void monitor_init(); // registers settings
bool monitor_start(screen_events events, std::string& problem);

void monitor_set_layout(const vout_layout* layout); // null: none

// Everything below may be called from any thread, and never waits.

void monitor_show(int segment, shown_picture picture);

// For what is shown only as long as nothing better comes: counts the pictures of a segment.
uint64_t monitor_pictures(int segment);
void monitor_show_instead(int segment, shown_picture picture, uint64_t pictures);

// What lies over the pictures of a segment

inline constexpr int BOX_COLUMNS = 720, BOX_LINES = 576; // of the picture on which boxes are drawn

struct monitor_box {
    uint32_t colour = 0; // red, green, blue
    int x1, y1, x2, y2;  // corners
};
void monitor_set_boxes(int segment, std::vector<monitor_box> boxes);
void monitor_set_privacy_zone(int segment, const pixel_area& zone); // on the monitor; empty: none

zoom_window monitor_get_zoom(int segment);
void monitor_set_zoom(int segment, const zoom_window& zoom); // until the segment shows another camera

// A picture as large as the monitor that lies over all others; where it is 0 they are seen. Null: none.
void monitor_set_overlay(std::shared_ptr<const std::vector<uint32_t>> overlay);

extern std::atomic<bool> display_updates; // false: the picture stands still
void monitor_enable_updates(bool enable);

vout_size monitor_size();
pixel_area monitor_segment_area(int segment); // empty when the layout hasn't so many
bool monitor_is_complete();                   // each segment shows something
int monitor_pictures_held();

struct monitor_image {
    int width = 0;
    int height = 0;
    std::vector<uint32_t> pixels; // blue, green, red and 255
};
monitor_image monitor_copy();
