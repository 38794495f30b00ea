#include "board/chips/osdchip.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

namespace {

constexpr int WIDTH = 720, HEIGHT = 576;
constexpr int PAGES = 3;
enum : int { DATA = 512, BUFFER = 516, FIRST_COLUMN, LAST_COLUMN, FIRST_LINE, LAST_LINE, HIGH, COMMAND };
constexpr uint8_t BUSY = 0x80;

class osd_chip {
  public:
    void choose(int page, uint8_t offset) {
        std::lock_guard guard(lock);
        chosen[size_t(page)] = 256 * page + offset;
    }

    uint8_t read(int page) {
        std::lock_guard guard(lock);
        return registers[size_t(chosen[size_t(page)])];
    }

    void write(int page, uint8_t value) {
        std::lock_guard guard(lock);
        const int number = chosen[size_t(page)];
        registers[size_t(number)] = value;
        if (number == BUFFER && value & BUSY) {
            std::copy_n(&registers[DATA], 4, &buffer[size_t(4 * (value & 15))]);
            registers[BUFFER] = 0; // done at once
        } else if (number == COMMAND && value & BUSY) {
            value == BUSY ? write_buffer() : fill();
            registers[COMMAND] = 0;
        }
    }

    uint8_t point(int x, int y) {
        std::lock_guard guard(lock);
        return points[size_t(y * WIDTH + x)];
    }

  private:
    int line() const {
        return 2 * ((registers[HIGH] >> 2 & 1) << 8 | registers[FIRST_LINE]) + (registers[HIGH] >> 3 & 1);
    }
    void put(int column, const uint8_t* four) {
        if (column < WIDTH / 4 && line() < HEIGHT) {
            std::copy_n(four, 4, &points[size_t(line() * WIDTH + 4 * column)]);
        }
    }
    void write_buffer() {
        for (int slot = 0; slot <= registers[HIGH] >> 4; ++slot) {
            put(registers[FIRST_COLUMN] + slot, &buffer[size_t(4 * slot)]);
        }
    }
    void fill() {
        for (int column = registers[FIRST_COLUMN]; column <= registers[LAST_COLUMN]; ++column) {
            put(column, &registers[DATA]);
        }
    }

    std::mutex lock;
    std::array<int, PAGES> chosen{};
    std::array<uint8_t, 256 * PAGES> registers{};
    std::array<uint8_t, 64> buffer{};
    std::vector<uint8_t> points = std::vector<uint8_t>(size_t(WIDTH * HEIGHT), 255);
};

osd_chip& chip = *new osd_chip;

} // namespace

void osd_chip_choose(int page, uint8_t offset) {
    chip.choose(page, offset);
}

void osd_chip_write(int page, uint8_t value) {
    chip.write(page, value);
}

uint8_t osd_chip_read(int page) {
    return chip.read(page);
}

uint8_t osd_chip_point(int x, int y) {
    return chip.point(x, y);
}
