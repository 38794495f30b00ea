#include "store/blockwalk.h"

#include "base/bytes.h"
#include "pictures/picture.h"

#include <algorithm>
#include <array>

namespace {

constexpr size_t WINDOW = 65536;
constexpr uint32_t LONGEST_TEXT = 65536;
constexpr std::array behind_the_blocks = {TEXT_MAGIC_NO, DATABASE_MAGIC_NO, XML_MAGIC_NO, INDEX_MAGIC_NO};
constexpr int32_t MOST_LATE = 60; // seconds: pictures from before an alarm come later than others

} // namespace

// Bytes of the file, fewer at its end or when they can't be read
std::span<const uint8_t> block_walk::look(int64_t position, size_t size) {
    if (position < window_place || position + int64_t(size) > window_place + int64_t(window.size())) {
        window_place = position / SECTOR_SIZE * SECTOR_SIZE;
        const auto load = [&](size_t wanted) {
            window.resize(size_t(std::clamp<int64_t>(file.size() - window_place, 0, int64_t(wanted))));
            return file.read(window_place, window.data(), window.size()) == 0;
        };
        // One damaged sector must not hide those around it.
        if (!load(std::max(WINDOW, 2 * size)) &&
            !load(whole_sectors(uint64_t(position - window_place) + size))) {
            window.clear();
        }
    }
    const size_t from = std::min(size_t(position - window_place), window.size());
    return std::span(window).subspan(from, std::min(size, window.size() - from));
}

// The next one follows at once, or in the next sector.
bool block_walk::read_next(found_block& block) {
    return read(place, block) ||
           (place % SECTOR_SIZE != 0 && read(int64_t(whole_sectors(uint64_t(place))), block));
}

void block_walk::note(const index_entry& entry) {
    first_time = last_times.empty() ? entry.time : first_time;
    last_times[entry.camera] = entry.time;
}

bool block_walk::next(found_block& block) {
    if (!read_next(block)) {
        return false;
    }
    note(block.entry);
    return true;
}

bool block_walk::next_behind_damage(found_block& block) {
    const int64_t end = place;
    for (last_sector = int64_t(whole_sectors(uint64_t(end))); !ends_at(last_sector);) {
        skipped = true;
        last_sector += SECTOR_SIZE;
        place = last_sector;
        if (!read_next(block)) {
            continue;
        }
        if (is_left_over(block.entry)) {
            break;
        }
        note(block.entry);
        return true;
    }
    place = end;
    return false;
}

int64_t block_walk::behind() const {
    return std::max(last_sector, int64_t(whole_sectors(uint64_t(place))));
}

// Other cameras may have other clocks.
bool block_walk::is_left_over(const index_entry& entry) const {
    const auto last = last_times.find(entry.camera);
    return !last_times.empty() &&
           entry.time < (last == last_times.end() ? first_time : last->second) - MOST_LATE;
}

bool block_walk::ends_at(int64_t sector) {
    if (sector + SECTOR_SIZE > file.size()) {
        return true;
    }
    const auto bytes = look(sector, SECTOR_SIZE);
    if (bytes.size() < SECTOR_SIZE) {
        return false; // it can't be read
    }
    const auto magic = load<uint32_t>(bytes.data());
    return std::ranges::count(behind_the_blocks, magic) != 0 ||
           (zeros_end && std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; }));
}

bool block_walk::read(int64_t position, found_block& block) {
    std::span<const uint8_t> header = look(position, sizeof(pic_struct));
    const block_facts facts = describe_block(header);
    if (facts.length < 0 || facts.length > file.size() - position || facts.text_size > LONGEST_TEXT) {
        return false;
    }
    const std::vector<uint8_t> kept(header.begin(), header.end());
    const auto text = look(position + int64_t(kept.size()), facts.text_size);
    block.entry = index_encode(kept, {reinterpret_cast<const char*>(text.data()), text.size()},
                               uint32_t(position - SECTOR_SIZE));
    block.kind = facts.kind;
    place = position + facts.length;
    if (facts.has_trailing_text) {
        place = end_of_trailing_text(place, position);
    }
    block.stored = uint32_t(place - position);
    return true;
}

// Its length stands in front of it, 32 bytes aligned.
int64_t block_walk::end_of_trailing_text(int64_t end, int64_t start) {
    const int64_t text = start + (end - start + 31) / 32 * 32;
    const auto word = look(text, sizeof(uint32_t));
    const uint32_t length = word.size() < sizeof(uint32_t) ? 0 : load<uint32_t>(word.data());
    return length > 1000 && length < 10000 ? text + int64_t(sizeof length + length) : end;
}
