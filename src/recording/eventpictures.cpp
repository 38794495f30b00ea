#include "recording/eventpictures.h"

#include "hub/sysvar.h"
#include "logs/eventbase.h"
#include "logs/userlog.h"
#include "os/log.h"
#include "os/task.h"
#include "os/timerfn.h"
#include "store/reading.h"
#include "store/rotation.h"
#include "store/storestart.h"
#include "store/timelist.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <mutex>

namespace {

using namespace std::chrono_literals;

constexpr int32_t DAY = 86400;
constexpr int32_t NIGHT = 3 * 3600;
constexpr int32_t GAP = 300;

soon_task cleaner;
std::atomic<int32_t> do_cleanup;
std::atomic<bool> night_has_come;
std::mutex written_over_lock;
std::vector<time_span> written_over;

int expire_uncovered(time_span between) {
    int expired = 0;
    const auto recordings = fs_partitions_between(domain_selector::any, between.from, between.to);
    for (const time_span& span : uncovered_times(recordings, between)) {
        expired += dbase_expire_range(span.from, span.to);
    }
    return expired;
}

// What was recorded on a drive that is away may come back. Events behind the first recording stay: of a time
// without any they are the only trace, and what is written over later is told by itself.
void clean_up() {
    const auto recordings = fs_partitions_between(domain_selector::any, 1, INT32_MAX);
    if (!fs_initialised() || !fs_has_all_drives() || recordings.empty()) {
        log_printf(LOG_DEBUG, "DATABASE2: database_cleanup_task, not all recordings are there\n");
        return;
    }
    log_printf(LOG_DEBUG, "DATABASE2: database_cleanup_task, starting cleanup\n");
    const int expired = expire_uncovered({0, recordings.front().record.start_time});
    dbase_clean_up();
    log_printf(LOG_DEBUG, "DATABASE2: database_cleanup_task, completed cleanup, %d events\n", expired);
}

soon_task::duration work() {
    std::vector<time_span> spans;
    {
        std::lock_guard guard(written_over_lock);
        spans = std::exchange(written_over, {});
    }
    for (const time_span& span : spans) {
        expire_uncovered(span);
    }
    if (night_has_come.exchange(false) || do_cleanup.exchange(0)) {
        clean_up();
    }
    return soon_task::DONE;
}

void recording_lost(const partition_reuse& lost) {
    std::lock_guard guard(written_over_lock);
    written_over.push_back({lost.from, lost.to});
    cleaner.run_within(1s);
}

// Nothing while that isn't known.
std::optional<int64_t> oldest_recording() {
    if (!fs_initialised() || !fs_has_all_drives()) {
        return {};
    }
    const auto recordings = fs_partitions_between(domain_selector::any, 1, INT32_MAX);
    if (recordings.empty()) {
        return {};
    }
    const int32_t start = recordings.front().record.start_time;
    int minutes = 0;
    const bool known = fs_get_utc_offset(start, 0, minutes) == 0;
    return int64_t(start) + (known ? minutes * 60 : utc_offset_at(start));
}

bool waits_for_archive(const event_entry& entry) {
    return entry.archived == ARCHIVE_WANTED && !(entry.status & EVENT_ARCHIVED);
}

// An alarm that goes on tells its length at its end. A restart has ended those before it.
bool has_ended(const event_entry& entry) {
    const int64_t started = time_current_secs() - int64_t(timerfn_now64() / 1000);
    return entry.after > 0 || entry.status & EVENT_CLOSED || entry.time < started;
}

} // namespace

void event_pictures_init() {
    create_sysvars<SV_DBASE>({
        {"dbase_do_cleanup", do_cleanup, 0, SV_NO_STORE, [] { cleaner.run_soon(); }},
    });
    cleaner.start("dbaseCLN", work);
    partition_reused.listen(recording_lost);
    timerfn_add_moment_hook(DAY, NIGHT, [](int32_t) {
        night_has_come = true;
        cleaner.run_soon();
    });
    user_log_set_horizon(oldest_recording);
}

std::vector<time_span> uncovered_times(const std::vector<stored_partition>& recordings, time_span between) {
    std::vector<time_span> spans;
    int32_t covered = between.from;
    for (const stored_partition& recording : recordings) {
        const int32_t start = recording.record.start_time;
        if (int64_t(start) > int64_t(covered) + GAP && covered < between.to) {
            spans.push_back({covered, std::min(start, between.to)});
        }
        covered = std::max(covered, recording.record.end_time + 1);
    }
    if (covered < between.to) {
        spans.push_back({covered, between.to});
    }
    return spans;
}

std::vector<archive_event> dbase_list_archive_events(int32_t time_limit) {
    std::vector<archive_event> waiting;
    int checked = 0;
    dbase_visit([&](const event_record& event) {
        const event_entry& entry = event.entry;
        ++checked;
        const bool is_over =
            event.created.seconds > time_limit || // a clock that was ahead has been set right
            int64_t(entry.time) + entry.after < time_limit;
        if (is_over && waits_for_archive(entry) && has_ended(entry)) {
            waiting.push_back({event.id, int(entry.camera), entry.time, entry.utc_offset,
                               utc_time_text(entry.time, "%d%b%Y"),
                               int32_t(entry.time - int64_t(entry.before)),
                               int32_t(entry.before + entry.after)});
        }
        return true;
    });
    std::erase_if(waiting, [away = fs_away_until()](const archive_event& event) {
        std::vector<partition_place> found;
        return event.time > away &&
               fs_find_by_sorted_time_and_camera(event.camera, domain_selector::any, event.time, found) != 0;
    });
    log_printf(LOG_DEBUG, "DATABASE2: checked %d entries for archive events, %zu found\n", checked,
               waiting.size());
    return waiting;
}

bool dbase_awaits_pictures(int32_t since) {
    bool awaits = false;
    dbase_visit([&](const event_record& event) {
        const event_entry& entry = event.entry;
        std::vector<partition_place> found;
        awaits =
            waits_for_archive(entry) && entry.time >= since && entry.time <= time_current_secs() &&
            fs_find_by_sorted_time_and_camera(int(entry.camera), domain_selector::any, entry.time, found) > 0;
        return !awaits;
    });
    return awaits;
}
