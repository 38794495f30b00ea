#pragma once

// Free clusters: those that may be given out now, those that were freed since the last pass and rest until it
// is over, and a few that were cleared before it, for folders to grow into. Its caller holds the volume's
// lock.

#include "fs/fat/disk.h"
#include "fs/fat/map.h"

#include <atomic>
#include <vector>

namespace fat {

class space {
  public:
    int load(disk& owner, bool& chains_meet); // reads the whole allocation table

    uint32_t free_clusters() const { return free_count; } // without the lock, too
    uint32_t next_free() const { return map.next(); }

    // At most so many clusters side by side, for a file that goes on at `near`. None: the count is 0.
    cluster_run hold(uint32_t wanted, uint32_t near);
    void give_back(cluster_run run) { map.release(run); }
    cluster_run hold_whole(uint32_t count, uint32_t first, bool only_there);
    std::vector<cluster_run> free_runs(uint32_t minimum, size_t limit) const;
    void use(uint32_t count) { free_count -= count; } // what was held is in the table now

    int free_chain(uint32_t first); // in the table
    bool take_cleared(uint32_t& cluster);
    bool is_resting() const { return resting > 0 || clearing; } // a pass will make room

    // What a pass makes usable.
    struct pass {
        std::vector<cluster_run> freed;
        cluster_run cleared; // to be cleared by the pass
    };
    pass begin_pass();
    void end_pass(const pass& done, bool durable);

  private:
    bool may_tear(uint32_t cluster) const;
    void let_rest(cluster_run run);

    disk* owner = nullptr;
    cluster_map map;
    uint32_t boundary = 1; // clusters from one to the next, where a larger file begins
    uint32_t lead = 0;     // of cluster 0 behind one
    std::atomic<uint32_t> free_count = 0;
    std::vector<cluster_run> freed;
    uint32_t resting = 0; // these, and those that a pass works on
    cluster_run cleared;
    bool clearing = false;
};

} // namespace fat
