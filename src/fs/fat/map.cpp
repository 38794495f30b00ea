/*
 * Tracks which clusters are taken, one bit each in 64-bit words. seek() skips whole words to the
 * next bit of the wanted kind, and the searches build on it. find() only proposes a run, which
 * stays free until mark() takes it. The cursor moves behind a run found by searching and back on
 * release().
 */
#include "fs/fat/map.h"

#include <algorithm>
#include <bit>

namespace fat {

void cluster_map::reset(uint32_t last_cluster) {
    end = last_cluster + 1;
    words.assign(end / 64 + 1, 0);
    cursor = 2;
    mark({0, 2}, true);
}

void cluster_map::mark(cluster_run run, bool taken) {
    for (uint32_t cluster = run.first; cluster < run.end();) {
        uint32_t bit = cluster % 64;
        uint32_t count = std::min(64 - bit, run.end() - cluster);
        // A shift by 64 is undefined, so a full word gets its own mask. The run {60, 10} takes 4
        // bits here, then 6 in the next word.
        uint64_t mask = (count == 64 ? ~0ull : (1ull << count) - 1) << bit;
        uint64_t& word = words[cluster / 64];
        word = taken ? word | mask : word & ~mask;
        cluster += count;
    }
}

void cluster_map::release(cluster_run run) {
    mark(run, false);
    if (run.count != 0) // what was used before is in the host's memory, and a sparse image stays small
        cursor = std::min(cursor, run.first);
}

// The first taken or free cluster from this one on, or the limit.
uint32_t cluster_map::seek(uint32_t from, uint32_t limit, bool taken) const {
    while (from < limit) {
        uint64_t word = words[from / 64];
        word = (taken ? word : ~word) >> (from % 64);
        if (word != 0)
            return std::min(limit, from + uint32_t(std::countr_zero(word)));
        from += 64 - from % 64;
    }
    return limit;
}

cluster_run cluster_map::next_free_run(uint32_t from, uint32_t limit) const {
    uint32_t first = seek(std::max(from, 2u), end, false);
    if (first >= end)
        return {end, 0};
    // Compared as a difference, since first + limit could wrap.
    uint32_t last = end - first > limit ? first + limit : end;
    return {first, seek(first, last, true) - first};
}

bool cluster_map::is_free(cluster_run run) const {
    return run.first >= 2 && run.first < end && run.count <= end - run.first &&
           seek(run.first, run.end(), true) == run.end();
}

cluster_run cluster_map::longest_run(uint32_t from, uint32_t stop, uint32_t wanted) const {
    cluster_run longest;
    while (from < stop && longest.count < wanted) {
        cluster_run run = next_free_run(from, wanted);
        if (run.count == 0)
            break;
        if (run.count > longest.count)
            longest = run;
        from = run.end();
    }
    return longest;
}

cluster_run cluster_map::find(uint32_t wanted, uint32_t near) {
    // A free cluster at near wins even if its run is shorter than wanted, and leaves the cursor
    // alone.
    if (near >= 2 && near < end && is_free({near, 1}))
        return next_free_run(near, wanted);
    cluster_run found = longest_run(cursor, end, wanted);
    // The part before the cursor is searched only if the rest had no run long enough; a shorter
    // run, or none, may come back.
    if (found.count < wanted)
        if (cluster_run earlier = longest_run(2, cursor, wanted); earlier.count > found.count)
            found = earlier;
    if (found.count != 0)
        cursor = found.end() < end ? found.end() : 2;
    return found;
}

} // namespace fat
