#pragma once

// What osd.h draws, and the chip that may do so in its place.

#include <cstdint>
#include <string_view>

inline constexpr uint8_t OSD_TRANSPARENT = 255; // as a background

struct osd_text {
    int column = 0;         // of 12 pixels, from the text origin
    int row = 0;            // of 8 lines
    uint8_t foreground = 7; // 0 to 8: white is 7
    uint8_t background = OSD_TRANSPARENT;
    bool inverse = false;
    int font = 0; // 0: letters of 12x8 pixels, 1: of 24x16
    std::u32string_view text;
};

struct osd_run { // of one colour; pixels count in pairs
    uint32_t colour;
    uint32_t pairs;
};
