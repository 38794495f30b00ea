#include "recording/soundtrack.h"

#include "base/bytes.h"
#include "os/timerfn.h"

#include <cstdlib>
#include <utility>
#include <vector>

namespace {

constexpr int64_t LEAP = 10'000;    // ms
constexpr int64_t RECENT = 5'000;   // ms: by then what was recorded can be read, also from a busy disk
constexpr int LONGEST_BLOCK = 2;    // seconds
constexpr size_t LARGEST = 1 << 16; // with its header

int64_t end_of(const audio_block& block) {
    return audio_block_clock(block.header) + audio_block_length(block.header);
}

bool is_recent(int64_t clock) {
    return std::abs(timerfn_clock() - clock) < RECENT;
}

} // namespace

std::optional<audio_block> sound_track::next(int64_t from, int64_t before) {
    go_to(from);
    // An end in the midst of what is being recorded would hide what is stored late.
    const int32_t end_time = is_recent(from) ? 0 : int32_t(before / 1000);
    while (!ahead.empty() || read(1, end_time)) {
        if (audio_block_clock(ahead.front().header) >= before) {
            return {};
        }
        audio_block block = std::move(ahead.front());
        ahead.pop_front();
        if (end_of(block) > from) {
            return block;
        }
    }
    return {};
}

bool sound_track::is_coming(int64_t from, int64_t before) {
    if (!is_recent(from)) {
        return false;
    }
    go_to(from);
    while (end < before) {
        if (!read(1, 0)) {
            return before - end < RECENT;
        }
    }
    return false;
}

void sound_track::go_to(int64_t clock) {
    if (!last || std::abs(clock - *last) > LEAP) {
        find(clock);
    }
    last = clock;
}

// Stands in front of the block that is heard at this time. Only pictures are found by their time.
void sound_track::find(int64_t clock) {
    const auto time = int32_t(clock / 1000);
    ahead.clear();
    end = 0;
    domain_selector chosen = domain;
    fs_find_pic(control.get(), time, -1, 0, &chosen);
    while (read(-1, time - LONGEST_BLOCK) && audio_block_clock(ahead.front().header) > clock) {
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
            if (direction < 0) {
                ahead.clear();
            }
            ahead.push_back({header, {data, data + header.size}});
            ahead.back().header.data_offset = 0;
            end = end_of(ahead.back());
            return true;
        }
    }
}
