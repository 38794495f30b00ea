#include "alarms/activitygrid.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <initializer_list>

namespace {

constexpr int CELL_WIDTH = 5;
constexpr int CELL_HEIGHT = 4;
constexpr int MOST_NOISE = 63;

using curve = std::array<uint8_t, 256>;

// From an index on a curve has a value, which grows by 1 after every so many indices (0: never).
struct slope {
    int from;
    int value;
    int length = 0;
};

constexpr curve draw(std::initializer_list<slope> slopes) {
    curve drawn = {};
    for (const slope& part : slopes) {
        for (int i = part.from; i < int(drawn.size()); ++i) {
            drawn[size_t(i)] = uint8_t(part.value + (part.length ? (i - part.from) / part.length : 0));
        }
    }
    return drawn;
}

// How far below its threshold a cell's usual difference lies, and how fast the threshold rises when it fires
constexpr curve margin = draw({{0, 0},
                               {1, 1},
                               {4, 2, 2},
                               {10, 5},
                               {13, 6},
                               {16, 7, 4},
                               {87, 25, 4},
                               {115, 32},
                               {120, 33, 4},
                               {128, 35, 16}});

constexpr curve slow_rise =
    draw({{0, 0}, {1, 1}, {16, 2, 16}, {32, 3}, {64, 4}, {112, 5}, {176, 6}, {208, 7, 16}});
constexpr curve even_rise = draw({{0, 0}, {1, 1}, {2, 2, 2}, {110, 56}, {131, 57}, {137, 58}, {144, 57, 16}});
constexpr curve fast_rise = draw({{0, 1},
                                  {1, 4},
                                  {2, 6},
                                  {3, 8},
                                  {4, 10},
                                  {8, 12},
                                  {12, 14},
                                  {16, 16},
                                  {20, 18},
                                  {24, 20},
                                  {32, 22, 4},
                                  {112, 42, 8},
                                  {160, 49, 8}});

struct level_values {
    int noise_factor; // of the mean difference
    int floor;        // no threshold is lower
    const curve& rise;
    int fall; // a threshold falls by 1, and by 1 more for every so much that it is too high
};
constexpr std::array<level_values, activity_grid::LEVELS> levels = {{
    {1, 4, slow_rise, 16},
    {2, 4, even_rise, 64},
    {2, 8, fast_rise, 16},
    {4, 14, fast_rise, 128},
    {4, 28, fast_rise, 128},
}};

} // namespace

void activity_grid::set(int new_level, const grid_mask& cells_that_count) {
    if (new_level != level || cells_that_count != counting) {
        level = new_level;
        counting = cells_that_count;
        restart();
    }
}

void activity_grid::restart() {
    primed = false;
}

activity activity_grid::look(const motion_image& image) {
    if (!primed) {
        for (auto& row : thresholds) {
            row.fill(uint8_t(levels[size_t(level)].floor));
        }
    }
    const cell_values now = read_cells(image);
    cell_values differences = {};
    for (size_t row = 0; row < GRID_SIZE; ++row) {
        for (size_t column = 0; column < GRID_SIZE; ++column) {
            differences[row][column] = uint8_t(std::abs(now[row][column] - cells[row][column]));
        }
    }
    cells = now;
    const int ignored = noise(differences);
    activity result;
    for (size_t row = 0; row < size_t(rows()); ++row) {
        for (size_t column = 0; column < GRID_SIZE; ++column) {
            if (judge(thresholds[row][column], differences[row][column], ignored)) {
                result.fired[row] |= uint16_t(0x8000 >> column);
            }
        }
        result.seen |= (result.fired[row] & counting[row]) != 0;
    }
    primed = true;
    return result;
}

activity_grid::cell_values activity_grid::read_cells(const motion_image& image) const {
    const int left = (MOTION_WIDTH - GRID_SIZE * CELL_WIDTH) / 2;
    const int top = (lines - rows() * CELL_HEIGHT) / 2;
    cell_values values = {};
    for (int row = 0; row < rows(); ++row) {
        for (int column = 0; column < GRID_SIZE; ++column) {
            const auto pixel = [&](int x, int y) {
                return image[size_t(top + row * CELL_HEIGHT + y)][size_t(left + column * CELL_WIDTH + x)];
            };
            values[size_t(row)][size_t(column)] =
                uint8_t((pixel(2, 0) + pixel(4, 0) + pixel(1, 2) + pixel(3, 2)) / 4);
        }
    }
    return values;
}

// What the whole picture has in common is noise or a change of light.
int activity_grid::noise(const cell_values& differences) const {
    int sum = 0;
    int count = 0;
    for (size_t row = 0; row < size_t(rows()); ++row) {
        for (size_t column = 0; column < GRID_SIZE; ++column) {
            if (counting[row] & (0x8000 >> column)) {
                sum += differences[row][column];
                ++count;
            }
        }
    }
    return sum == 0 ? 0 : std::min(levels[size_t(level)].noise_factor * (sum / count), MOST_NOISE);
}

// Whether the cell fires. Its threshold follows what it sees.
bool activity_grid::judge(uint8_t& threshold, int difference, int noise) const {
    const level_values& values = levels[size_t(level)];
    const int above = std::max(difference - noise, 0);
    const int usual = threshold - margin[threshold];
    const bool fires = primed && above > threshold;
    int next = threshold;
    if (fires) {
        next += margin[size_t(above - usual)];
    } else if (above < usual) {
        next -= (usual - above) / values.fall + 1;
    } else {
        next += values.rise[size_t(above - usual)];
    }
    threshold = uint8_t(std::clamp(next, values.floor, 255));
    return fires;
}
