#include "store/indexview.h"

#include "base/errors.h"
#include "os/log.h"

#include <algorithm>
#include <compare>
#include <cstring>
#include <ranges>
#include <span>

namespace {

constexpr int PIECE = 1024; // entries that are read together
constexpr int GUESSES = 4;  // by time; after them a search goes on by halves

struct moment {
    int32_t time;
    int ms;
    auto operator<=>(const moment&) const = default;
};
moment moment_of(const index_info& info) {
    return {info.time, info.ms};
}

// Where among `count` entries a time between two others should be
int guess(int count, int64_t from, int64_t to, int64_t wanted) {
    const int64_t place = to > from ? (wanted - from) * count / (to - from) : 0;
    return int(std::clamp<int64_t>(place, 0, count - 1));
}

} // namespace

int index_view::load(const contiguous_file& source, const partition_sections& sections) {
    *this = {};
    file = &source;
    known_data = sections.of[SECTION_DATA].size;
    first_time = sections.data.first_time;
    last_time = sections.data.last_time;
    const section_entry& section = sections.of[SECTION_INDEX];
    index_header header;
    if (section.size < sizeof header) {
        log_printf(LOG_DEBUG, "PARTITION: partition_open_next_read_file - No index data present\n");
        return 0;
    }
    if (file->read(section.offset, &header, sizeof header) != 0) {
        return -1;
    }
    const int size = index_entry_size(header.type);
    const uint64_t begin = sizeof header + uint64_t(header.padding);
    if (header.magic != INDEX_MAGIC_NO || size == 0 || header.entry_size != uint32_t(size) ||
        begin + uint64_t(header.entries) * uint64_t(size) > section.size) {
        log_printf(LOG_DEBUG, "PARTITION: Failed INDEX_MAGIC_NO found 0x%08X, expected 0x%08X\n",
                   header.magic, uint32_t(INDEX_MAGIC_NO));
        return sys::fail(sys::ebadformat);
    }
    type = header.type;
    entries = int(header.entries);
    place = int64_t(section.offset + begin);
    return type == WRITTEN_INDEX_TYPE ? 0 : load_all();
}

// The others were written in the order of the blocks.
int index_view::load_all() {
    std::vector<uint8_t> bytes;
    if (!read(0, entries, bytes)) {
        return -1;
    }
    const int size = index_entry_size(type);
    for (int i = 0; i < entries; ++i) {
        sorted.push_back(index_decode(type, &bytes[size_t(i) * size_t(size)]));
    }
    std::ranges::stable_sort(sorted, {}, moment_of);
    return 0;
}

void index_view::follow(std::shared_ptr<written_index> source) {
    *this = {};
    written = std::move(source);
    update();
}

void index_view::update() {
    if (!written) {
        return;
    }
    std::lock_guard guard(written->lock);
    if (written->entries.size() == size_t(entries)) {
        return;
    }
    entries = int(written->entries.size());
    known_data = written->data_size;
    first_time = written->entries.front().time;
    last_time = written->entries.back().time;
    pieces = {};
}

bool index_view::read(int first, int count, std::vector<uint8_t>& bytes) {
    const size_t size = size_t(index_entry_size(type));
    bytes.resize(size_t(count) * size);
    if (!written) {
        return file->read(place + first * int64_t(size), bytes.data(), bytes.size()) == 0;
    }
    written->copy(size_t(first), std::as_writable_bytes(std::span(bytes)), size_t(entries), known_data);
    return true;
}

const index_view::piece& index_view::piece_with(int entry) {
    const int number = entry / PIECE;
    piece& found = pieces[size_t(number) % pieces.size()];
    if (found.first != number * PIECE) {
        found.first = number * PIECE;
        if (!read(found.first, std::min(PIECE, entries - found.first), found.bytes)) {
            found.bytes.assign(found.bytes.size(), 0); // their blocks can't be read either
        }
    }
    return found;
}

index_info index_view::at(int entry) {
    if (!sorted.empty()) {
        return sorted[size_t(entry)];
    }
    const piece& found = piece_with(entry);
    return index_decode(type, &found.bytes[size_t(entry - found.first) * size_t(index_entry_size(type))]);
}

int index_view::find(int32_t time, int ms) {
    const moment wanted = {time, ms};
    int low = 0, high = entries; // it is one of these, or the last of them
    int64_t from = first_time, to = int64_t(last_time) + 1;
    for (int tries = 0; low < high; ++tries) {
        const int middle = low + (tries < GUESSES ? guess(high - low, from, to, time) : (high - low) / 2);
        // The whole piece tells, as it is read anyway.
        const int begin = std::max(low, middle / PIECE * PIECE);
        const int end = std::min(high, middle / PIECE * PIECE + PIECE);
        if (const moment first = moment_of(at(begin)); first >= wanted) {
            high = begin;
            to = first.time;
        } else if (const moment last = moment_of(at(end - 1)); last < wanted) {
            low = end;
            from = last.time;
        } else {
            return *std::ranges::partition_point(std::views::iota(begin, end),
                                                 [&](int entry) { return moment_of(at(entry)) < wanted; });
        }
    }
    return low;
}
