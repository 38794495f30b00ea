#include "archive/room.h"

#include "archive/archivesettings.h"
#include "archive/recordings.h"
#include "base/files.h"
#include "base/path.h"
#include "fs/fileapi.h"
#include "store/timelist.h"
#include "store/writing.h"

#include <algorithm>
#include <ranges>
#include <set>

namespace {

constexpr int64_t KB = 1024;
constexpr int64_t ASIDE = 1024; // kB for lists, logs and the viewer
constexpr int LOOK_AHEAD = 2;   // partitions that may be begun before the archive comes to them

int64_t size_of(const std::string& file) {
    sys::file_status status;
    return sys::stat(file.c_str(), &status) == 0 ? status.size : 0;
}

uint32_t kilobytes(int64_t bytes) {
    return uint32_t(std::clamp<int64_t>(bytes / KB, 0, UINT32_MAX));
}

} // namespace

int64_t archive_size(const std::vector<user_event>& wanted) {
    archive_job job;
    for (const user_event& event : wanted) {
        job.items.emplace_back().asked = event;
    }
    int64_t size = 0;
    for (const archive_part& part : find_recordings(job).parts) {
        size += size_of(part.source);
    }
    const bool whole =
        std::ranges::all_of(wanted, [](const user_event& event) { return event.chosen_cameras().empty(); });
    return size + (whole ? LOOK_AHEAD * std::max<int64_t>(fs_get_write_partition_size(), 0) : 0);
}

medium_room drive_room() {
    const std::string root = path_root(archive_drive_root());
    if (!archive_drive_is_there()) {
        return {};
    }
    medium_room room;
    room.free = kilobytes(fs_get_free_space(root.c_str()));
    room.all = kilobytes(fs_get_total_size(root.c_str()));
    room.for_video = uint32_t(std::max<int64_t>(room.free - ASIDE, 0));
    return room;
}

int32_t start_of_filling(int32_t end, uint32_t kilobytes) {
    int64_t left = int64_t(kilobytes) * KB;
    int32_t start = end;
    const auto recordings = fs_partitions_between(domain_selector::any, 1, end);
    for (const auto& [place, record] : std::views::reverse(recordings)) {
        left -= size_of(fs_partition_path(place));
        if (left < 0) {
            break;
        }
        start = std::min(start, record.start_time);
    }
    return start;
}
