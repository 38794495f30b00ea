#pragma once

// What lies over all pictures of the monitor: texts and graphics of menus, and test pictures. A chip draws it
// where there is one for that, else the plane in memory. Colours come as their own format has them: bytes of
// Cb, Y, Cr and Y for two pixels, or numbers of a palette for texts. Calls that fail draw nothing and return
// -1; a text says so of its last letter alone.

#include "display/osdcalls.h"

#include <initializer_list>

void osd_start(int width, int height); // of the monitor

int osd_draw_text(const osd_text& text);
int osd_clear();
int osd_clear_area(int x, int y, int width, int lines); // x is even
int osd_set_text_origin(int x, int y);                  // at first 48, 16
int osd_set_graphics_origin(int x, int y);
int osd_set_transparent(uint32_t colour);
int osd_fill_screen(uint32_t colour); // four points of the chip's palette

// From the graphics origin. A graphic has two words for each pair, from each of which one pixel is taken.
int osd_draw_graphic(int x, int y, const uint32_t* first, int width, int height, int stride);
int osd_draw_rl_graphic(std::span<const osd_run> runs, int x, int y, int width, int height);
int osd_draw_8bit_graphic(std::span<const osd_run> runs, int x, int y, int width, int height);

int osd_draw_bars(std::initializer_list<uint32_t> colours); // red, green, blue: a test picture

// Only a chip draws boxes: outlines, whose number is at most 255, and four of its own, 0 to 3. The outline of
// the box that was set is the one that is cleared.
int osd_draw_box(bool outline, int number, const osd_colour& colour, const osd_box& box);
int osd_set_box(const osd_box& box);
int osd_clear_box(bool outline, int number);
