#include "display/chiposd.h"

#include "board/chips/osdchip.h"
#include "display/lettering.h"
#include "os/log.h"
#include "unit/records.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace {

constexpr int WIDTH = 720, HEIGHT = 576;
constexpr int BOXES = 4, REGISTERS_OF_BOX = 6;
constexpr uint32_t NOTHING = 0xFFFFFFFF;
constexpr uint8_t WRITE_BUFFER = 0x80, FILL = 0x81;
enum : int {
    DATA = 512,
    BUFFER = 516,
    FIRST_COLUMN,
    LAST_COLUMN,
    FIRST_LINE,
    LAST_LINE,
    HIGH,
    COMMAND,
    BOX = 544
};

struct colour {
    uint8_t y, cb, cr; // the chip's colour is a quarter of y
};
constexpr colour palette[] = {{1, 128, 128},  {8, 1, 1},       {49, 212, 114},
                              {41, 240, 110}, {192, 90, 240},  {205, 202, 222},
                              {160, 40, 200}, {255, 128, 128}, {128, 128, 128}};

void put(int number, uint8_t value) {
    osd_chip_choose(number / 256, uint8_t(number));
    osd_chip_write(number / 256, value);
}

void put_and_wait(int number, uint8_t value) {
    put(number, value);
    while (osd_chip_read(number / 256) & 0x80) {
    }
}

uint8_t high(int line) {
    return uint8_t((line / 2 >> 8 & 0x3F) * 4 + (line & 1) * 8);
}

class chip_driver {
  public:
    int draw_text(const osd_text& request) {
        if (request.font < 0 || request.font > 1 || request.foreground >= std::size(palette)) {
            return -1;
        }
        const int width = request.font ? 24 : 12, height = request.font ? 16 : 8;
        std::lock_guard guard(lock);
        int result = 0, x = origin_x + 2 * request.column * width;
        const int y = origin_y + 2 * height * (request.row + 1);
        for (const char32_t letter : request.text) {
            const std::vector<uint32_t> rows = draw_cell(letter, width, height);
            const bool fits = !rows.empty() && x >= 0 && y >= 0 && x + width <= WIDTH && y + height <= HEIGHT;
            result = fits ? 0 : -1;
            for (size_t line = 0; fits && line < rows.size(); ++line) {
                for (int bit = 0; bit < width; bit += 2) {
                    pair(x + bit, y + int(line)) = word_of(request, rows[line] >> bit);
                }
            }
            if (fits) {
                send(x, y, width, height);
            }
            x += width;
        }
        return result;
    }

    int clear() {
        std::lock_guard guard(lock);
        const int lines = cal_data_in_force().video_standard ? 420 : 496;
        for (int line = 0; line < lines; ++line) {
            fill(NOTHING, 0, WIDTH, line);
        }
        return 1;
    }

    int fill_screen(uint32_t wanted) {
        std::lock_guard guard(lock);
        for (int line = 0; line < HEIGHT; ++line) {
            fill(wanted, 0, WIDTH, line);
        }
        std::ranges::fill(shadow, wanted);
        return 0;
    }

    int draw_runs(std::span<const osd_run> runs, int x, int y, int width, int height) {
        std::lock_guard guard(lock);
        if (!fits(x, y, width, height)) {
            log_printf(
                LOG_DEBUG,
                "TW2836_OSD: cwtext_draw_rl_graphic, illegal coordinates origin %d,%d topleft %d,%d size  "
                "%d,%d\n",
                origin_x, origin_y, x, y, width, height);
            return -1;
        }
        auto run = runs.begin();
        for (int line = 0; line < height; ++line) {
            for (int column = 0; column < width && run != runs.end(); ++run) {
                const uint32_t word = run->colour == 0             ? 0x01000100
                                      : run->colour == transparent ? 0
                                                                   : run->colour;
                for (uint32_t i = 0; i < run->pairs && column < width; ++i, column += 2) {
                    pair(origin_x + x + column, origin_y + y + line) = word;
                }
            }
        }
        send(origin_x + x, origin_y + y, width, height);
        return 0;
    }

    int fill_runs(std::span<const osd_run> runs, int x, int y, int width, int lines) {
        std::lock_guard guard(lock);
        if (!fits(x, y, width, lines)) {
            return -1;
        }
        auto run = runs.begin();
        for (int line = 0; line < lines; ++line) {
            for (int column = 0; column < width && run != runs.end(); ++run) {
                const int count = int(std::min<uint32_t>(run->pairs, WIDTH)) * 4, at = origin_x + x + column;
                if (at + count > WIDTH) {
                    return -1;
                }
                fill(run->colour, at, count, origin_y + y + line);
                for (int i = 0; i < count; i += 2) {
                    pair(at + i, origin_y + y + line) = run->colour;
                }
                column += count;
            }
        }
        return 0;
    }

    int draw_box(bool outline, int number, const colour& wanted, const osd_box& box) {
        std::lock_guard guard(lock);
        if (outline && number <= 255) {
            return draw_outline(box, code_of(wanted), "bosd_draw_box_tw");
        }
        if (outline || number < 0 || number >= BOXES) {
            log_printf(LOG_DEBUG, "BOSD_TW: bosd_draw_box_tw, Bad box number on draw_box (%d)\n", number);
            return -1;
        }
        const int first = BOX + REGISTERS_OF_BOX * number;
        put(first + 2, uint8_t((origin_x + box.x) / 4));
        put(first + 3, uint8_t((box.x2 - box.x) / 4));
        put(first + 4, uint8_t((origin_y + box.y) / 4));
        put(first + 5, uint8_t((box.y2 - box.y) / 4));
        put(first, 194);
        return 0;
    }

    int clear_box(bool outline, int number) {
        std::lock_guard guard(lock);
        if (outline && number <= 255) {
            return draw_outline(chosen, NOTHING, "bosd_clear_box_tw");
        }
        if (outline || number < 0 || number >= BOXES) {
            log_printf(LOG_DEBUG, "BOSD_TW: Bad box number on clear_box (%d)\n", number);
            return -1;
        }
        put(BOX + REGISTERS_OF_BOX * number, 0);
        return 0;
    }

    void set_box(const osd_box& box) {
        std::lock_guard guard(lock);
        chosen = box;
    }
    void set_origin(int x, int y) {
        std::lock_guard guard(lock);
        origin_x = x & ~1;
        origin_y = y;
    }
    void set_transparent(uint32_t wanted) {
        std::lock_guard guard(lock);
        transparent = wanted;
    }

  private:
    uint32_t& pair(int x, int y) { return shadow[size_t(y * (WIDTH / 2) + x / 2)]; }
    bool fits(int x, int y, int width, int lines) const {
        return origin_x + x >= 0 && origin_y + y >= 0 && origin_x + x + width <= WIDTH &&
               origin_y + y + lines <= HEIGHT;
    }

    static uint32_t word_of(const osd_text& request, uint32_t bits) {
        const bool first = (bits & 1) != uint32_t(request.inverse),
                   second = (bits >> 1 & 1) != uint32_t(request.inverse);
        const colour ground =
            request.background < std::size(palette) ? palette[request.background] : colour{};
        const colour ink = palette[request.foreground], mixed = first || second ? ink : ground;
        return mixed.cb | uint32_t((first ? ink : ground).y) << 8 | uint32_t(mixed.cr) << 16 |
               uint32_t((second ? ink : ground).y) << 24;
    }

    static uint32_t code_of(const colour& wanted) {
        const auto [y, cb, cr] = wanted;
        return (y >= 144 && y <= 160 && cr == 34) || y == 160 ? 0x0C0C0C0C
               : y >= 210 && cb <= 16                         ? 0x3C3C3C3C
               : y <= 40                                      ? 0x03030303
               : y < 235                                      ? 0x30303030
                                                              : 0x3F3F3F3F;
    }

    // Four points at a time, and up to sixteen such groups with one command
    void send(int x, int y, int width, int height) {
        const int first = x / 4, last = (x + width - 1) / 4;
        for (int line = y; line < y + height; ++line) {
            for (int column = first, slot = 0; column <= last; ++column) {
                for (int half = 0; half < 2; ++half) {
                    const uint32_t word = pair(4 * column + 2 * half, line);
                    put(DATA + 2 * half, word ? word >> 10 & 0x3F : 255);
                    put(DATA + 2 * half + 1, word ? word >> 26 & 0x3F : 255);
                }
                put_and_wait(BUFFER, uint8_t(0x80 | slot));
                if (slot < 15 && width >= 64 && column < last) {
                    ++slot;
                    continue;
                }
                command(WRITE_BUFFER, column - slot, 0, line, slot);
                slot = 0;
            }
        }
    }

    static void fill(uint32_t colour, int x, int width, int line) {
        for (int byte = 0; byte < 4; ++byte) {
            put(DATA + byte, uint8_t(colour >> 8 * byte));
        }
        if (const int count = width / 4; count > 0) {
            command(FILL, x / 4, x / 4 + count - 1, line, 0);
        }
    }

    static void command(uint8_t what, int first_column, int last_column, int line, int slot) {
        put(FIRST_COLUMN, uint8_t(first_column));
        put(LAST_COLUMN, uint8_t(last_column));
        put(FIRST_LINE, uint8_t(line / 2));
        put(LAST_LINE, uint8_t(line / 2));
        put(HIGH, uint8_t(high(line) | slot << 4));
        put_and_wait(COMMAND, what);
    }

    int draw_outline(const osd_box& box, uint32_t code, const char* caller) {
        const int left = (origin_x + box.x) & ~3, right = (origin_x + box.x2) & ~3;
        const int top = origin_y + box.y, bottom = origin_y + box.y2;
        if (bottom > HEIGHT || origin_x + box.x2 > WIDTH || left < 0 || top < 0 || left > right ||
            top > bottom) {
            log_printf(LOG_DEBUG, "BOSD_TW: %s, illegal coordinates top left %d,%d size %d,%d\n", caller,
                       box.x, box.y, box.x2 - box.x, box.y2 - box.y);
            return -1;
        }
        for (int line = top; line < std::min(bottom + 2, HEIGHT); ++line) {
            if (line < top + 2 || line >= bottom) {
                fill(code, std::max(left - 4, 0), right - left + 4, line);
            } else {
                fill(code, std::max(left - 4, 0), 4, line);
                fill(code, std::max(right - 4, 0), 4, line);
            }
        }
        return 0;
    }

    std::mutex lock;
    std::vector<uint32_t> shadow = std::vector<uint32_t>(size_t(WIDTH / 2 * HEIGHT));
    int origin_x = 0, origin_y = 0;
    uint32_t transparent = 0;
    osd_box chosen;
};

chip_driver& driver = *new chip_driver;

} // namespace

int chip_osd_draw_text(const osd_text& text) {
    return driver.draw_text(text);
}

int chip_osd_clear() {
    return driver.clear();
}

int chip_osd_draw_rl_graphic(std::span<const osd_run> runs, int x, int y, int width, int height) {
    return driver.draw_runs(runs, x, y, width, height);
}

int chip_osd_fill_runs(std::span<const osd_run> runs, int x, int y, int width, int lines) {
    return driver.fill_runs(runs, x, y, width, lines);
}

int chip_osd_fill_screen(uint32_t colour) {
    return driver.fill_screen(colour);
}

void chip_osd_set_origin(int x, int y) {
    driver.set_origin(x, y);
}

void chip_osd_set_transparent(uint32_t colour) {
    driver.set_transparent(colour);
}

int chip_osd_draw_box(bool outline, int number, uint8_t y, uint8_t cb, uint8_t cr, const osd_box& box) {
    return driver.draw_box(outline, number, {y, cb, cr}, box);
}

void chip_osd_set_box(const osd_box& box) {
    driver.set_box(box);
}

int chip_osd_clear_box(bool outline, int number) {
    return driver.clear_box(outline, number);
}
