#include "store/protection.h"

#include "os/log.h"
#include "store/realms.h"
#include "store/timelist.h"
#include "store/totals.h"
#include "unit/steadytime.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace {

constexpr int32_t FOR_EVER = INT32_MAX;

struct span_until {
    int32_t from = 0;
    int32_t to = 0;
    int32_t until = 0;
    bool protects() const { return until > PROTECT_RESERVED; }
};
span_until coming; // of fs_protect into the future; guarded by store_lock

// The rest of the partitions that may be protected; store_lock is held.
class budget {
  public:
    bool allows(const partition_state& state) {
        if (state.is_protected(steady_time())) {
            return true;
        }
        used_up = used_up || left <= 0;
        left -= !used_up;
        return !used_up;
    }
    bool exceeded() const { return used_up; }

  private:
    const store_totals totals = count_totals();
    int left = totals.max_protected - totals.protected_now;
    bool used_up = false;
};

struct recorded_partition {
    partition_state* state;
    int32_t end; // of one that is not closed yet: where the next of these begins
};

// True when it has changed.
bool protect(const recorded_partition& recorded, const span_until& wanted, budget& left) {
    partition_state& state = *recorded.state;
    partition_record& record = state.record;
    const bool overlaps = record.start_time <= wanted.to && recorded.end >= wanted.from;
    if (!overlaps || record.protect >= wanted.until || !left.allows(state)) {
        return false;
    }
    record.protect = wanted.until;
    return true;
}

// What also holds recordings outside the span stays protected.
bool release(partition_state& state, const span_until& wanted) {
    partition_record& record = state.record;
    if (record.protect <= PROTECT_RESERVED || record.start_time < wanted.from ||
        record.end_time > wanted.to) {
        return false;
    }
    record.protect = PROTECT_CLEARED;
    return true;
}

void remember_coming(const span_until& wanted) {
    if (coming.protects() && wanted.protects()) {
        coming = {0, std::max(coming.to, wanted.to), std::max(coming.until, wanted.until)};
    } else {
        coming = wanted;
    }
}

// False when not all of them could be protected.
bool change_protection(const span_until& wanted) {
    std::lock_guard guard(store_lock);
    std::vector<recorded_partition> recorded;
    for_each_partition(domain_selector::primary, [&](realm& of, int file) {
        partition_state& state = of.partitions[size_t(file)];
        if (state.record.start_time != 0 && state.record.protect != PROTECT_RESERVED) {
            recorded.push_back({&state, state.record.end_time});
        }
    });
    const auto start = [](const recorded_partition& each) { return each.state->record.start_time; };
    std::ranges::sort(recorded, {}, start);
    int32_t next = FOR_EVER;
    for (recorded_partition& each : std::views::reverse(recorded)) {
        if (!each.state->complete) {
            each.end = std::exchange(next, start(each));
        }
    }
    budget left;
    for (const recorded_partition& each : recorded) {
        if (wanted.protects() ? protect(each, wanted, left) : release(*each.state, wanted)) {
            each.state->saved = false;
        }
    }
    if (steady_time() < wanted.to) {
        remember_coming(wanted);
    }
    return !left.exceeded();
}

} // namespace

int32_t inherited_protection(int32_t time) {
    if (!coming.protects() || time > coming.to || steady_time() >= coming.until) {
        coming = {};
        return PROTECT_NEVER;
    }
    return budget().allows(partition_state()) ? coming.until : PROTECT_NEVER;
}

int fs_protect(int32_t from, int32_t to, int32_t until) {
    const span_until wanted = {from, to, until < 0 ? FOR_EVER : until};
    if (wanted.protects() && steady_time() >= wanted.until) {
        log_printf(LOG_DEBUG, "FSIMAGEP: No protection required\n");
        return 0;
    }
    std::vector<partition_place> found;
    const int start = fs_find_by_sorted_time_and_camera(0, domain_selector::primary, from, found);
    if (found.empty()) {
        log_printf(LOG_DEBUG, "FSIMAGEP: No start position found cannot start protection\n");
        return start;
    }
    log_printf(LOG_DEBUG,
               wanted.protects() ? "FSIMAGEP: protecting images\n" : "FSIMAGEP: clearing image protection\n");
    const bool all = change_protection(wanted);
    if (!all) {
        log_printf(LOG_DEBUG, "FSIMAGEP: not all images protected: no more partitions may be\n");
    }
    const bool saved = save_realms();
    count_partitions();
    log_printf(LOG_DEBUG, wanted.protects() ? "FSIMAGEP: finished protecting images\n"
                                            : "FSIMAGEP: image protection cleared\n");
    return all && saved ? std::max(start, 0) : -1; // also when the span begins before all recordings
}
