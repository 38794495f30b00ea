#include "archive/automatic.h"

#include "archive/archivesettings.h"
#include "archive/recordings.h"
#include "os/log.h"
#include "store/storestart.h"
#include "store/timelist.h"
#include "store/totals.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace {

constexpr int64_t DAY = 86400;
constexpr size_t AT_ONCE = 8; // partitions; then others have their turn
constexpr int32_t LOOK = 120; // seconds until the next one, unless an archive has failed
constexpr int64_t REST = 60;  // without a picture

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

int64_t between_archives() {
    return ftp_timed == ARCHIVE_DAILY ? DAY : ftp_timed == ARCHIVE_POLLED ? int64_t(ftp_poll) : 0;
}

bool may_be_closed(const partition_record& record) {
    const int64_t now = time_current_secs();
    const int64_t age = std::max(now - record.start_time, between_archives());
    return now - record.end_time > REST || (cont_force_seconds > 0 && age > cont_force_seconds);
}

// Those that are opened ahead still hold what was recorded long ago.
bool is_being_written(const stored_partition& partition) {
    return partition.record.busy && !fs_is_complete(partition.place);
}

// A quiet camera fills no partition for hours.
void close_old_partitions() {
    std::vector<partition_place> old;
    for (const auto& [place, record] : open_recordings()) {
        const bool is_old = time_current_secs() - record.start_time > cont_force_seconds;
        if (cont_force_seconds > 0 && is_old) {
            old.push_back(place);
        }
    }
    close_recordings(old);
}

// What a disk holds that was away has its turn when it is back. The others' copies are known.
void make_up_for_disks() {
    static int32_t all_until = cont_last_video; // while every disk was there
    static bool was_away = false;
    if (!fs_has_all_drives()) {
        was_away = true;
        return;
    }
    if (std::exchange(was_away, false)) {
        cont_last_video = std::min(cont_last_video.load(), all_until);
    }
    all_until = cont_last_video;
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

bool is_ready(const archive_item& event) {
    return std::ranges::all_of(partitions_of(event), [](const stored_partition& partition) {
        return fs_is_complete(partition.place) || may_be_closed(partition.record);
    });
}

bool archives_continuously() {
    return ftp_timed == ARCHIVE_CONTINUOUS && !paused;
}

void pause_continuous() {
    paused = !paused;
    log_printf(LOG_DEBUG, "Setting pause ca to %d\n", paused.load());
}

std::vector<archive_item> next_continuous() {
    make_up_for_disks();
    for (const stored_partition& open : open_recordings()) { // after a restart it may be one that was copied
        cont_last_video = std::min(cont_last_video.load(), open.record.start_time - 1);
    }
    close_old_partitions();
    // A clock that was ahead has been set right since the last look.
    if (cont_last_video > time_current_secs()) {
        cont_last_video = time_current_secs() - int32_t(ftp_poll) - LOOK;
    }
    // What it recorded in the time to come has had its turn, and would have it again and again.
    auto recordings = fs_partitions_between(domain_selector::any, cont_last_video + 1, time_current_secs());
    // One time stands for both domains: all that begins in one second goes in one round, and nothing goes
    // ahead of what is still being written.
    const auto open = std::ranges::find_if(recordings, is_being_written);
    const int64_t limit = open != recordings.end() ? open->record.start_time : int64_t(INT32_MAX) + 1;
    std::erase_if(recordings, [=](const stored_partition& partition) {
        return partition.record.start_time <= cont_last_video || partition.record.start_time >= limit;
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
