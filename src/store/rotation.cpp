#include "store/rotation.h"

#include "os/timerfn.h"
#include "store/protection.h"
#include "unit/steadytime.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <tuple>

notice<const partition_reuse&> partition_reused("partition reused");
notice<const partition_change&> partition_begun("partition begun");

namespace {

uint32_t last_order = 0; // guarded by store_lock

// The lower, the sooner a partition is written; those that failed lately come last.
using turn = std::tuple<bool, bool, bool, bool, uint32_t>;

turn turn_of(const realm& of, const partition_state& state, int64_t now) {
    const bool no_room = state.order == 0 && of.avoid_new_until > now;
    return {of.avoid_until > now, state.avoid_until > now, no_room, state.held, state.order};
}

} // namespace

bool find_next_write_file(domain_number domain, realm_pointer& of, int& file) {
    std::lock_guard guard(store_lock);
    const int32_t time = steady_time();
    const int64_t now = int64_t(timerfn_now64());
    turn first;
    of = nullptr;
    for_each_partition(domain_selector(index_of(domain)), [&](realm& candidate, int number) {
        const partition_state& state = candidate.partitions[size_t(number)];
        if (candidate.config.read_only || candidate.leaving || candidate.closed_until > now ||
            state.record.busy || state.is_protected(time)) {
            return;
        }
        if (const turn next = turn_of(candidate, state, now); !of || next < first) {
            first = next;
            of = realms[size_t(candidate.number)];
            file = number;
        }
    });
    if (!of) {
        return false;
    }
    of->partitions[size_t(file)].record.busy = 1;
    of->partitions[size_t(file)].unread = false; // as if it were written over already, which may take hours
    return true;
}

void return_partition(const realm_pointer& of, int file) {
    std::lock_guard guard(store_lock);
    if (partition_state* state = partition_of(of, file)) {
        state->record.busy = 0;
    }
}

void avoid_partition(const realm_pointer& of, int file, int64_t ms) {
    std::lock_guard guard(store_lock);
    if (partition_state* state = partition_of(of, file)) {
        state->avoid_until = int64_t(timerfn_now64()) + ms;
    }
}

void hold_partitions(const std::vector<partition_place>& held) {
    std::lock_guard guard(store_lock);
    for_each_partition(domain_selector::any,
                       [](realm& of, int file) { of.partitions[size_t(file)].held = false; });
    for (const partition_place& place : held) {
        const realm_pointer of = size_t(place.realm) < realms.size() ? realms[size_t(place.realm)] : nullptr;
        if (partition_state* const state = of ? partition_of(of, place.file) : nullptr) {
            state->held = true;
        }
    }
}

bool begin_partition(const realm_pointer& of, int file, int32_t time, partition_state& before) {
    std::lock_guard guard(store_lock);
    partition_state* state = partition_of(of, file);
    if (!state || of->leaving || state->is_protected(steady_time())) {
        return false;
    }
    before = *state;
    last_order = std::max(last_order + 1, uint32_t(time_current_secs()));
    *state = {};
    const bool primary = of->config.record_domain == domain_number::primary;
    state->record = {time, time, primary ? inherited_protection() : PROTECT_NEVER, 0, {}, 1};
    state->order = last_order;
    state->complete = false;
    state->saved = false;
    of->writing = file;
    of->last_write = 0;
    return true;
}

bool take_newest_partition(domain_number domain, realm_pointer& of, int& file) {
    std::lock_guard guard(store_lock);
    uint32_t newest = 0;
    of = nullptr;
    for_each_partition(domain_selector(index_of(domain)), [&](realm& candidate, int number) {
        const partition_state& state = candidate.partitions[size_t(number)];
        if (state.order > newest && state.record.protect != PROTECT_RESERVED) {
            newest = state.order;
            of = realms[size_t(candidate.number)];
            file = number;
        }
    });
    if (!of || of->config.read_only || of->leaving || of->partitions[size_t(file)].record.busy) {
        return false;
    }
    of->partitions[size_t(file)].record.busy = 1;
    return true;
}

void note_order(const std::vector<partition_state>& partitions) {
    for (const partition_state& state : partitions) {
        last_order = std::max(last_order, state.order);
    }
}

void report_reuse(const realm_pointer& of, int file, const partition_record& lost) {
    if (lost.start_time != 0) {
        partition_reused.tell({of->number, file, lost.start_time, lost.end_time + 1});
    }
}
