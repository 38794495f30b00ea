#include "store/protection.h"

#include "os/log.h"
#include "os/timerfn.h"
#include "store/realms.h"
#include "store/timelist.h"
#include "store/totals.h"
#include "unit/rtcvar.h"
#include "unit/steadytime.h"
#include "unit/unitclock.h"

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

int64_t earlier_runs = 0; // seconds

int64_t run_seconds() {
    return earlier_runs + int64_t(timerfn_now64() / 1000);
}

// Of fs_protect into the future. It ends when the unit has run for so long, whatever its clock is set to and
// however often it starts meanwhile.
struct coming_protection {
    int64_t end = 0; // run_seconds()
    int32_t until = 0;
    bool lasts() const { return until > PROTECT_RESERVED && run_seconds() <= end && steady_time() < until; }
};
coming_protection coming; // guarded by store_lock

void keep_coming() {
    static std::mutex keeping;
    std::lock_guard one_at_a_time(keeping);
    std::unique_lock guard(store_lock);
    const coming_protection kept = coming;
    guard.unlock();
    rtcvar_set(RTC_PROTECTED_RUN, uint32_t(kept.end));
    rtcvar_set(RTC_PROTECTED_UNTIL, uint32_t(kept.until));
}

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
    const int32_t now = time_current_secs();
    if (now >= wanted.to) {
        return;
    }
    const coming_protection next = {run_seconds() + wanted.to - now, wanted.until};
    coming = coming.lasts() && wanted.protects()
                 ? coming_protection{std::max(coming.end, next.end), std::max(coming.until, next.until)}
                 : next;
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
    remember_coming(wanted);
    return !left.exceeded();
}

} // namespace

void protection_init() {
    earlier_runs = int64_t(rtcvar_get(RTC_TOTAL_SECONDS)) - run_seconds();
    std::lock_guard guard(store_lock);
    coming = {rtcvar_get(RTC_PROTECTED_RUN), int32_t(rtcvar_get(RTC_PROTECTED_UNTIL))};
}

int32_t inherited_protection() {
    if (!coming.lasts()) {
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
    const bool all = change_protection(wanted); // also of the very first recording, which can't be found yet
    keep_coming();
    std::vector<partition_place> found;
    const int start = fs_find_by_sorted_time_and_camera(0, domain_selector::primary, from, found);
    if (found.empty()) {
        log_printf(LOG_DEBUG, "FSIMAGEP: No start position found cannot start protection\n");
        return start;
    }
    log_printf(LOG_DEBUG,
               wanted.protects() ? "FSIMAGEP: protecting images\n" : "FSIMAGEP: clearing image protection\n");
    if (!all) {
        log_printf(LOG_DEBUG, "FSIMAGEP: not all images protected: no more partitions may be\n");
    }
    const bool saved = save_realms();
    count_partitions();
    log_printf(LOG_DEBUG, wanted.protects() ? "FSIMAGEP: finished protecting images\n"
                                            : "FSIMAGEP: image protection cleared\n");
    return !saved ? PROTECT_UNSAVED
           : !all ? PROTECT_NO_ROOM
                  : std::max(start, 0); // also when the span begins before all recordings
}
