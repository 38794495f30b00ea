#include "logs/eventbase.h"

#include "hub/hooks.h"
#include "hub/semaphores.h"
#include "hub/sysvar.h"
#include "logs/errlog.h"
#include "logs/eventpipe.h"
#include "os/log.h"
#include "os/task.h"
#include "unit/eventlog.h"
#include "unit/rtcvar.h"
#include "unit/unitclock.h"

#include <mutex>

notice<const event_entry&> event_told("event told");

namespace {

using namespace std::chrono_literals;

constexpr soon_task::duration GATHERING = 50ms;
constexpr soon_task::duration BETWEEN_SYNCS = 900ms;
constexpr const char* USUAL_FILE = "dbase/alarm.dbf";

event_ring events;
soon_task saver;

sv_text<32> dbase_file(USUAL_FILE);
std::atomic<int32_t> dbase_max = 100;
std::atomic<int32_t> reset_time;

void tell_changes() {
    sysvar_changed("dbase_next");
    sysvar_changed("dbase_total");
    saver.run_within(GATHERING);
}

// Only when it has changed: what somebody has set in between is meant for the next start.
void show_capacity() {
    static int shown = 0;
    const int capacity = events.capacity();
    if (std::exchange(shown, capacity) != capacity) {
        dbase_max = capacity;
        sysvar_changed("dbase_max");
    }
}

// An alarm that lasted when the last run ended has no end yet.
void end_alarms_of_last_run() {
    std::vector<event_record> unfinished;
    events.visit([&](const event_record& event) {
        const event_entry& entry = event.entry;
        if (entry.type & (EVENT_ZONE | EVENT_MOTION) && entry.after == 0 && !(entry.status & EVENT_CLOSED)) {
            unfinished.push_back(event);
        }
        return true;
    });
    for (const event_record& event : unfinished) {
        event_entry end = {};
        end.after = uint32_t(std::max(last_halt_time() - event.entry.time, 1));
        end.status = EVENT_CLOSED;
        events.update(event.id, end, false);
    }
}

bool open_events() {
    if (events.is_open()) {
        return true;
    }
    const std::string file = dbase_file.get();
    if (!events.open("/dbasedrive/" + (file.empty() ? USUAL_FILE : file),
                     uint32_t(std::max(dbase_max.load(), 0)))) {
        return false;
    }
    end_alarms_of_last_run();
    event_pipe_start();
    return true;
}

// Says once what is wrong, and when it is well again.
void tell_state(bool works) {
    static bool failing = false;
    if (std::exchange(failing, !works) == works) {
        errlog_printf(works ? "System-Status : Event database saved again"
                            : "System-Error : Event database can't be saved");
    }
}

// While one of the owner's programs reads the file, nothing is written into it.
std::mutex file_lock;

soon_task::duration save_events() {
    const std::unique_lock file(file_lock, std::try_to_lock);
    if (!file) {
        return BETWEEN_SYNCS;
    }
    static growing_pause pause(1s, 60s);
    static auto synced = std::chrono::steady_clock::now() - BETWEEN_SYNCS;
    const bool saved = open_events() && events.save();
    tell_state(saved);
    if (!saved) {
        return pause.after_failure();
    }
    pause.reset();
    show_capacity();
    const auto now = std::chrono::steady_clock::now();
    if (events.is_durable()) {
        return soon_task::DONE;
    }
    if (now < synced + BETWEEN_SYNCS) {
        return std::chrono::ceil<soon_task::duration>(synced + BETWEEN_SYNCS - now);
    }
    synced = now;
    return events.sync() ? soon_task::DONE : pause.after_failure();
}

void reset_database(uint32_t value) {
    log_printf(LOG_DEBUG, "DATABASE2: reset_database, %u\n", value);
    if (value == 0 && events.is_open()) {
        const event_stamp now = event_stamp_now();
        events.reset(now);
        reset_time = now.seconds;
        rtcvar_set_dbase_reset_time(now.seconds);
        tell_changes();
    }
}

void stop() {
    saver.stop();
    if (events.is_open()) {
        events.save();
        events.sync();
    }
}

} // namespace

void dbase_sysvars_init() {
    reset_time = rtcvar_get_dbase_reset_time();
    create_sysvars<SV_DBASE>({
        {"dbase_file", dbase_file},
        {"dbase_max", dbase_max, sv_within(0, LARGEST_EVENT_FILE).cut()},
        {"dbase_next", sv_get([] { return uint32_t(events.last_id()); }), SV_NO_STORE},
        {"dbase_reset", sv_get([] { return uint32_t(reset_time.load()); }, reset_database), SV_NO_STORE},
        {"dbase_total", sv_get([] { return uint32_t(events.count()); }), SV_NO_STORE},
    });
}

void dbase_init() {
    save_events();
    saver.start("DATABASE", save_events);
    saver.run_soon();
    stop_hook_add("event database", stop);
    bas_register_semaphore(
        "DBASE", [](uintptr_t) { return file_lock.try_lock(); }, [](uintptr_t) { file_lock.unlock(); }, 0);
}

int64_t dbase_new_entry() {
    const int64_t id = events.add(event_stamp_now());
    if (id) {
        tell_changes();
    }
    return id;
}

int dbase_write_entry(int64_t id, const event_entry& entry, bool update_times) {
    if (!events.update(id, entry, update_times)) {
        return -1;
    }
    saver.run_within(GATHERING);
    event_record event;
    if (events.find(id, event_search::exact, event)) {
        event_told.tell(event.entry);
    }
    return 0;
}

int64_t dbase_add_entry(const event_entry& entry, bool update_times) {
    const int64_t id = dbase_new_entry();
    return id && dbase_write_entry(id, entry, update_times) == 0 ? id : 0;
}

int dbase_add_store_event(std::string_view text, uint32_t type) {
    event_entry entry = {};
    entry.camera = 1;
    text.copy(entry.text, sizeof entry.text);
    entry.type = type;
    entry.after = 1;
    entry.status = EVENT_CLOSED;
    const bool added = dbase_add_entry(entry) != 0;
    log_printf(LOG_DEBUG, "FSIMAGEP: %s database entry (%s)\n", added ? "Added" : "Failed",
               std::string(text).c_str());
    return added ? 0 : -1;
}

int64_t dbase_read_entry(int64_t id, event_record& event, event_search mode) {
    return events.find(id, mode, event) ? event.id : 0;
}

int64_t dbase_read_by_time(event_stamp time, event_record& event, event_search mode) {
    return events.find_by_time(time, mode, event) ? event.id : 0;
}

void dbase_visit(const std::function<bool(const event_record&)>& visitor) {
    events.visit(visitor);
}

int dbase_expire_range(int32_t from, int32_t to) {
    const int expired = events.expire(from, to);
    if (expired) {
        tell_changes();
    }
    return expired;
}

void dbase_clean_up() {
    events.clean_up();
    saver.run_soon();
}
