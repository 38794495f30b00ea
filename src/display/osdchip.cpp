#include "display/osdchip.h"

#include "board/chips/multiplexer.h"
#include "display/lettering.h"
#include "os/log.h"
#include "unit/records.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

namespace {

constexpr int WIDTH = MULTIPLEXER_WIDTH, HEIGHT = MULTIPLEXER_HEIGHT;
constexpr int BOXES = 4, LAST_OUTLINE = 255; // their numbers
constexpr uint8_t BOX_ON = 194;
constexpr uint32_t NOTHING = 0xFFFFFFFF; // for four points
constexpr uint32_t DARK = 0x01000100;    // as good as black, where 0 would be nothing
constexpr int LINES_50_HZ = 496, LINES_60_HZ = 420;
constexpr int GROUP = 4;   // points that go together
constexpr int GROUPS = 16; // in the chip's buffer
constexpr int EDGE_LINES = 2;

// The chip's colour is a quarter of y.
constexpr osd_colour palette[] = {{1, 128, 128},  {8, 1, 1},       {49, 212, 114},
                                  {41, 240, 110}, {192, 90, 240},  {205, 202, 222},
                                  {160, 40, 200}, {255, 128, 128}, {128, 128, 128}};

void put(int number, uint8_t value) {
    multiplexer_choose(number / 256, uint8_t(number));
    multiplexer_write(number / 256, value);
}

void put_and_wait(int number, uint8_t value) {
    put(number, value);
    while (multiplexer_read(number / 256) & MULTIPLEXER_BUSY) {
    }
}

void command(multiplexer_command what, int first_column, int last_column, int line, int last_place) {
    put(OVERLAY_FIRST_COLUMN, uint8_t(first_column));
    put(OVERLAY_LAST_COLUMN, uint8_t(last_column));
    put(OVERLAY_FIRST_LINE, uint8_t(line / 2));
    put(OVERLAY_LAST_LINE, uint8_t(line / 2));
    put(OVERLAY_HIGH, uint8_t((line / 2 >> 8) << 2 | (line & 1) << 3 | last_place << 4));
    put_and_wait(OVERLAY_COMMAND, what);
}

void fill(uint32_t colour, int x, int width, int line) {
    if (width < GROUP) {
        return;
    }
    for (int byte = 0; byte < 4; ++byte) {
        put(OVERLAY_DATA + byte, uint8_t(colour >> 8 * byte));
    }
    command(FILL_COLUMNS, x / GROUP, x / GROUP + width / GROUP - 1, line, 0);
}

uint32_t word_of(const osd_text& request, uint32_t bits) {
    const osd_colour ground =
        request.background < std::size(palette) ? palette[request.background] : osd_colour{};
    const osd_colour ink = palette[request.foreground];
    const auto is_ink = [&](int bit) { return (bits >> bit & 1) != uint32_t(request.inverse); };
    const osd_colour tint = is_ink(0) || is_ink(1) ? ink : ground;
    return tint.cb | uint32_t((is_ink(0) ? ink : ground).y) << 8 | uint32_t(tint.cr) << 16 |
           uint32_t((is_ink(1) ? ink : ground).y) << 24;
}

uint32_t outline_colour(const osd_colour& wanted) {
    const auto [y, cb, cr] = wanted;
    return (y >= 144 && y <= 160 && cr == 34) || y == 160 ? 0x0C0C0C0C
           : y >= 210 && cb <= 16                         ? 0x3C3C3C3C
           : y <= 40                                      ? 0x03030303
           : y < 235                                      ? 0x30303030
                                                          : 0x3F3F3F3F;
}

// What the copy keeps of points that were filled with a colour of the chip
uint32_t pair_of(uint32_t colour) {
    return colour == NOTHING ? 0 : 1 | (colour & 0x3F) << 10 | (colour >> 8 & 0x3F) << 26;
}

class chip_driver : public osd_device {
  public:
    void start() {
        std::lock_guard guard(lock);
        send(0, 0, WIDTH, HEIGHT);
    }

    int draw_text(const osd_text& request) override {
        if (request.font < 0 || request.font > 1 || request.foreground >= std::size(palette)) {
            return -1;
        }
        const int width = request.font ? 24 : 12, height = request.font ? 16 : 8;
        std::lock_guard guard(lock);
        int result = 0, x = origin_x + 2 * request.column * width;
        const int y = origin_y + 2 * height * (request.row + 1);
        for (const char32_t letter : request.text) {
            const std::vector<uint32_t> rows = draw_cell(letter, width, height);
            result = !rows.empty() && is_inside(x, y, width, height) ? 0 : -1;
            if (result == 0) {
                draw_letter(request, rows, x, y, width);
            }
            x += width;
        }
        return result;
    }

    int clear() override {
        std::lock_guard guard(lock);
        fill_lines(NOTHING, cal_data_in_force().video_standard ? LINES_60_HZ : LINES_50_HZ);
        return 1;
    }

    int fill_screen(uint32_t colour) override {
        std::lock_guard guard(lock);
        fill_lines(colour, HEIGHT);
        return 0;
    }

    int draw_rl_graphic(std::span<const osd_run> runs, int x, int y, int width, int height) override {
        std::lock_guard guard(lock);
        if (!may_draw("TW2836_OSD", x, y, width, height)) {
            return -1;
        }
        auto run = runs.begin();
        for (int line = 0; line < height; ++line) {
            for (int column = 0; column < width && run != runs.end(); ++run) {
                const uint32_t word = run->colour == 0 ? DARK : run->colour == transparent ? 0 : run->colour;
                for (uint32_t i = 0; i < run->pairs && column < width; ++i, column += 2) {
                    pair(origin_x + x + column, origin_y + y + line) = word;
                }
            }
        }
        send(origin_x + x, origin_y + y, width, height);
        return 0;
    }

    // Each run is of so many groups, in a colour of the chip.
    int draw_8bit_graphic(std::span<const osd_run> runs, int x, int y, int width, int height) override {
        std::lock_guard guard(lock);
        if (!may_draw("BOSD_TW", x, y, width, height)) {
            return -1;
        }
        auto run = runs.begin();
        for (int line = origin_y + y; line < origin_y + y + height; ++line) {
            for (int column = origin_x + x; column < origin_x + x + width && run != runs.end(); ++run) {
                const auto count = int(std::min<uint32_t>(run->pairs, WIDTH)) * GROUP;
                if (column + count > WIDTH) {
                    log_printf(LOG_DEBUG,
                               "BOSD_TW: cwtext_draw_rl_graphic, line overrun %d (x=%d, i=%d, xorig=%d, "
                               "count=%d)\n",
                               column + count, column, int(run - runs.begin()), origin_x, count);
                    return -1;
                }
                fill(run->colour, column, count, line);
                std::fill_n(&pair(column, line), count / 2, pair_of(run->colour));
                column += count;
            }
        }
        return 0;
    }

    // Of a colour each, as wide as whole groups allow
    int draw_bars(std::span<const uint32_t> colours) override {
        std::vector<osd_run> runs;
        for (size_t bar = 0; bar < colours.size(); ++bar) {
            const uint32_t rgb = colours[bar], groups = WIDTH / GROUP;
            const uint32_t code = rgb >> 22 << 4 | (rgb >> 14 & 3) << 2 | (rgb >> 6 & 3);
            const uint32_t from = uint32_t(bar) * groups / uint32_t(colours.size());
            runs.push_back({code * 0x01010101, uint32_t(bar + 1) * groups / uint32_t(colours.size()) - from});
        }
        set_graphics_origin(0, 0);
        for (int line = 0; line < HEIGHT; ++line) {
            draw_8bit_graphic(runs, 0, line, WIDTH, 1);
        }
        return 0;
    }

    int draw_box(bool outline, int number, const osd_colour& colour, const osd_box& box) override {
        std::lock_guard guard(lock);
        if (outline && number <= LAST_OUTLINE) {
            return draw_outline(box, outline_colour(colour), "bosd_draw_box_tw");
        }
        if (outline || number < 0 || number >= BOXES) {
            log_printf(LOG_DEBUG, "BOSD_TW: bosd_draw_box_tw, Bad box number on draw_box (%d)\n", number);
            return -1;
        }
        const int first = OVERLAY_BOX + BOX_REGISTERS * number;
        put(first + BOX_X, uint8_t((origin_x + box.x) / GROUP));
        put(first + BOX_WIDTH, uint8_t((box.x2 - box.x) / GROUP));
        put(first + BOX_Y, uint8_t((origin_y + box.y) / GROUP));
        put(first + BOX_HEIGHT, uint8_t((box.y2 - box.y) / GROUP));
        put(first + BOX_CONTROL, BOX_ON);
        return 0;
    }

    int clear_box(bool outline, int number) override {
        std::lock_guard guard(lock);
        if (outline && number <= LAST_OUTLINE) {
            return draw_outline(chosen, NOTHING, "bosd_clear_box_tw");
        }
        if (outline || number < 0 || number >= BOXES) {
            log_printf(LOG_DEBUG, "BOSD_TW: Bad box number on clear_box (%d)\n", number);
            return -1;
        }
        put(OVERLAY_BOX + BOX_REGISTERS * number + BOX_CONTROL, 0);
        return 0;
    }

    int set_box(const osd_box& box) override {
        std::lock_guard guard(lock);
        chosen = box;
        return 0;
    }
    int set_graphics_origin(int x, int y) override {
        std::lock_guard guard(lock);
        origin_x = x & ~1;
        origin_y = y;
        return 0;
    }
    int set_transparent(uint32_t colour) override {
        std::lock_guard guard(lock);
        transparent = colour;
        return 0;
    }

  private:
    uint32_t& pair(int x, int y) { return shadow[size_t(y * (WIDTH / 2) + x / 2)]; }

    static bool is_inside(int x, int y, int width, int height) {
        return x >= 0 && y >= 0 && width >= 0 && height >= 0 && x <= WIDTH - width && y <= HEIGHT - height;
    }
    bool may_draw(const char* tag, int x, int y, int width, int height) const {
        if (is_inside(origin_x + x, origin_y + y, width, height)) {
            return true;
        }
        log_printf(LOG_DEBUG,
                   "%s: cwtext_draw_rl_graphic, illegal coordinates origin %d,%d topleft %d,%d size  %d,%d\n",
                   tag, origin_x, origin_y, x, y, width, height);
        return false;
    }

    void draw_letter(const osd_text& request, const std::vector<uint32_t>& rows, int x, int y, int width) {
        for (size_t line = 0; line < rows.size(); ++line) {
            for (int bit = 0; bit < width; bit += 2) {
                pair(x + bit, y + int(line)) = word_of(request, rows[line] >> bit);
            }
        }
        send(x, y, width, int(rows.size()));
    }

    void fill_lines(uint32_t colour, int lines) {
        for (int line = 0; line < lines; ++line) {
            fill(colour, 0, WIDTH, line);
        }
        std::fill_n(shadow.begin(), lines * (WIDTH / 2), pair_of(colour));
    }

    // Up to sixteen groups with one command
    void send(int x, int y, int width, int height) {
        const int first = x / GROUP, last = (x + width - 1) / GROUP;
        const int most = width < GROUP * GROUPS ? 1 : GROUPS;
        for (int line = y; line < y + height; ++line) {
            for (int column = first, place = 0; column <= last; ++column, ++place) {
                load(column, line, place);
                if (place == most - 1 || column == last) {
                    command(WRITE_BUFFER, column - place, 0, line, place);
                    place = -1;
                }
            }
        }
    }

    void load(int column, int line, int place) {
        for (int half = 0; half < 2; ++half) {
            const uint32_t word = pair(GROUP * column + 2 * half, line);
            put(OVERLAY_DATA + 2 * half, word ? word >> 10 & 0x3F : MULTIPLEXER_NOTHING);
            put(OVERLAY_DATA + 2 * half + 1, word ? word >> 26 & 0x3F : MULTIPLEXER_NOTHING);
        }
        put_and_wait(OVERLAY_BUFFER, uint8_t(MULTIPLEXER_BUSY | place));
    }

    int draw_outline(const osd_box& box, uint32_t colour, const char* caller) {
        const int left = (origin_x + box.x) / GROUP * GROUP, right = (origin_x + box.x2) / GROUP * GROUP;
        const int top = origin_y + box.y, bottom = origin_y + box.y2;
        if (left < 0 || top < 0 || left > right || top > bottom || origin_x + box.x2 > WIDTH ||
            bottom > HEIGHT) {
            log_printf(LOG_DEBUG, "BOSD_TW: %s, illegal coordinates top left %d,%d size %d,%d\n", caller,
                       box.x, box.y, box.x2 - box.x, box.y2 - box.y);
            return -1;
        }
        const int outside = std::max(left - GROUP, 0);
        for (int line = top; line < std::min(bottom + EDGE_LINES, HEIGHT); ++line) {
            if (line < top + EDGE_LINES || line >= bottom) {
                fill(colour, outside, right - outside, line);
            } else {
                fill(colour, outside, GROUP, line);
                fill(colour, std::max(right - GROUP, 0), GROUP, line);
            }
        }
        return 0;
    }

    std::mutex lock;
    std::vector<uint32_t> shadow = std::vector<uint32_t>(size_t(WIDTH / 2 * HEIGHT)); // 0: nothing
    int origin_x = 0, origin_y = 0;
    uint32_t transparent = 0;
    osd_box chosen; // whose outline is cleared next
};

chip_driver& driver = *new chip_driver;

} // namespace

osd_device& osd_chip_start() {
    driver.start();
    return driver;
}
