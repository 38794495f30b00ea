#pragma once

// Finds the blocks of a partition file one after another by their own headers, when its index is missing.

#include "store/contiguous.h"
#include "store/index.h"

#include <cstdint>
#include <vector>

struct found_block {
    index_entry entry{};
    uint32_t stored = 0; // bytes that it takes in the file
    int kind = 0;
};

class block_walk {
  public:
    explicit block_walk(const contiguous_file& source, int64_t start = 2 * SECTOR_SIZE)
        : file(source), place(start) {}

    bool next(found_block& block);        // false behind the last one
    int64_t end() const { return place; } // of the last one

  private:
    std::span<const uint8_t> look(int64_t position, size_t size);
    bool read(int64_t position, found_block& block);
    int64_t end_of_trailing_text(int64_t end, int64_t start);

    const contiguous_file& file;
    int64_t place;

    std::vector<uint8_t> window;
    int64_t window_place = 0;
};
