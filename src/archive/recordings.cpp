#include "archive/recordings.h"

#include "archive/partitioncopy.h"
#include "base/format.h"
#include "base/path.h"
#include "os/clock.h"
#include "os/log.h"
#include "recording/recorder.h"
#include "store/timelist.h"
#include "store/writing.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <tuple>

namespace {

using namespace std::chrono_literals;

constexpr auto CLOSING_TIME = 30s;

std::string folder_of(const archive_item& item) {
    const user_event& asked = item.asked;
    return asked.name.empty() ? "video" : "USER/" + (asked.folder.empty() ? asked.name : asked.folder);
}

} // namespace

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
    std::erase_if(found,
                  [](const stored_partition& partition) { return !fs_is_write_partition(partition.place); });
    return found;
}

void close_recording(partition_place place) {
    if (fs_is_write_partition(place)) {
        log_printf(LOG_DEBUG, "DOWNLOAD: Forcing move from write partition so can archive\n");
        for (const realm_facts& realm : fs_get_realms()) {
            realm.number == place.realm ? record_move_to_next_write_partition(number_of(realm.domain))
                                        : void();
        }
    }
    for (const auto end = os_clock::now() + CLOSING_TIME; !fs_is_complete(place) && os_clock::now() < end;) {
        os_sleep_for(100ms);
    }
}

void close_recordings(const archive_job& job) {
    for (const archive_item& item : job.items) {
        for (const stored_partition& partition : partitions_of(item)) {
            fs_is_complete(partition.place) ? void() : close_recording(partition.place);
        }
    }
}

archive_recordings find_recordings(const archive_job& job) {
    archive_recordings recordings;
    auto& [parts, of_items, duplicates] = recordings;
    std::map<std::tuple<int, int, uint64_t>, size_t> known;
    for (const archive_item& item : job.items) {
        std::vector<size_t>& own = of_items.emplace_back();
        for (const auto& [place, record] : partitions_of(item)) {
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
