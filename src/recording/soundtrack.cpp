#include "recording/soundtrack.h"

#include "base/bytes.h"

#include <cstdlib>
#include <utility>
#include <vector>

namespace {

constexpr int64_t LEAP = 10'000;    // ms
constexpr int LONGEST_BLOCK = 2;    // seconds
constexpr size_t LARGEST = 1 << 16; // with its header

int64_t end_of(const audio_block& block) {
    return audio_block_clock(block.header) + audio_block_length(block.header);
}

} // namespace

std::optional<audio_block> sound_track::next(int64_t from, int64_t before) {
    if (!last || std::abs(from - *last) > LEAP) {
        find(from);
    }
    last = from;
    while (!ahead || end_of(*ahead) <= from) {
        if (!read(1, int32_t(before / 1000))) {
            return {};
        }
    }
    return audio_block_clock(ahead->header) < before ? std::exchange(ahead, {}) : std::nullopt;
}

// Stands in front of the block that is heard at this time. Only pictures are found by their time.
void sound_track::find(int64_t clock) {
    const auto time = int32_t(clock / 1000);
    ahead.reset();
    domain_selector chosen = domain;
    fs_find_pic(control.get(), time, -1, 0, &chosen);
    while (read(-1, time - LONGEST_BLOCK) && audio_block_clock(ahead->header) > clock) {
    }
}

bool sound_track::read(int direction, int32_t end_time) {
    for (std::vector<uint8_t> room(LARGEST);;) {
        const int error = fs_read_aud(control.get(), room.data(), channel, room.size(), direction, end_time);
        if (error != 0 && error != READ_CORRUPT && error != READ_TOO_LARGE) {
            return false;
        }
        const auto header = load<audio_block_header>(room.data());
        const uint64_t begin = sizeof header + uint64_t(header.data_offset);
        if (error == 0 && begin + header.size <= room.size()) {
            const auto data = room.begin() + int64_t(begin);
            ahead = {header, {data, data + header.size}};
            ahead->header.data_offset = 0;
            return true;
        }
    }
}
