#include "display/osd.h"

#include "display/osdchip.h"
#include "display/osdplane.h"
#include "video/dmsd.h"

namespace {

osd_device nothing;
osd_device* device = &nothing;

} // namespace

void osd_start(int width, int height) {
    device = dmsd_check_engine_type() ? &osd_chip_start() : &osd_plane_start(width, height);
}

int osd_draw_text(const osd_text& text) {
    return device->draw_text(text);
}

int osd_clear() {
    return device->clear();
}

int osd_clear_area(int x, int y, int width, int lines) {
    return device->clear_area(x, y, width, lines);
}

int osd_set_text_origin(int x, int y) {
    return device->set_text_origin(x, y);
}

int osd_set_graphics_origin(int x, int y) {
    return device->set_graphics_origin(x, y);
}

int osd_set_transparent(uint32_t colour) {
    return device->set_transparent(colour);
}

int osd_fill_screen(uint32_t colour) {
    return device->fill_screen(colour);
}

int osd_draw_graphic(int x, int y, const uint32_t* first, int width, int height, int stride) {
    return device->draw_graphic(x, y, first, width, height, stride);
}

int osd_draw_rl_graphic(std::span<const osd_run> runs, int x, int y, int width, int height) {
    return device->draw_rl_graphic(runs, x, y, width, height);
}

int osd_draw_8bit_graphic(std::span<const osd_run> runs, int x, int y, int width, int height) {
    return device->draw_8bit_graphic(runs, x, y, width, height);
}

int osd_draw_bars(std::initializer_list<uint32_t> colours) {
    return device->draw_bars(std::span(colours.begin(), colours.size()));
}

int osd_draw_box(bool outline, int number, const osd_colour& colour, const osd_box& box) {
    return device->draw_box(outline, number, colour, box);
}

int osd_set_box(const osd_box& box) {
    return device->set_box(box);
}

int osd_clear_box(bool outline, int number) {
    return device->clear_box(outline, number);
}
