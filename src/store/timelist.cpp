#include "store/timelist.h"

#include "os/log.h"
#include "store/realmbuild.h"
#include "store/realms.h"
#include "unit/eventlog.h"

#include <algorithm>
#include <optional>
#include <tuple>

namespace {

// The order of recordings: by start time, and by place where that is the same
using time_key = std::tuple<int32_t, int, int>;

time_key key_of(const realm& of, int file) {
    return {of.partitions[size_t(file)].record.start_time, of.number, file};
}
partition_place place_of(const time_key& key) {
    return {std::get<1>(key), std::get<2>(key)};
}

// All that can be read, for functions that take the realm, the file's number and what is known of it.
template <class CALL> void for_each_recording(domain_selector domains, const CALL& call) {
    for_each_partition(domains, [&](const realm& of, int file) {
        const partition_state& state = of.partitions[size_t(file)];
        if (state.visible) {
            call(of, file, state.record);
        }
    });
}

struct search {
    std::optional<time_key> first;
    std::optional<time_key> last;
    std::optional<time_key> begun; // the last one that begins not after the time
    std::vector<partition_place> spanning;
    int32_t end = 0; // of all recordings
};

void keep_first(std::optional<time_key>& kept, const time_key& key) {
    kept = kept ? std::min(*kept, key) : key;
}
void keep_last(std::optional<time_key>& kept, const time_key& key) {
    kept = kept ? std::max(*kept, key) : key;
}

int find_in_domain(int camera, domain_index domain, int32_t time, std::vector<partition_place>& found) {
    search all;
    std::lock_guard guard(store_lock);
    for_each_recording(domain_selector(domain),
                       [&](const realm& of, int file, const partition_record& record) {
                           if (camera > 0 && !record.camera_mask.has(camera)) {
                               return;
                           }
                           const time_key key = key_of(of, file);
                           keep_first(all.first, key);
                           keep_last(all.last, key);
                           all.end = std::max(all.end, record.end_time);
                           if (record.start_time <= time) {
                               keep_last(all.begun, key);
                               if (record.end_time >= time) {
                                   all.spanning.push_back({of.number, file});
                               }
                           }
                       });
    if (!all.first) {
        return -3;
    }
    found = {place_of(all.begun.value_or(*all.first))};
    std::ranges::copy_if(all.spanning, std::back_inserter(found),
                         [&](const partition_place& place) { return place != found[0]; });
    return !all.begun ? -1 : time > all.end ? 1 : 0;
}

} // namespace

int fs_find_by_sorted_time_and_camera(int camera, domain_selector domain, int32_t time,
                                      std::vector<partition_place>& found) {
    found.clear();
    int result = -3;
    for (const domain_index index : {domain_index::primary, domain_index::secondary}) {
        if (result == -3 && selects(domain, index)) {
            result = find_in_domain(camera, index, time, found);
        }
    }
    return result;
}

int step_file(partition_place& place, int n) {
    std::lock_guard guard(store_lock);
    const realm_pointer from = size_t(place.realm) < realms.size() ? realms[size_t(place.realm)] : nullptr;
    if (!from || size_t(place.file) >= from->partitions.size()) {
        return -2;
    }
    const time_key start = key_of(*from, place.file);
    std::vector<time_key> beyond; // on the side that the step goes to
    for_each_recording(domain_selector(index_of(from->config.record_domain)),
                       [&](const realm& of, int file, const partition_record&) {
                           const time_key key = key_of(of, file);
                           if (n > 0 ? key > start : key < start) {
                               beyond.push_back(key);
                           }
                       });
    const size_t steps = size_t(std::abs(n));
    const bool within = steps <= beyond.size();
    if (steps == 0 || beyond.empty()) {
        return steps == 0 ? 0 : -2;
    }
    const auto reached = beyond.begin() + int64_t(std::min(steps, beyond.size())) - 1;
    if (n > 0) {
        std::ranges::nth_element(beyond, reached);
    } else {
        std::ranges::nth_element(beyond, reached, std::greater());
    }
    place = place_of(*reached);
    return within ? 0 : -2;
}

std::vector<stored_partition> fs_partitions_between(domain_selector domain, int32_t from, int32_t to) {
    std::vector<stored_partition> found;
    {
        std::lock_guard guard(store_lock);
        for_each_recording(domain, [&](const realm& of, int file, const partition_record& record) {
            if (record.start_time <= to && record.end_time >= from) {
                found.push_back({{of.number, file}, record});
            }
        });
    }
    std::ranges::stable_sort(found, {}, [](const stored_partition& one) { return one.record.start_time; });
    return found;
}

bool fs_get_partition(partition_place place, partition_record& record) {
    std::lock_guard guard(store_lock);
    const realm_pointer of = size_t(place.realm) < realms.size() ? realms[size_t(place.realm)] : nullptr;
    if (!of || of->disabled || size_t(place.file) >= of->partitions.size()) {
        return false;
    }
    record = of->partitions[size_t(place.file)].record;
    return true;
}

bool fs_is_complete(partition_place place) {
    std::lock_guard guard(store_lock);
    const realm_pointer of = size_t(place.realm) < realms.size() ? realms[size_t(place.realm)] : nullptr;
    const partition_state* const state = of ? partition_of(of, place.file) : nullptr;
    return !state || state->complete;
}

std::string fs_partition_path(partition_place place) {
    std::lock_guard guard(store_lock);
    const realm_pointer of = size_t(place.realm) < realms.size() ? realms[size_t(place.realm)] : nullptr;
    return of && place.file >= 0 ? partition_path(of->path, place.file) : "";
}

void fs_report_damage(partition_place place) {
    std::lock_guard guard(store_lock);
    const realm_pointer of = size_t(place.realm) < realms.size() ? realms[size_t(place.realm)] : nullptr;
    partition_state* const state = of ? partition_of(of, place.file) : nullptr;
    if (state && state->complete && state->visible && !state->record.busy) {
        errlog_printf("Recording: %s is damaged: its pictures are looked for",
                      partition_path(of->path, place.file).c_str());
        state->complete = state->saved = false;
    }
}

std::vector<realm_facts> fs_get_realms() {
    std::vector<realm_facts> facts;
    std::lock_guard guard(store_lock);
    for (const realm_pointer& entry : realms) {
        if (entry) {
            facts.push_back({entry->number, entry->path, entry->drive_name, int(entry->partitions.size()),
                             index_of(entry->config.record_domain), entry->disabled});
        }
    }
    return facts;
}
