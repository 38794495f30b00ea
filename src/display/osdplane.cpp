#include "display/osdplane.h"

#include "display/lettering.h"
#include "display/monitor.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace {

constexpr int COLUMN = 12, ROW = 8;
constexpr uint32_t DARK = 0x01800180; // as good as black, where 0 would be nothing

constexpr osd_colour palette[] = {{16, 128, 128}, {41, 240, 110},  {145, 54, 34},
                                  {170, 166, 16}, {81, 90, 240},   {106, 202, 222},
                                  {210, 16, 146}, {235, 128, 128}, {128, 128, 128}};

uint32_t pixel_of(const osd_colour& from) {
    const double y = from.y, cb = from.cb - 128, cr = from.cr - 128;
    const auto part = [](double value, int shift) {
        return uint32_t(std::clamp(value, 0.0, 255.0)) << shift;
    };
    return 0xFF000000 | part(y + 1.402005859375 * cr, 16) | part(y - 0.698 * cr - 0.336 * cb, 8) |
           part(y + 1.76325 * cb, 0);
}

// A word holds two pixels: Cb, Y, Cr and Y again.
uint32_t pixel_of(uint32_t word, int which) {
    return pixel_of({uint8_t(word >> (which == 0 ? 8 : 24)), uint8_t(word), uint8_t(word >> 16)});
}

class osd_plane : public osd_device {
  public:
    void start(int columns, int lines) {
        std::lock_guard guard(lock);
        width = columns;
        height = lines;
        pixels.assign(size_t(width) * size_t(height), 0);
    }

    int draw_text(const osd_text& request) override {
        static constexpr pixel_area fonts[] = {{0, 0, 12, 8}, {0, 0, 24, 16}};
        if (request.font < 0 || size_t(request.font) >= std::size(fonts) ||
            request.foreground >= std::size(palette)) {
            return -1;
        }
        const auto [left, above, cell_width, cell_height] = fonts[request.font];
        const uint32_t ink = pixel_of(palette[request.foreground]);
        const uint32_t ground =
            request.background < std::size(palette) ? pixel_of(palette[request.background]) : 0;
        int result = 0;
        std::unique_lock guard(lock);
        int x = text_x + COLUMN * request.column;
        const int y = text_y + ROW * request.row;
        for (const char32_t letter : request.text) {
            const std::vector<uint32_t> rows = draw_cell(letter, cell_width, cell_height);
            const bool fits =
                !rows.empty() && x >= 0 && y >= 0 && x + cell_width <= width && y + cell_height <= height;
            result = fits ? 0 : -1;
            for (size_t line = 0; fits && line < rows.size(); ++line) {
                for (int bit = 0; bit < cell_width; ++bit) {
                    const bool is_ink = (rows[line] >> bit & 1) != uint32_t(request.inverse);
                    at(x + bit, y + int(line)) = is_ink ? ink : ground;
                }
            }
            x += cell_width;
        }
        guard.unlock();
        publish();
        return result;
    }

    int clear() override { return wipe(whole()); }
    int clear_area(int x, int y, int columns, int lines) override {
        return x & 1 ? -1 : wipe({x, y, columns, lines});
    }

    int draw_graphic(int x, int y, const uint32_t* first, int columns, int lines, int stride) override {
        {
            std::lock_guard guard(lock);
            const pixel_area wanted{x + graphics_x, y + graphics_y, columns, lines};
            const pixel_area area = inside(wanted);
            for (int row = area.y; row < area.bottom(); ++row) {
                const uint32_t* line = first + ptrdiff_t(row - wanted.y) * stride;
                for (int column = area.x; column < area.right(); ++column) {
                    at(column, row) = shown(line[column - wanted.x], column & 1);
                }
            }
        }
        publish();
        return 0;
    }

    int draw_rl_graphic(std::span<const osd_run> runs, int left, int top, int columns, int lines) override {
        std::unique_lock guard(lock);
        const pixel_area graphic{left + graphics_x, top + graphics_y, columns, lines};
        if (pixels.empty() || graphic.empty() || inside(graphic) != graphic) {
            log_printf(
                LOG_DEBUG,
                "BOSD_SOFT: cwtext_draw_rl_graphic, illegal coordinates origin %d,%d topleft %d,%d size  "
                "%d,%d\n",
                graphics_x, graphics_y, left, top, columns, lines);
            return -1;
        }
        auto run = runs.begin();
        for (int y = graphic.y; y < graphic.bottom(); ++y) {
            for (int x = graphic.x; x < graphic.right() && run != runs.end(); ++run) {
                for (uint32_t pixel = 0; pixel / 2 < run->pairs && x < graphic.right(); ++pixel, ++x) {
                    at(x, y) = shown(run->colour, int(pixel & 1));
                }
            }
        }
        guard.unlock();
        publish();
        return 0;
    }

    int draw_bars(std::span<const uint32_t> colours) override {
        {
            std::lock_guard guard(lock);
            for (size_t index = 0; index < pixels.size(); ++index) {
                const size_t x = index % size_t(width);
                pixels[index] = 0xFF000000 | colours[x * colours.size() / size_t(width)];
            }
        }
        publish();
        return 0;
    }

    int set_text_origin(int x, int y) override {
        std::lock_guard guard(lock);
        text_x = (x + 48) & ~1;
        text_y = y + 16;
        return 0;
    }
    int set_graphics_origin(int x, int y) override {
        std::lock_guard guard(lock);
        graphics_x = x & ~1;
        graphics_y = y;
        return 0;
    }
    int set_transparent(uint32_t colour) override {
        std::lock_guard guard(lock);
        transparent = colour;
        return 0;
    }

  private:
    int wipe(const pixel_area& wanted) {
        {
            std::lock_guard guard(lock);
            const pixel_area area = inside(wanted);
            for (int y = area.y; y < area.bottom(); ++y) {
                std::fill_n(&at(area.x, y), area.width, 0);
            }
        }
        publish();
        return 0;
    }

    pixel_area whole() const { return {0, 0, width, height}; }
    uint32_t& at(int x, int y) { return pixels[size_t(y) * size_t(width) + size_t(x)]; }
    pixel_area inside(const pixel_area& area) const { return common_area(area, whole()); }

    uint32_t shown(uint32_t word, int which) const {
        return word != 0 && word == transparent ? 0 : pixel_of(word == 0 ? DARK : word, which);
    }

    void publish() {
        std::lock_guard guard(lock);
        const bool empty = std::ranges::all_of(pixels, [](uint32_t pixel) { return pixel == 0; });
        monitor_set_overlay(empty ? nullptr : std::make_shared<const std::vector<uint32_t>>(pixels));
    }

    std::mutex lock;
    int width = 0;
    int height = 0;
    std::vector<uint32_t> pixels; // 0: nothing
    int text_x = 48, text_y = 16;
    int graphics_x = 0, graphics_y = 0;
    uint32_t transparent = 0;
};

osd_plane& plane = *new osd_plane;

} // namespace

osd_device& osd_plane_start(int width, int height) {
    plane.start(width, height);
    return plane;
}
