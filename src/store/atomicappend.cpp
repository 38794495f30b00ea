#include "store/atomicappend.h"

#include <algorithm>

int atomic_append::add(int64_t place, piece_buffer& blocks) {
    const size_t size = blocks.size();
    blocks.resize(whole_sectors(size) + SECTOR_SIZE);
    const byte_parts first = blocks.parts(0, SECTOR_SIZE);
    const bool added =
        write(place + SECTOR_SIZE, blocks.parts(SECTOR_SIZE, blocks.size() - SECTOR_SIZE)) == 0 &&
        sync() == 0 && write(place, first) == 0;
    if (added) {
        std::ranges::copy(first[0], last.begin());
        last_place = place;
        is_durable = false;
    }
    blocks.resize(size);
    return added ? 0 : -1;
}

int atomic_append::write(int64_t place, const byte_parts& parts) {
    for (const std::span<const uint8_t> part : parts) {
        if (file.write(place, part.data(), part.size()) != 0) {
            return -1;
        }
        place += int64_t(part.size());
    }
    return 0;
}

int atomic_append::make_durable() {
    return is_durable ? 0 : sync();
}

// A disk that failed to keep what it was given may have dropped it.
int atomic_append::sync() {
    if (sync_failed && !is_durable && file.write(last_place, last.data(), last.size()) != 0) {
        return -1;
    }
    sync_failed = file.sync() != 0;
    is_durable |= !sync_failed;
    return sync_failed ? -1 : 0;
}
