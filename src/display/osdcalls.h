#pragma once

// What osd.h draws, and who can draw it: the plane in memory, or a chip.

#include <cstdint>
#include <initializer_list>
#include <span>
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

struct osd_colour {
    uint8_t y, cb, cr;
};

struct osd_box { // from the graphics origin
    int x = 0, y = 0, x2 = 0, y2 = 0;
};

struct osd_calls { // an empty one can't be done there
    int (*draw_text)(const osd_text& text);
    int (*clear)();
    int (*clear_area)(int x, int y, int width, int lines);
    int (*set_text_origin)(int x, int y);
    int (*set_graphics_origin)(int x, int y);
    int (*set_transparent)(uint32_t colour);
    int (*fill_screen)(uint32_t colour);
    int (*draw_graphic)(int x, int y, const uint32_t* first, int width, int height, int stride);
    int (*draw_rl_graphic)(std::span<const osd_run> runs, int x, int y, int width, int height);
    int (*draw_8bit_graphic)(std::span<const osd_run> runs, int x, int y, int width, int height);
    int (*draw_bars)(std::span<const uint32_t> colours);
    int (*draw_box)(bool outline, int number, const osd_colour& colour, const osd_box& box);
    int (*clear_box)(bool outline, int number);
    int (*set_box)(const osd_box& box);
};
