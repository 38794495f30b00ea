#include "archive/recordings.h"

#include "archive/partitioncopy.h"
#include "base/format.h"
#include "base/path.h"
#include "os/clock.h"
#include "os/log.h"
#include "recording/recorder.h"
#include "store/reading.h"
#include "store/storestart.h"
#include "store/timelist.h"
#include "store/writing.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <set>
#include <tuple>

namespace {

using namespace std::chrono_literals;

constexpr auto CLOSING_TIME = 30s;
constexpr int32_t ON_THEIR_WAY = 2;       // seconds: the pictures of this moment
constexpr int32_t BETWEEN_RECORDINGS = 3; // seconds, where one follows the other
constexpr size_t MOST_LEFT = 1000;        // names ahead: the oldest ones are written over first
constexpr int MOST_CLOSED = 3;            // one after the other, where a camera's clock is late

std::string folder_of(const archive_item& item) {
    const user_event& asked = item.asked;
    return asked.name.empty() ? "video" : "USER/" + (asked.folder.empty() ? asked.name : asked.folder);
}

// Of the last seconds
bool awaits_pictures(const archive_job& job) {
    return std::ranges::any_of(job.items, [now = time_current_secs()](const archive_item& item) {
        const int32_t end = item.asked.end();
        const int32_t passed = now - end;
        return passed >= 0 && passed < RECORDER_LATE &&
               (passed < ON_THEIR_WAY || fs_partitions_between(domain_selector::any, end, INT32_MAX).empty());
    });
}

std::vector<partition_place> incomplete_recordings(const archive_job& job) {
    std::vector<partition_place> places;
    for (const archive_item& item : job.items) {
        for (const stored_partition& partition : partitions_of(item)) {
            const bool is_known = std::ranges::count(places, partition.place) > 0;
            if (!is_known && !fs_is_complete(partition.place)) {
                places.push_back(partition.place);
            }
        }
    }
    return places;
}

mask64 cameras_of(const archive_item& item) {
    const mask64 chosen = item.camera ? mask64::only(item.camera) : item.asked.chosen_cameras();
    return chosen.empty() ? ~mask64() : chosen;
}

// With the key pictures that its first ones need
std::vector<stored_partition> partitions_to_copy(archive_item item) {
    if (!item.is_recording()) {
        const int32_t end = item.asked.end();
        item.asked.start = fs_key_time(domain_selector::any, item.asked.start, cameras_of(item));
        item.asked.duration = end - item.asked.start;
    }
    return partitions_of(item);
}

// What a disk holds that is away can't be known: it may be what the others lack of this time.
bool may_be_away(const archive_item& item, domain_selector domain) {
    const int32_t until = fs_away_until();
    if (item.asked.start > until) {
        return false;
    }
    const auto found = fs_partitions_between(domain, item.asked.start, item.asked.end());
    int64_t covered = item.asked.start;
    for (const auto& [place, record] : found) {
        if (record.start_time <= covered + BETWEEN_RECORDINGS) {
            covered = std::max<int64_t>(covered, record.end_time);
        }
    }
    return found.empty() || covered + BETWEEN_RECORDINGS < std::min(item.asked.end(), until);
}

} // namespace

bool may_be_away(const archive_item& item) {
    std::set<domain_selector> domains; // where they are looked for
    for (const int camera : cameras_of(item)) {
        const bool primary = fs_domain_has_camera(domain_index::primary, camera);
        const bool secondary = fs_domain_has_camera(domain_index::secondary, camera);
        domains.insert(primary == secondary ? domain_selector::any
                       : primary            ? domain_selector::primary
                                            : domain_selector::secondary);
    }
    return std::ranges::any_of(domains, [&](domain_selector domain) { return may_be_away(item, domain); });
}

std::string archive_part::tag() const {
    return strprintf("%d_%08X", place.realm, unsigned(start_time));
}

bool is_recorded(partition_place place, int32_t start_time) {
    partition_record record;
    return fs_get_partition(place, record) && record.start_time == start_time;
}

std::vector<stored_partition> partitions_of(const archive_item& item) {
    auto found = fs_partitions_between(domain_selector::any, item.asked.start, item.asked.end());
    std::erase_if(found, [&](const stored_partition& partition) {
        return item.is_recording() && partition.place != item.partition;
    });
    return found;
}

std::vector<stored_partition> open_recordings() {
    auto found = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
    std::erase_if(found, [](const stored_partition& partition) {
        return !fs_is_write_partition(partition.place) || fs_is_complete(partition.place);
    });
    return found;
}

void close_recordings(const std::vector<partition_place>& places) {
    for (const realm_facts& realm : fs_get_realms()) {
        const auto is_written_there = [&](partition_place place) {
            return place.realm == realm.number && fs_is_write_partition(place);
        };
        if (std::ranges::any_of(places, is_written_there)) {
            log_printf(LOG_DEBUG, "DOWNLOAD: Forcing move from write partition so can archive\n");
            record_move_to_next_write_partition(number_of(realm.domain));
        }
    }
    const auto end = os_clock::now() + CLOSING_TIME;
    while (!std::ranges::all_of(places, fs_is_complete) && os_clock::now() < end) {
        os_sleep_for(100ms);
    }
}

void close_recordings(const archive_job& job) {
    while (awaits_pictures(job)) {
        os_sleep_for(100ms);
    }
    std::vector<partition_place> open = incomplete_recordings(job);
    for (int attempt = 0; attempt < MOST_CLOSED && !open.empty(); ++attempt) {
        if (attempt > 0) {
            os_sleep_for(std::chrono::seconds(ON_THEIR_WAY));
        }
        close_recordings(open);
        open = incomplete_recordings(job);
        std::erase_if(open, [](partition_place place) { return !fs_is_write_partition(place); }); // damaged
    }
}

archive_recordings find_recordings(const archive_job& job) {
    archive_recordings recordings;
    auto& [parts, of_items, may_lack, duplicates] = recordings;
    std::map<std::tuple<int, int, uint64_t>, size_t> known;
    for (const archive_item& item : job.items) {
        std::vector<size_t>& own = of_items.emplace_back();
        may_lack.push_back(!item.is_recording() && may_be_away(item));
        for (const auto& [place, record] : partitions_to_copy(item)) {
            const mask64 cameras = item.asked.chosen_cameras();
            if (!cameras.empty() && (record.camera_mask & cameras).empty()) {
                continue;
            }
            const auto [found, is_new] =
                known.try_emplace({place.realm, place.file, cameras.bits()}, parts.size());
            if (is_new) {
                parts.push_back({place, record.start_time, cameras, partition_copy_path(place, cameras),
                                 path_cat(folder_of(item), path_file_part(fs_partition_path(place)))});
            } else {
                ++duplicates;
            }
            own.push_back(found->second);
        }
    }
    return recordings;
}

std::set<std::string> archive_recordings::left_of(size_t item, std::set<std::string> left) const {
    for (const size_t index : of_items[item]) {
        const archive_part& part = parts[index];
        const std::string time = std::to_string(part.start_time);
        const std::string name = time + "/" + std::to_string(part.place.file);
        left.erase(time); // its name in older versions
        if (part.is_there) {
            left.erase(name);
        } else if (left.size() < MOST_LEFT || part.is_gone()) {
            left.insert(name);
        }
        if (part.lacks_some) {
            left.insert(user_event::LOST);
        }
    }
    return left;
}

std::set<std::string> recordings_of(const user_event& asked) {
    archive_job job;
    job.items.emplace_back().asked = asked;
    return find_recordings(job).left_of(0, {});
}
