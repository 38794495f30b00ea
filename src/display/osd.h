#pragma once

// The plane that lies over all pictures of the monitor: texts and graphics of menus, and test pictures.
// Colours come as their own format has them: bytes of Cb, Y, Cr and Y for two pixels, or numbers of a palette
// for texts. Calls that fail draw nothing and return -1.

#include "display/osdforms.h"

#include <cstdint>
#include <initializer_list>
#include <span>

void osd_start(int width, int height);

int osd_draw_text(const osd_text& text);
int osd_clear();
int osd_clear_area(int x, int y, int width, int lines); // x is even
void osd_set_text_origin(int x, int y);                 // at first 48, 16
void osd_set_graphics_origin(int x, int y);
void osd_set_transparent(uint32_t colour);

// From the graphics origin. A graphic has two words for each pair, from each of which one pixel is taken.
int osd_draw_graphic(int x, int y, const uint32_t* first, int width, int height, int stride);
int osd_draw_rl_graphic(std::span<const osd_run> runs, int x, int y, int width, int height);

void osd_draw_bars(std::initializer_list<uint32_t> colours); // red, green, blue: a test picture
