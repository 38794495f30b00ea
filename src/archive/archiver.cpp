#include "archive/archiver.h"

#include "archive/archivesettings.h"
#include "archive/automatic.h"
#include "archive/copying.h"
#include "archive/recordings.h"
#include "archive/viewer.h"
#include "base/format.h"
#include "base/path.h"
#include "fs/mounts.h"
#include "fs/wholefile.h"
#include "hub/config.h"
#include "logs/eventbase.h"
#include "net/ftp.h"
#include "os/log.h"
#include "os/task.h"
#include "recording/eventpictures.h"
#include "reports/unsent.h"
#include "store/realmsetup.h"
#include "store/rotation.h"
#include "store/storestart.h"
#include "store/writing.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <compare>
#include <deque>
#include <map>
#include <mutex>

namespace {

using namespace std::chrono_literals;
using duration = soon_task::duration;

constexpr auto LOOK = 60s;
constexpr auto LOOK_FOR_DISC = 5s;
constexpr duration TURN_OF_OTHERS = 3s; // between the parts of an archive that never ends
constexpr size_t REMEMBERED = 5;        // results
constexpr uint32_t DAY = 86400;
constexpr int32_t AFTER_ALARM = 10; // seconds, which it protects, too

struct result_row {
    int result;
    const char* text;
};
constexpr result_row RESULTS[] = {
    {ARCHIVE_DONE, "works again"},
    {ARCHIVE_INCOMPLETE, "some recordings could not be read, or are gone"},
    {ARCHIVE_NO_DRIVE, "the drive is not there"},
    {ARCHIVE_NOT_BLANK, "a blank disc is needed"},
    {ARCHIVE_NOT_BURNT, "the disc could not be written"},
    {ARCHIVE_NOT_VERIFIED, "the disc does not hold what was written"},
    {ARCHIVE_NO_SERVER, "the server doesn't answer, or refuses the log-in"},
    {ARCHIVE_FULL, "no room is left"},
    {ARCHIVE_NO_FOLDER, "the folder can't be written"},
    {ARCHIVE_TOO_SLOW, "the server takes the data too slowly"},
    {ARCHIVE_CUT, "files don't get there whole"},
    {ARCHIVE_ABORTED, "stopped"},
    {ARCHIVE_UNKNOWN_SERVER, "no server has this name"},
    {ARCHIVE_DISK_AWAY, "a disk is away that may hold more of the recordings"},
};

bool lacks_medium(int result) {
    return result == ARCHIVE_NO_DRIVE || result == ARCHIVE_NOT_BLANK || result == ARCHIVE_NO_SERVER ||
           result == ARCHIVE_TOO_SLOW || result == ARCHIVE_CUT || result == ARCHIVE_UNKNOWN_SERVER;
}

constexpr const char* LOG_NAMES[ARCHIVE_PLACES] = {"ftp", "cd", "drive"};
constexpr const char* PLACES[ARCHIVE_PLACES] = {"FTP server", "disc", "drive"};

enum class request_kind {
    automatic, // events, when the settings want it
    events,    // now
    manual,    // what a person asked for
};

struct request_key {
    archive_place place;
    request_kind kind;
    uint32_t id = 0; // of a person's
    auto operator<=>(const request_key&) const = default;
    bool is_manual() const { return kind == request_kind::manual; }
};

void show_status(uint32_t id, uint32_t word) {
    arch_status[0] = id;
    arch_status[1] = word;
    for (const char* name : {"arch_status", "arch_waiting", "arch_events_waiting"}) {
        sysvar_changed(name);
    }
}

// Where the latest word is why this archive waits, that is over.
void show_dropped(uint32_t id) {
    const bool waited = arch_status[0] == id && arch_status[1] > ARCHIVE_ENDED;
    show_status(arch_status[0], waited ? ARCHIVE_ENDED | uint32_t(ARCHIVE_ABORTED) : arch_status[1].load());
}

class archiver {
  public:
    void start();
    void wake() { task.run_soon(); }
    void trigger(archive_place place);
    void medium_has_come(archive_place place);

    void request(const std::vector<user_event>& wanted);
    std::optional<archive_now> now();
    archive_report report_of(uint32_t id);
    bool abort(uint32_t id);
    bool forget(archive_place place);
    std::string list_waiting();

    std::atomic<bool> is_ready = false; // the recordings are known

  private:
    struct attempt {
        os_clock::time_point next{};
        int result = ARCHIVE_DONE; // of the one before
    };
    struct run {
        request_key request;
        archive_progress progress;
        bool is_outdated = false; // since it began its medium has come, or somebody has asked for more
    };

    unsent_texts::texts wishes();
    void take_wishes(const unsent_texts::texts& places);
    void forget_wishes();
    void begin_soon(const request_key& request);
    duration work();
    void find_requests();
    bool waits_for_disc();
    void look_for_disc();
    void leave_to_disks();
    bool take_due(request_key& due);
    duration until_next();
    void archive(const request_key& request);
    int settle(const request_key& request, int result);
    void postpone(archive_place place, const attempt& until);
    void tell(archive_place place, int result);

    soon_task task;
    unsent_texts kept_wishes; // those for events: a person's stretches are among the user events
    std::mutex changing;      // a request and its stretches come and go together; taken before the other one
    std::mutex lock;
    std::map<request_key, attempt> waiting;
    std::shared_ptr<run> running;
    std::deque<std::pair<uint32_t, int>> results;
    int last_told[ARCHIVE_PLACES] = {};
    int64_t last_archive = 0; // when the last one was completed
    int tried_disc = 0;       // without success
};

// Never destroyed: its task runs until the process ends.
archiver& the_archiver() {
    static archiver& instance = *new archiver;
    return instance;
}

// Asking for archives

void archiver::start() {
    last_archive = time_current_secs();
    task.start("FTP_DL", [this] { return work(); });
    task.run_soon();
    kept_wishes.start("archives", {[this] { return wishes(); },
                                   [this](const unsent_texts::texts& places) { take_wishes(places); },
                                   [this] { forget_wishes(); }});
}

// To copy all events somewhere now: by the names of the places
unsent_texts::texts archiver::wishes() {
    std::lock_guard guard(lock);
    unsent_texts::texts places;
    for (int place = 0; place < ARCHIVE_PLACES; ++place) {
        const request_key wish = {archive_place(place), request_kind::events};
        if (waiting.contains(wish) || (running && running->request == wish)) {
            places.emplace_back(LOG_NAMES[place]);
        }
    }
    return places;
}

void archiver::take_wishes(const unsent_texts::texts& places) {
    std::lock_guard guard(lock);
    for (const std::string& name : places) {
        const auto place = std::ranges::find(LOG_NAMES, name);
        if (place != std::end(LOG_NAMES)) {
            begin_soon({archive_place(place - LOG_NAMES), request_kind::events});
        }
    }
}

void archiver::forget_wishes() {
    std::lock_guard guard(lock);
    std::erase_if(waiting, [](const auto& wish) { return wish.first.kind == request_kind::events; });
}

// With the lock held
void archiver::begin_soon(const request_key& request) {
    waiting[request] = {os_clock::now()}; // whoever has asked first has the first turn
    if (running && running->request.place == request.place) {
        running->is_outdated = true;
    }
    task.run_soon();
}

void archiver::trigger(archive_place place) {
    log_printf(LOG_DEBUG, "DOWNLOAD: trigger_%s_download()\n", LOG_NAMES[size_t(place)]);
    std::unique_lock guard(lock);
    begin_soon({place, request_kind::events});
    guard.unlock();
    kept_wishes.changed();
    sysvar_changed("arch_waiting");
}

void archiver::medium_has_come(archive_place place) {
    std::lock_guard guard(lock);
    if (running && running->request.place == place) {
        running->is_outdated = true;
    }
    for (auto& [request, attempt] : waiting) {
        if (request.place == place) {
            attempt.next = {};
        }
    }
    task.run_soon();
}

void archiver::request(const std::vector<user_event>& wanted) {
    std::lock_guard change(changing);
    user_events_add(wanted, recordings_of);
    const request_key request = {wanted[0].place, request_kind::manual, wanted[0].id};
    std::unique_lock guard(lock);
    std::erase_if(results, [&](const auto& result) { return result.first == request.id; });
    begin_soon(request);
    guard.unlock();
    sysvar_changed("arch_waiting");
}

std::optional<archive_now> archiver::now() {
    std::lock_guard guard(lock);
    return running ? std::optional(archive_now{running->request.place, running->request.id,
                                               running->progress.percent()})
                   : std::nullopt;
}

archive_report ended_with(int result) {
    return {archive_state::ended, result, result == ARCHIVE_DONE ? 100 : 0};
}

archive_report archiver::report_of(uint32_t id) {
    std::unique_lock guard(lock);
    if (running && running->request.is_manual() && running->request.id == id) {
        return {archive_state::runs, running->progress.trouble, running->progress.percent()};
    }
    for (const auto& [request, attempt] : waiting) {
        if (request.is_manual() && request.id == id) {
            return {archive_state::waits, attempt.result, 0};
        }
    }
    const auto found = std::ranges::find(results, id, &std::pair<uint32_t, int>::first);
    if (found != results.end()) {
        return ended_with(found->second);
    }
    guard.unlock();
    const std::optional<int> result = user_events_result(id); // longer ago, or before the unit's last start
    return result ? ended_with(*result) : archive_report();
}

bool archiver::abort(uint32_t id) {
    std::lock_guard change(changing);
    std::unique_lock guard(lock);
    if (running && running->request.place == archive_place::ftp && (id == 0 || id == running->request.id)) {
        running->progress.aborted = true;
        return true;
    }
    const bool waited = id != 0 && std::erase_if(waiting, [&](const auto& entry) {
                                       return entry.first.is_manual() && entry.first.id == id;
                                   }) > 0;
    guard.unlock();
    if (waited) {
        user_events_drop(id);
        show_dropped(id);
    }
    return waited;
}

bool archiver::forget(archive_place place) {
    std::lock_guard change(changing);
    std::unique_lock guard(lock);
    const bool waited =
        std::erase_if(waiting, [&](const auto& entry) {
            const request_key& request = entry.first;
            return request.place == place && request.id == 0 && request.kind != request_kind::automatic;
        }) > 0;
    guard.unlock();
    if (waited) {
        user_events_drop(0, place);
        kept_wishes.changed();
        show_dropped(0);
    }
    return waited;
}

// Of what people asked for
std::map<request_key, time_span> spans_of_requests() {
    std::map<request_key, time_span> spans;
    for (int place = 0; place < ARCHIVE_PLACES; ++place) {
        for (const user_event& event : user_events_waiting(archive_place(place))) {
            time_span& span = spans[{event.place, request_kind::manual, event.id}];
            span = {span.from ? std::min(span.from, event.start) : event.start,
                    std::max(span.to, event.end())};
        }
    }
    return spans;
}

// With those whose alarm goes on, and those that wait for somebody to ask
uint32_t events_waiting() {
    uint32_t count = 0;
    dbase_visit([&](const event_record& event) {
        count += event.entry.archived == ARCHIVE_WANTED && !(event.entry.status & EVENT_ARCHIVED);
        return true;
    });
    return count;
}

// "id,place,state,result,from,to;...": what people have asked for. All events have the id 0.
std::string archiver::list_waiting() {
    std::unique_lock guard(lock);
    std::map<request_key, archive_report> known;
    for (const auto& [request, attempt] : waiting) {
        known[request] = {archive_state::waits, attempt.result};
    }
    if (running) {
        known[running->request] = {archive_state::runs};
    }
    guard.unlock();
    std::string list;
    std::map<request_key, time_span> spans = spans_of_requests();
    for (const auto& [request, report] : known) {
        if (request.kind != request_kind::automatic) {
            const time_span span = spans[request];
            list += strprintf("%s%u,%d,%d,%d,%d,%d", list.empty() ? "" : ";", request.id, int(request.place),
                              int(report.state), report.result, span.from, span.to);
        }
    }
    return list;
}

// The task

duration archiver::work() {
    if (system_up_state() != 10 || !fs_initialised()) {
        return 1s;
    }
    if (ftp_idebug) {
        log_printf(LOG_DEBUG, "DOWNLOAD: looking for work\n");
    }
    find_requests();
    is_ready = true;
    for (request_key due; take_due(due);) {
        archive(due);
    }
    return until_next();
}

bool may_go_by_itself() {
    return !ftp_server.get().empty() && arch_dest == 0 && has_automatic_mode();
}

void archiver::find_requests() {
    std::vector<request_key> found;
    if (may_go_by_itself() && (archives_continuously() || events_are_due(last_archive))) {
        found.push_back({archive_place::ftp, request_kind::automatic});
    }
    std::lock_guard change(changing);
    for (int place = 0; place < ARCHIVE_PLACES; ++place) {
        for (const user_event& event : user_events_waiting(archive_place(place))) {
            found.push_back({event.place, request_kind::manual, event.id});
        }
    }
    std::unique_lock guard(lock);
    const size_t known = waiting.size();
    for (const request_key& request : found) {
        waiting.try_emplace(request);
    }
    const bool is_more = waiting.size() > known;
    guard.unlock();
    if (is_more) {
        sysvar_changed("arch_waiting");
    }
}

bool archiver::waits_for_disc() {
    std::lock_guard guard(lock);
    return std::ranges::any_of(waiting,
                               [](const auto& entry) { return entry.first.place == archive_place::disc; });
}

// Nobody tells when a disc is put in.
void archiver::look_for_disc() {
    if (const int disc = waits_for_disc() ? blank_disc() : 0; disc != 0 && disc != tried_disc) {
        medium_has_come(archive_place::disc);
    }
}

// Nothing more of these can be copied before the disk is back, or records no more: then they go on at once.
// What goes by itself has others to look for.
void archiver::leave_to_disks() {
    const bool all_there = fs_has_all_drives();
    std::lock_guard guard(lock);
    const auto now = os_clock::now();
    const auto later = now + std::chrono::seconds(std::max<uint32_t>(ftp_poll, 1));
    for (auto& [request, attempt] : waiting) {
        if (attempt.result == ARCHIVE_DISK_AWAY && request.kind != request_kind::automatic) {
            attempt.next = all_there ? std::min(attempt.next, now) : std::max(attempt.next, later);
        }
    }
}

bool archiver::take_due(request_key& due) {
    look_for_disc();
    leave_to_disks();
    std::lock_guard guard(lock);
    const auto found = // nobody stays behind those that fail again and again
        std::ranges::min_element(waiting, {}, [](const auto& entry) { return entry.second.next; });
    if (found == waiting.end() || found->second.next > os_clock::now()) {
        return false;
    }
    due = found->first;
    running = std::make_shared<run>(due);
    waiting.erase(found);
    return true;
}

duration archiver::until_next() {
    std::lock_guard guard(lock);
    duration wait = LOOK;
    for (const auto& [request, attempt] : waiting) {
        const auto left = std::chrono::ceil<duration>(attempt.next - os_clock::now());
        wait = std::min(wait, request.place == archive_place::disc ? std::min<duration>(left, LOOK_FOR_DISC)
                                                                   : left);
    }
    return std::max(wait, duration(0));
}

// What waits in the database. Where nothing is recorded there is nothing to copy.
std::vector<archive_item> waiting_events(request_kind kind) {
    std::vector<archive_item> items;
    if (ftp_disable_auto_events) {
        return items;
    }
    const int32_t now = time_current_secs();
    const int32_t away = fs_away_until();
    for (const archive_event& event : dbase_list_archive_events(now)) {
        archive_item item;
        item.event = event.id;
        item.camera = event.camera;
        item.asked.start = event.start;
        item.asked.duration = event.length;
        const bool is_over = item.asked.end() + AFTER_ALARM <= now ||
                             item.asked.start > now; // a clock that was ahead has been set right
        item.asked.duration += is_over ? AFTER_ALARM : 0;
        const bool is_asked = kind == request_kind::events;
        const bool may_go = is_asked || (is_over && is_ready(item));
        const bool may_come = is_asked && item.asked.start <= away; // with its disk
        if (may_go && (may_come || !partitions_of(item).empty())) {
            items.push_back(item);
        }
    }
    return items;
}

archive_job make_job(const request_key& request) {
    archive_job job;
    job.place = request.place;
    job.id = request.id;
    if (request.is_manual()) {
        for (const user_event& event : user_events_waiting(request.place)) {
            if (event.id == request.id) {
                job.options = event.options;
                job.items.emplace_back().asked = event;
            }
        }
        return job;
    }
    std::string list;
    if (read_whole_file(path_cat(job.local_folder(), "download.ini").c_str(), list)) {
        user_events_add(read_user_events(list, job.place), recordings_of); // their turn comes next
    }
    job.items = waiting_events(request.kind);
    if (request.kind == request_kind::automatic && archives_continuously()) {
        std::ranges::copy(next_continuous(), std::back_inserter(job.items));
    }
    return job;
}

std::unique_ptr<archive_target> make_target(const archive_job& job, archive_progress& progress) {
    switch (job.place) {
    case archive_place::ftp:
        return ftp_target(job, progress);
    case archive_place::disc:
        return disc_target(job, progress);
    default:
        return drive_target(progress);
    }
}

// The recorder may write less while the network is busy.
void override_recording(bool on) {
    if (ftp_record_override) {
        log_printf(LOG_DEBUG, on ? "DOWNLOAD: Switching to override profile.\n"
                                 : "DOWNLOAD: Clearing override profile\n");
        const int64_t until = on ? time_current_secs() + int64_t(ftp_record_override_time) : 0;
        set_sysvar("forced_override", std::to_string(until).c_str());
    }
}

int carry_out(const archive_job& job, archive_progress& progress) {
    const auto target = make_target(job, progress);
    int result = target ? target->open() : int(ARCHIVE_NO_DRIVE);
    if (result != ARCHIVE_DONE) {
        return result;
    }
    const int extras = target->send_extras();
    if (job.items.empty() || lacks_medium(extras) || extras == ARCHIVE_ABORTED) {
        return extras;
    }
    const bool is_ftp = job.place == archive_place::ftp;
    if (is_ftp) {
        override_recording(true);
    }
    result = copy_recordings(*target, job, progress);
    if (is_ftp) {
        override_recording(false);
    }
    const bool is_manual = !job.items[0].asked.name.empty(); // only his recordings matter to who asked
    return result || is_manual ? result : extras;
}

void show_ftp_status(uint32_t status) {
    ftp_download_status = status;
    sysvar_changed("ftp_download_status");
}

void archiver::archive(const request_key& request) {
    // Who asks just after an alarm wants its pictures, too; but others may follow it again and again.
    const auto latest = os_clock::now() + std::chrono::seconds(RECORDER_LATE);
    while (request.kind == request_kind::events && os_clock::now() < latest &&
           dbase_awaits_pictures(time_current_secs() - RECORDER_LATE) && running->progress.rest(1)) {
    }
    const archive_job job = make_job(request);
    int result = ARCHIVE_DONE;
    const bool is_ftp = job.place == archive_place::ftp;
    if (is_ftp && !request.is_manual() && ftp_server.get().empty()) {
        log_printf(LOG_DEBUG, "DOWNLOAD: FTP server not specified.\n");
        settle(request, result);
        return;
    }
    const bool has_nothing = job.items.empty() && !ftp_data_options;
    if (request.kind == request_kind::automatic && (has_nothing || !may_go_by_itself())) {
        settle(request, result);
        return;
    }
    ftp_step = 2 * uint32_t(job.place) + 1;
    show_status(job.id, ARCHIVE_RUNS);
    if (is_ftp) {
        show_ftp_status(1);
    } else if (job.place == archive_place::disc) {
        tried_disc = blank_disc();
    }
    const bool is_lost = request.is_manual() && job.items.empty(); // nothing is recorded there any more
    result = is_lost ? int(ARCHIVE_INCOMPLETE) : carry_out(job, running->progress);
    log_printf(LOG_DEBUG, "DOWNLOAD: %s FINISHED!!! Success = %d\n", LOG_NAMES[size_t(job.place)], result);
    if (result == ARCHIVE_NOT_BURNT) {
        tried_disc = blank_disc();
    }
    result = settle(request, result);
    kept_wishes.changed();
    if (is_ftp) {
        ftp_last_action = result == ARCHIVE_DONE ? 2 : 1;
        sysvar_changed("ftp_download_last_action");
        show_ftp_status(result == ARCHIVE_DONE ? 0 : uint32_t(-1));
    }
    show_status(job.id, ARCHIVE_ENDED | uint32_t(result));
    tell(job.place, result);
    ftp_step = 0;
}

// What failed is tried again, unless somebody has stopped it or nothing of it is left. Returns how it ended.
int archiver::settle(const request_key& request, int result) {
    std::lock_guard change(changing);
    result = result != ARCHIVE_DONE && running->progress.aborted ? int(ARCHIVE_ABORTED) : result;
    if (result == ARCHIVE_ABORTED && request.is_manual()) {
        user_events_drop(request.id, request.place);
    }
    const bool has_failed = result != ARCHIVE_DONE && result != ARCHIVE_ABORTED;
    const bool goes_on = has_failed && (!request.is_manual() || !make_job(request).items.empty());
    const bool has_more = result == ARCHIVE_DONE && request.kind == request_kind::automatic &&
                          archives_continuously() && cont_files_to_do > 0;
    std::lock_guard guard(lock);
    const bool is_outdated = std::exchange(running, nullptr)->is_outdated;
    if (result == ARCHIVE_DONE) {
        last_archive = time_current_secs();
    }
    if (goes_on || has_more) { // but what was asked for again meanwhile has its turn at once
        const duration pause = has_more      ? TURN_OF_OTHERS
                               : is_outdated ? duration(0)
                                             : std::chrono::seconds(ftp_poll);
        const attempt next = {os_clock::now() + pause, result};
        waiting.try_emplace(request, next);
        if (lacks_medium(result) && !is_outdated) {
            postpone(request.place, next);
        }
    } else if (request.is_manual()) {
        results.emplace_back(request.id, result);
        if (results.size() > REMEMBERED) {
            results.pop_front();
        }
    }
    return result;
}

// With the lock held. The others would find the same, each after a while.
void archiver::postpone(archive_place place, const attempt& until) {
    for (auto& [request, attempt] : waiting) {
        if (request.place == place) {
            attempt = until;
        }
    }
}

// Once for each reason, and when it works again
void archiver::tell(archive_place place, int result) {
    if (std::exchange(last_told[size_t(place)], result) != result) {
        errlog_printf("Archive to %s: %s", PLACES[size_t(place)],
                      std::ranges::find(RESULTS, result, &result_row::result)->text);
    }
}

// Who waits for the drive will lack what it may hold.
void give_up_missing() {
    for (int place = 0; place < ARCHIVE_PLACES; ++place) {
        for (const user_event& event : user_events_waiting(archive_place(place))) {
            archive_item item;
            item.asked = event;
            if (may_be_away(item)) {
                user_event_goes_on(event, {user_event::LOST});
            }
        }
    }
}

sv_storage schedule() {
    return sv_get([] { return ftp_schedule.load(); },
                  [](uint32_t second) {
                      ftp_schedule = second < 1 ? 60 : second >= DAY ? DAY - 60 : second;
                  });
}

void server_was_set() {
    the_archiver().medium_has_come(archive_place::ftp);
}

sv_storage trigger(archive_place place) {
    return sv_action([place](std::string_view) { archive_trigger(place); });
}

} // namespace

void archiver_init() {
    archive_settings_init();
    create_sysvars<SV_SYSTEM>({
        {"ftp_server", ftp_server, server_was_set},
        {"ftp_srv_port", ftp_srv_port, 21, sv_within(1, 65535), server_was_set},
        {"ftp_username", ftp_username, server_was_set},
        {"ftp_password", ftp_password, SV_NO_ECHO, server_was_set},
        {"ftp_srv_drive", ftp_srv_drive, "/", server_was_set},
        {"ftp_directory", ftp_directory, "dload/events", server_was_set},
        {"ftp_schedule", schedule(), schedule_was_set},
        {"ftp_dload", trigger(archive_place::ftp), SV_NO_STORE},
        {"cd_dload", trigger(archive_place::disc), SV_NO_STORE},
        {"drive_dload", trigger(archive_place::drive), SV_NO_STORE},
        {"arch_waiting", sv_get_text([] { return the_archiver().list_waiting(); }),
         SV_READ_ONLY | SV_NO_STORE},
        {"arch_events_waiting", sv_get(events_waiting), SV_READ_ONLY | SV_NO_STORE},
        {"cont_arch_last_vid", cont_last_video, 0, archive_wake},
        {"cont_arch_force_arch_secs", cont_force_seconds, 600, archive_wake},
    });
}

void archiver_start() {
    schedule_begins();
    user_events_init();
    viewer_provision();
    const auto drive_has_come = [](const fs_mount_info&, bool mounted) {
        if (mounted) {
            the_archiver().medium_has_come(archive_place::drive);
        }
    };
    fs_mount_monitor(drive_has_come, "/UDD*", "*", "*", true);
    partition_begun.listen([](const partition_change&) { archive_wake(); });
    missing_drive_given_up.listen(give_up_missing);
    the_archiver().start();
}

void archive_wake() {
    the_archiver().wake();
}

void archive_trigger(archive_place place) {
    the_archiver().trigger(place);
}

bool archive_is_ready() {
    return the_archiver().is_ready;
}

void archive_request(const std::vector<user_event>& wanted) {
    the_archiver().request(wanted);
}

std::optional<archive_now> archive_running() {
    return the_archiver().now();
}

archive_report archive_report_of(uint32_t id) {
    return the_archiver().report_of(id);
}

bool archive_abort(uint32_t id) {
    return the_archiver().abort(id);
}

bool archive_forget(archive_place place) {
    return the_archiver().forget(place);
}
