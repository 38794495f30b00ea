#include "board/undolog.h"

#include <algorithm>
#include <random>
#include <unordered_set>

namespace {

constexpr size_t CACHE_SIZE = 64 << 20; // what is kept at most; older writes count as durable
constexpr int64_t BLOCK = 4096;         // is lost or kept as a whole

// To keep what a write replaces doubles its cost. So when more than this is written without a sync, as when a
// file is copied, only one in so many of the larger writes can be lost.
constexpr size_t KEPT_WHOLE = 32 << 20;
constexpr unsigned LARGER_KEPT = 8;

// Larger writes are kept in pieces whose memory is used again: new pages take longer than what is copied.
constexpr size_t PIECE = 256 << 10;
constexpr size_t MOST_SPARE = KEPT_WHOLE / PIECE;

} // namespace

bool undo_log::can_be_lost(size_t size) {
    std::lock_guard guard(lock);
    return size < BLOCK || total < KEPT_WHOLE || larger_writes++ % LARGER_KEPT == 0;
}

void undo_log::remember(int64_t position, size_t size) {
    if (!can_be_lost(size)) {
        return;
    }
    for (size_t part; size > 0; position += int64_t(part), size -= part) {
        // The rest of a block that the write before began is apart: behind it there may be nothing yet.
        part = std::min(size, position % BLOCK ? size_t(BLOCK - position % BLOCK) : PIECE);
        record written = {position, part, nullptr};
        if (!file.is_hole(uint64_t(position), part)) {
            written.old = memory_for(part);
            if (!file.read_cached(uint64_t(position), {written.old.get(), part})) {
                continue;
            }
        }
        std::lock_guard guard(lock);
        records.push_back(std::move(written));
        total += part;
        while (total > CACHE_SIZE) {
            drop_first();
        }
    }
}

std::unique_ptr<uint8_t[]> undo_log::memory_for(size_t size) {
    std::lock_guard guard(lock);
    if (size <= BLOCK || spare.empty()) {
        return std::make_unique_for_overwrite<uint8_t[]>(size <= BLOCK ? size : PIECE);
    }
    auto memory = std::move(spare.back());
    spare.pop_back();
    return memory;
}

void undo_log::drop_first() {
    record& dropped = records.front();
    if (dropped.old && dropped.size > BLOCK && spare.size() < MOST_SPARE) {
        spare.push_back(std::move(dropped.old));
    }
    total -= dropped.size;
    records.pop_front();
    ++first;
}

uint64_t undo_log::mark() {
    std::lock_guard guard(lock);
    return first + records.size();
}

void undo_log::drop(uint64_t up_to) {
    std::lock_guard guard(lock);
    while (first < up_to && !records.empty()) {
        drop_first();
    }
}

// From the newest write backwards; once a block keeps one, it keeps all that came before.
void undo_log::forget_writes(uint32_t seed) {
    std::lock_guard guard(lock);
    std::mt19937 random(seed);
    std::bernoulli_distribution is_lost(std::uniform_real_distribution<>(0, 1)(random));
    std::unordered_set<int64_t> kept;
    for (auto written = records.rbegin(); written != records.rend(); ++written) {
        for (size_t offset = 0; offset < written->size;) {
            int64_t position = written->position + int64_t(offset);
            size_t size = std::min(size_t(BLOCK - position % BLOCK), written->size - offset);
            if (!kept.contains(position / BLOCK)) {
                if (is_lost(random)) {
                    take_back(*written, offset, size);
                } else {
                    kept.insert(position / BLOCK);
                }
            }
            offset += size;
        }
    }
}

void undo_log::take_back(const record& written, size_t offset, size_t size) {
    static constexpr uint8_t nothing[BLOCK] = {};
    const uint8_t* old = written.old ? written.old.get() + offset : nothing;
    file.write(uint64_t(written.position) + offset, {old, size});
}
