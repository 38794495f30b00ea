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

class osd_device { // the calls of osd.h; what one doesn't override it can't do
  public:
    virtual ~osd_device() = default;
    virtual int draw_text(const osd_text&) { return -1; }
    virtual int clear() { return -1; }
    virtual int clear_area(int, int, int, int) { return -1; }
    virtual int set_text_origin(int, int) { return -1; }
    virtual int set_graphics_origin(int, int) { return -1; }
    virtual int set_transparent(uint32_t) { return -1; }
    virtual int fill_screen(uint32_t) { return -1; }
    virtual int draw_graphic(int, int, const uint32_t*, int, int, int) { return -1; }
    virtual int draw_rl_graphic(std::span<const osd_run>, int, int, int, int) { return -1; }
    virtual int draw_8bit_graphic(std::span<const osd_run>, int, int, int, int) { return -1; }
    virtual int draw_bars(std::span<const uint32_t>) { return -1; }
    virtual int draw_box(bool, int, const osd_colour&, const osd_box&) { return -1; }
    virtual int clear_box(bool, int) { return -1; }
    virtual int set_box(const osd_box&) { return -1; }
};
