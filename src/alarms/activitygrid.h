#pragma once

// A grid over a camera's whole picture that tells where something moves. Each cell learns how restless it
// usually is: noise, an even change of light and slight shaking don't fire it.

#include "alarms/motionimage.h"

inline constexpr int GRID_SIZE = 16; // rows and columns

using grid_mask = std::array<uint16_t, GRID_SIZE>; // by row; the highest bit is the first column

struct activity {
    bool seen = false;    // in one of the cells that count
    grid_mask fired = {}; // of all cells
};

class activity_grid {
  public:
    static constexpr int LEVELS = 5; // 0 is the most sensitive

    explicit activity_grid(int lines = MOTION_HEIGHT) : lines(lines) {} // of the image that are used

    // A change begins anew: the next picture fires no cell.
    void set(int level, const grid_mask& cells_that_count);
    void restart();

    activity look(const motion_image& image);

  private:
    using cell_values = std::array<std::array<uint8_t, GRID_SIZE>, GRID_SIZE>;

    int rows() const { return lines < MOTION_HEIGHT ? 14 : GRID_SIZE; }
    cell_values read_cells(const motion_image& image) const;
    int noise(const cell_values& differences) const;
    bool judge(uint8_t& threshold, int difference, int noise) const;

    int lines;
    int level = 2;
    grid_mask counting = {};
    bool primed = false; // there was a picture to compare with
    cell_values cells = {};
    cell_values thresholds = {};
};
