#pragma once

// Finds the blocks of a partition file one after another by their own headers, when its index is missing.

#include "store/contiguous.h"
#include "store/index.h"

#include <cstdint>
#include <map>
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

    bool next(found_block& block);        // false behind the last one, and where its header is damaged
    int64_t end() const { return place; } // of the last one

    // Goes on behind such damage, sector by sector. False when the blocks end: at an empty sector, at another
    // section, or at what is left of an earlier recording.
    bool next_behind_damage(found_block& block);
    bool has_skipped() const { return skipped; }
    void expect_more(bool more) { zeros_end = !more; } // zeros then are damage
    int64_t behind() const;                            // the sector with which they ended

  private:
    std::span<const uint8_t> look(int64_t position, size_t size);
    bool read(int64_t position, found_block& block);
    int64_t end_of_trailing_text(int64_t end, int64_t start);
    bool read_next(found_block& block);
    void note(const index_entry& entry);
    bool is_left_over(const index_entry& entry) const;
    bool ends_at(int64_t sector);

    const contiguous_file& file;
    int64_t place;
    int64_t last_sector = 0;
    bool skipped = false;
    std::map<uint32_t, int32_t> last_times; // by camera
    int32_t first_time = 0;

    std::vector<uint8_t> window;
    int64_t window_place = 0;
    bool zeros_end = true;
};
