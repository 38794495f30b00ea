#pragma once

// Adds blocks to a file of old disk content so that a power cut leaves whole blocks only. They begin with the
// empty sector behind the last ones. Another one is written behind them, together with all of them but their
// first sector; when that is durable, the first sector follows.

#include "store/contiguous.h"
#include "store/piecebuffer.h"
#include "store/records.h"

#include <array>
#include <cstdint>

class atomic_append {
  public:
    explicit atomic_append(const contiguous_file& to) : file(to) {}

    int add(int64_t place, piece_buffer& blocks);
    int make_durable();

  private:
    int write(int64_t place, const byte_parts& parts);
    int sync();

    const contiguous_file& file;
    std::array<uint8_t, SECTOR_SIZE> last{}; // the first sector of what was added last
    int64_t last_place = 0;
    bool is_durable = true;
    bool sync_failed = false;
};
