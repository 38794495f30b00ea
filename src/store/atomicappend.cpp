#include "store/atomicappend.h"

#include <algorithm>

int atomic_append::add(int64_t place, std::vector<uint8_t>& blocks) {
    const size_t size = blocks.size();
    blocks.resize(whole_sectors(size) + SECTOR_SIZE);
    const uint8_t* first = blocks.data();
    const bool added =
        file.write(place + SECTOR_SIZE, first + SECTOR_SIZE, blocks.size() - SECTOR_SIZE) == 0 &&
        sync() == 0 && file.write(place, first, SECTOR_SIZE) == 0;
    if (added) {
        std::copy_n(first, SECTOR_SIZE, last.begin());
        last_place = place;
        is_durable = false;
    }
    blocks.resize(size);
    return added ? 0 : -1;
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
