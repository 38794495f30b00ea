#include "archive/automatic.h"

#include "archive/archivesettings.h"
#include "archive/recordings.h"
#include "os/log.h"
#include "store/timelist.h"
#include "store/totals.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <atomic>

namespace {

constexpr int64_t DAY = 86400;
constexpr size_t AT_ONCE = 8; // partitions; then others have their turn
constexpr int32_t LOOK = 120; // seconds until the next one, unless an archive has failed

std::atomic<int64_t> fired_day = -1;
std::atomic<int> paused = 0;

int64_t local_now() {
    return time_current_secs() + int64_t(safe_get_utc_offset());
}

bool schedule_has_come() {
    return local_now() % DAY >= int64_t(ftp_schedule);
}

bool daily_is_due() {
    const int64_t today = local_now() / DAY;
    if (!schedule_has_come()) {
        fired_day = -1;
        return false;
    }
    if (fired_day.exchange(today) == today) {
        return false;
    }
    log_printf(LOG_DEBUG, "DOWNLOAD: Initalise timer\n");
    return true;
}

bool poll_is_due(int64_t last_archive) {
    const int64_t passed = time_current_secs() - last_archive; // below 0: the clock was set back
    if (passed >= 0 && passed <= int64_t(ftp_poll)) {
        return false;
    }
    log_printf(LOG_DEBUG, "DOWNLOAD: download poll timer expired\n");
    return true;
}

// A quiet camera fills no partition for hours.
void close_old_partitions() {
    for (const auto& [place, record] : open_recordings()) {
        if (cont_force_seconds > 0 && time_current_secs() - record.start_time > cont_force_seconds) {
            close_recording(place);
        }
    }
}

// The recorder will write over what is left.
void warn_when_late(size_t waiting) {
    static bool is_late = false;
    const int all = fs_get_totals().partitions;
    const bool late = all > 0 && int64_t(waiting) * 100 > int64_t(all) * (100 - cont_threshold);
    if (late && !is_late) {
        log_printf(LOG_DEBUG, "### Alert - archive aint gonna make it\n");
        errlog_printf("Archiving is too slow: %zu parts of the recordings wait for it", waiting);
    }
    is_late = late;
}

} // namespace

bool events_are_due(int64_t last_archive) {
    switch (ftp_timed) {
    case ARCHIVE_ALWAYS:
        return true;
    case ARCHIVE_DAILY:
        return daily_is_due();
    case ARCHIVE_POLLED:
        return poll_is_due(last_archive);
    default:
        return false;
    }
}

bool has_automatic_mode() {
    return ftp_timed <= ARCHIVE_POLLED || ftp_timed == ARCHIVE_CONTINUOUS;
}

void schedule_was_set() {
    fired_day = schedule_has_come() ? local_now() / DAY : -1;
}

void schedule_begins() {
    fired_day = -1;
}

bool archives_continuously() {
    return ftp_timed == ARCHIVE_CONTINUOUS && !paused;
}

void pause_continuous() {
    paused = !paused;
    log_printf(LOG_DEBUG, "Setting pause ca to %d\n", paused.load());
}

std::vector<archive_item> next_continuous() {
    close_old_partitions();
    // A clock that was ahead has been set right since the last look.
    if (cont_last_video > time_current_secs()) {
        cont_last_video = time_current_secs() - int32_t(ftp_poll) - LOOK;
    }
    // What it recorded in the time to come has had its turn, and would have it again and again.
    auto recordings = fs_partitions_between(domain_selector::any, cont_last_video + 1, time_current_secs());
    const auto is_written = [](const stored_partition& partition) { return partition.record.busy != 0; };
    // Another domain's may have begun in the same second.
    if (const auto open = std::ranges::find_if(recordings, is_written); open != recordings.end()) {
        const int32_t begin = open->record.start_time;
        std::erase_if(recordings, [=](const stored_partition& one) { return one.record.start_time >= begin; });
    }
    std::erase_if(recordings, [](const stored_partition& partition) {
        return partition.record.start_time <= cont_last_video;
    });
    cont_files_to_do = int32_t(recordings.size());
    warn_when_late(recordings.size());
    std::vector<archive_item> items;
    for (const auto& [place, record] : recordings) {
        if (items.size() < AT_ONCE || items.back().asked.start == record.start_time) {
            archive_item& item = items.emplace_back();
            item.partition = place;
            item.asked.start = record.start_time;
            item.asked.duration = record.end_time - record.start_time;
        }
    }
    return items;
}
