#pragma once

// Which clusters may be given out: one bit each, so that room is found without reading the allocation table.
// Clusters that were freed a moment ago, or are held back for a file that grows, count as taken.

#include "fs/fat/layout.h"

#include <cstdint>
#include <vector>

namespace fat {

class cluster_map {
  public:
    void reset(uint32_t last_cluster);
    void take(cluster_run run) { mark(run, true); }
    void release(cluster_run run);

    // A free run of at most `wanted` clusters: at `near` when that one is free, else the next long enough,
    // else the longest. Its count is 0 when nothing is free. It is not taken yet.
    cluster_run find(uint32_t wanted, uint32_t near = 0);
    cluster_run next_free_run(uint32_t from, uint32_t limit = UINT32_MAX) const;
    bool is_free(cluster_run run) const;
    uint32_t next() const { return cursor; }

  private:
    void mark(cluster_run run, bool taken);
    cluster_run longest_run(uint32_t from, uint32_t stop, uint32_t wanted) const;
    uint32_t seek(uint32_t from, uint32_t end, bool taken) const;

    std::vector<uint64_t> words;
    uint32_t end = 0;
    uint32_t cursor = 2;
};

} // namespace fat
