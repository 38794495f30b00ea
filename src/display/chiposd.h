#pragma once

// The driver of a TW2836 that lays texts and graphics over the video by itself. Its calls are those of osd.h,
// and boxes, of which it has four of its own. A copy of its plane tells what has changed.

#include "display/osdforms.h"

#include <span>

int chip_osd_draw_text(const osd_text& text);
int chip_osd_clear(); // 1
int chip_osd_draw_rl_graphic(std::span<const osd_run> runs, int x, int y, int width, int height);
int chip_osd_fill_runs(std::span<const osd_run> runs, int x, int y, int width,
                       int lines); // of four pixels each
int chip_osd_fill_screen(uint32_t colour);
void chip_osd_set_origin(int x, int y);
void chip_osd_set_transparent(uint32_t colour);

struct osd_box { // from the origin
    int x = 0, y = 0, x2 = 0, y2 = 0;
};
int chip_osd_draw_box(bool outline, int number, uint8_t y, uint8_t cb, uint8_t cr, const osd_box& box);
void chip_osd_set_box(const osd_box& box); // whose outline is cleared next
int chip_osd_clear_box(bool outline, int number);
