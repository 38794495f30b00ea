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
#include "unit/steadytime.h"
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

// Empty while a drive is away: what was recorded on it may come back.
std::vector<stored_partition> all_recordings() {
    return fs_initialised() && fs_has_all_drives() ? fs_partitions_between(domain_selector::any, 1, INT32_MAX)
                                                   : std::vector<stored_partition>();
}

// Events behind the first recording that isn't protected stay: of a time without any they are the only trace.
void expire_before(int32_t time) {
    const auto recordings = all_recordings();
    const auto first =
        std::ranges::find_if(recordings, [now = steady_time()](const stored_partition& stored) {
            return stored.record.protect <= now;
        });
    if (first != recordings.end()) {
        const int expired = expire_uncovered({0, std::min(time, first->record.start_time)});
        log_printf(LOG_DEBUG, "DATABASE2: database_cleanup_task, completed cleanup, %d events\n", expired);
    }
}

soon_task::duration work() {
    std::vector<time_span> spans;
    {
        std::lock_guard guard(written_over_lock);
        spans = std::exchange(written_over, {});
    }
    const bool asked = do_cleanup.exchange(0) != 0;
    int32_t horizon = asked ? INT32_MAX : 0;
    for (const time_span& span : spans) {
        expire_uncovered(span);
        horizon = std::max(horizon, span.to);
    }
    expire_before(horizon);
    if (asked) {
        dbase_clean_up();
    }
    return soon_task::DONE;
}

void recording_lost(const partition_reuse& lost) {
    std::lock_guard guard(written_over_lock);
    written_over.push_back({lost.from, lost.to});
    cleaner.run_within(1s);
}

// Nothing while that isn't known. Events reach further back when a disk was replaced.
std::optional<int64_t> oldest_trace() {
    const auto recordings = all_recordings();
    if (recordings.empty()) {
        return {};
    }
    event_record event;
    const bool has_events = dbase_read_entry(0, event, event_search::next) != 0;
    const int32_t recorded = recordings.front().record.start_time;
    const int32_t start = has_events ? std::min(recorded, event.created.seconds) : recorded;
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
    timerfn_add_moment_hook(DAY, NIGHT, [](int32_t) { dbase_clean_up(); });
    user_log_set_horizon(oldest_trace);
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
