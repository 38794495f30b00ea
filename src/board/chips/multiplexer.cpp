#include "board/chips/multiplexer.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

namespace {

constexpr int PAGES = 3;

class multiplexer {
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
        if (number == OVERLAY_BUFFER && value & MULTIPLEXER_BUSY) {
            std::copy_n(&registers[OVERLAY_DATA], 4, &buffer[size_t(4 * (value & 15))]);
            registers[OVERLAY_BUFFER] = 0; // done at once
        } else if (number == OVERLAY_COMMAND && value & MULTIPLEXER_BUSY) {
            if (value == WRITE_BUFFER) {
                write_buffer();
            } else {
                fill();
            }
            registers[OVERLAY_COMMAND] = 0;
        }
    }

    uint8_t point(int x, int y) {
        std::lock_guard guard(lock);
        return points[size_t(y * MULTIPLEXER_WIDTH + x)];
    }

  private:
    int line() const {
        return 2 * ((registers[OVERLAY_HIGH] >> 2 & 1) << 8 | registers[OVERLAY_FIRST_LINE]) +
               (registers[OVERLAY_HIGH] >> 3 & 1);
    }
    void put(int column, const uint8_t* four) {
        if (column < MULTIPLEXER_WIDTH / 4 && line() < MULTIPLEXER_HEIGHT) {
            std::copy_n(four, 4, &points[size_t(line() * MULTIPLEXER_WIDTH + 4 * column)]);
        }
    }
    void write_buffer() {
        for (int slot = 0; slot <= registers[OVERLAY_HIGH] >> 4; ++slot) {
            put(registers[OVERLAY_FIRST_COLUMN] + slot, &buffer[size_t(4 * slot)]);
        }
    }
    void fill() {
        for (int column = registers[OVERLAY_FIRST_COLUMN]; column <= registers[OVERLAY_LAST_COLUMN];
             ++column) {
            put(column, &registers[OVERLAY_DATA]);
        }
    }

    std::mutex lock;
    std::array<int, PAGES> chosen{};
    std::array<uint8_t, 256 * PAGES> registers{};
    std::array<uint8_t, 64> buffer{};
    std::vector<uint8_t> points =
        std::vector<uint8_t>(size_t(MULTIPLEXER_WIDTH * MULTIPLEXER_HEIGHT), MULTIPLEXER_NOTHING);
};

multiplexer& chip = *new multiplexer;

} // namespace

void multiplexer_choose(int page, uint8_t offset) {
    chip.choose(page, offset);
}

void multiplexer_write(int page, uint8_t value) {
    chip.write(page, value);
}

uint8_t multiplexer_read(int page) {
    return chip.read(page);
}

uint8_t multiplexer_point(int x, int y) {
    return chip.point(x, y);
}
