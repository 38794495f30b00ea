#include "fs/fat/space.h"

#include "base/bytes.h"
#include "base/errors.h"

#include <algorithm>
#include <bit>

namespace fat {

namespace {

constexpr uint32_t CLEARED_BYTES = 1 << 20;
constexpr uint32_t LEAST_CLEARED = 32;
constexpr uint32_t BOUNDARY = 1 << 20; // of the disk: larger files begin there, as the host likes it best

} // namespace

int space::load(disk& of, bool& chains_meet) {
    owner = &of;
    uint32_t taken_count = 0;
    map.reset(of.volume.last_cluster);
    int error = of.entries.scan(
        [&](cluster_run run) {
            map.take(run);
            taken_count += run.count;
        },
        chains_meet);
    free_count = of.volume.last_cluster - 1 - taken_count;
    for (uint32_t cluster = 2; of.volume.bits == 12 && cluster <= of.volume.last_cluster; ++cluster)
        if (may_tear(cluster) && map.is_free({cluster, 1})) {
            map.take({cluster, 1});
            --free_count;
        }
    uint32_t cluster_size = of.volume.cluster_size();
    int64_t data_place =
        int64_t(::load<uint32_t>(&of.boot[BOOT_HIDDEN])) * SECTOR + of.volume.cluster_place(2);
    if (data_place % cluster_size == 0) {
        boundary = BOUNDARY / cluster_size;
        lead = uint32_t(data_place / cluster_size % boundary) + boundary - 2;
    }
    return error;
}

// Half of such an entry of FAT12 lies in the next sector. A power cut may keep one half only, which would
// lead a chain into another file, so these few clusters are never given out.
bool space::may_tear(uint32_t cluster) const {
    return owner->volume.bits == 12 && (cluster + cluster / 2) % SECTOR == SECTOR - 1;
}

void space::let_rest(cluster_run run) {
    if (run.count == 0)
        return;
    free_count += run.count;
    resting += run.count;
    if (!freed.empty() && freed.back().end() == run.first)
        freed.back().count += run.count;
    else
        freed.push_back(run);
}

cluster_run space::hold(uint32_t wanted, uint32_t near) {
    uint32_t step = std::min(boundary, std::bit_floor(wanted));
    cluster_run run = map.find(wanted + step - 1, near);
    uint32_t skipped = run.first == near ? 0 : (step - (run.first + lead) % step) % step;
    if (run.count >= skipped + wanted)
        run = {run.first + skipped, run.count - skipped};
    run.count = std::min(run.count, wanted);
    if (run.count == 0 && cleared.count != 0) {
        run = {cleared.first, std::min(cleared.count, wanted)};
        map.release(cleared);
        cleared = {};
    }
    map.take(run);
    return run;
}

cluster_run space::hold_whole(uint32_t count, uint32_t first, bool only_there) {
    cluster_run run{first, count};
    if (!only_there) {
        run = map.next_free_run(first, count);
        while (run.count != 0 && run.count < count)
            run = map.next_free_run(run.end(), count);
    }
    if (run.count < count || !map.is_free(run))
        return {};
    map.take(run);
    return run;
}

std::vector<cluster_run> space::free_runs(uint32_t minimum, size_t limit) const {
    std::vector<cluster_run> runs;
    for (uint32_t from = 2; runs.size() < limit;) {
        cluster_run run = map.next_free_run(from);
        if (run.count == 0)
            break;
        if (run.count >= minimum)
            runs.push_back(run);
        from = run.end();
    }
    return runs;
}

int space::free_chain(uint32_t first) {
    for (uint32_t next = first; owner->volume.is_cluster(next);) {
        cluster_run run{next, 0};
        if (int error = owner->entries.get_run(run.first, UINT32_MAX, run.count, next))
            return error;
        if (next == FREE) // the chain is broken: its last cluster is free itself
            --run.count;
        if (run.count == 0)
            break;
        if (int error = owner->entries.set_free(run))
            return error;
        uint32_t from = run.first;
        for (uint32_t cluster = from; owner->volume.bits == 12 && cluster < run.end(); ++cluster)
            if (may_tear(cluster)) {
                let_rest({from, cluster - from});
                from = cluster + 1;
            }
        let_rest({from, run.end() - from});
    }
    return 0;
}

bool space::take_cleared(uint32_t& cluster) {
    if (cleared.count == 0)
        return false;
    cluster = cleared.first++;
    --cleared.count;
    --free_count;
    return true;
}

space::pass space::begin_pass() {
    pass work;
    work.freed.swap(freed);
    uint32_t wanted = std::max(LEAST_CLEARED, CLEARED_BYTES / owner->volume.cluster_size());
    wanted = std::min(wanted, free_count / 16 + 1);
    if (cleared.count <= wanted / 2 && !clearing) {
        work.cleared = map.find(wanted);
        map.take(work.cleared);
        clearing = work.cleared.count != 0;
    }
    return work;
}

void space::end_pass(const pass& done, bool durable) {
    for (const cluster_run& run : done.freed) {
        if (durable) {
            map.release(run);
            resting -= run.count;
        } else {
            freed.push_back(run);
        }
    }
    if (done.cleared.count == 0)
        return;
    clearing = false;
    map.release(durable ? cleared : done.cleared);
    if (durable)
        cleared = done.cleared;
}

} // namespace fat
