#include "display/osd.h"

#include "display/osdchip.h"
#include "display/osdplane.h"
#include "video/dmsd.h"

namespace {

const osd_calls* calls = nullptr;

template <class... Asked, class... Given> int call(int (*osd_calls::*slot)(Asked...), Given&&... arguments) {
    return calls && calls->*slot ? (calls->*slot)(arguments...) : -1;
}

} // namespace

void osd_start(int width, int height) {
    if (dmsd_check_engine_type()) {
        osd_chip_start();
        calls = &osd_chip_calls;
    } else {
        osd_plane_start(width, height);
        calls = &osd_plane_calls;
    }
}

int osd_draw_text(const osd_text& text) {
    return call(&osd_calls::draw_text, text);
}

int osd_clear() {
    return call(&osd_calls::clear);
}

int osd_clear_area(int x, int y, int width, int lines) {
    return call(&osd_calls::clear_area, x, y, width, lines);
}

int osd_set_text_origin(int x, int y) {
    return call(&osd_calls::set_text_origin, x, y);
}

int osd_set_graphics_origin(int x, int y) {
    return call(&osd_calls::set_graphics_origin, x, y);
}

int osd_set_transparent(uint32_t colour) {
    return call(&osd_calls::set_transparent, colour);
}

int osd_fill_screen(uint32_t colour) {
    return call(&osd_calls::fill_screen, colour);
}

int osd_draw_graphic(int x, int y, const uint32_t* first, int width, int height, int stride) {
    return call(&osd_calls::draw_graphic, x, y, first, width, height, stride);
}

int osd_draw_rl_graphic(std::span<const osd_run> runs, int x, int y, int width, int height) {
    return call(&osd_calls::draw_rl_graphic, runs, x, y, width, height);
}

int osd_draw_8bit_graphic(std::span<const osd_run> runs, int x, int y, int width, int height) {
    return call(&osd_calls::draw_8bit_graphic, runs, x, y, width, height);
}

int osd_draw_bars(std::initializer_list<uint32_t> colours) {
    return call(&osd_calls::draw_bars, std::span(colours.begin(), colours.size()));
}

int osd_draw_box(bool outline, int number, const osd_colour& colour, const osd_box& box) {
    return call(&osd_calls::draw_box, outline, number, colour, box);
}

int osd_set_box(const osd_box& box) {
    return call(&osd_calls::set_box, box);
}

int osd_clear_box(bool outline, int number) {
    return call(&osd_calls::clear_box, outline, number);
}
