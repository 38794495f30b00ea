#pragma once

// The index of a partition for readers: in the file, of which it reads small pieces, or as its writer has it.
// Entries are numbered from 0 in the order of time.

#include "store/index.h"
#include "store/livepartition.h"
#include "store/sections.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

class index_view {
  public:
    int load(const contiguous_file& source, const partition_sections& sections); // 0, or -1 and sys::error()
    void follow(std::shared_ptr<written_index> source);
    void update(); // what its writer has committed since

    int count() const { return entries; }
    uint32_t data_size() const { return known_data; } // with all blocks that it knows
    index_info at(int entry);
    int find(int32_t time, int ms); // the first entry that is not earlier

  private:
    struct piece {
        int first = -1; // entry
        std::vector<uint8_t> bytes;
    };
    int load_all();
    const piece& piece_with(int entry);
    bool read(int first, int count, std::vector<uint8_t>& bytes);

    const contiguous_file* file = nullptr;
    std::shared_ptr<written_index> written; // instead of the file
    int64_t place = 0;                      // of the first entry in the file
    uint32_t type = WRITTEN_INDEX_TYPE;
    int entries = 0;
    uint32_t known_data = 0;
    int32_t first_time = 0;
    int32_t last_time = 0;
    std::array<piece, 2> pieces;
    std::vector<index_info> sorted; // all of them, when the file may hold them in any order
};
