#include "store/openpartition.h"

#include "base/errors.h"
#include "disks/drivemgr.h"
#include "fs/fileapi.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "store/realmbuild.h"
#include "store/rotation.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr int64_t AVOID_MS =
    600'000; // what could not be written is tried again when its turn comes after this
constexpr int64_t ASK_AGAIN_MS = 5'000; // a disk that takes no writes
constexpr int MAX_FAULTS = 3;
constexpr int64_t RETRY_MS = 60'000; // to read one
constexpr int32_t SAME_START = 300;  // seconds: pictures from before an alarm come later than others
constexpr int64_t JUMP_MS = 5'000;
constexpr int32_t LONG_PAUSE = 3600; // seconds without a recording, after which another partition begins
constexpr int MAX_ATTEMPTS = 16;     // to open one, before others get their turn
constexpr int64_t RESERVE = 10240 + 512;

// What the unit's clock is ahead of a clock that nobody sets
int64_t clock_offset() {
    return timerfn_clock() - int64_t(timerfn_now64());
}

bool is_gone(int error) {
    return error == sys::enxio || error == sys::eacces || error == sys::enodev;
}

// The first pictures may be lost. Others had waited for a disk that was away, and are older than the start.
bool is_same_recording(const partition_span& found, const partition_record& known) {
    return found.last_time >= known.start_time - SAME_START &&
           found.first_time <= std::max(known.start_time, known.end_time) + SAME_START;
}

} // namespace

open_partition::open_partition(realm_pointer from, int number) : of(std::move(from)), file(number) {
    drive_mgr_keep_awake(of->phys_drive, true);
}

open_partition::~open_partition() {
    return_partition(of, file);
    drive_mgr_keep_awake(of->phys_drive, false);
}

std::shared_ptr<open_partition> open_partition::at(const realm_pointer& from, int number) {
    std::shared_ptr<open_partition> taken(new open_partition(from, number));
    const std::string path = partition_path(from->path, number);
    if (taken->writer.open(path) != 0) {
        avoid_partition(from, number, AVOID_MS);
        if (fs_get_write_error(path.c_str()) != 0) { // all others there would fail, too
            std::lock_guard guard(store_lock);
            from->closed_until = int64_t(timerfn_now64()) + ASK_AGAIN_MS;
        }
        return nullptr;
    }
    const int domain = int(from->config.record_domain);
    log_printf(LOG_DEBUG, "FSIMAGE: next write file %s (%d/%d)\n", path.c_str(), domain, domain);
    return taken;
}

std::shared_ptr<open_partition> open_partition::next(domain_number domain) {
    realm_pointer of;
    int file;
    for (int attempt = 0; attempt < MAX_ATTEMPTS && find_next_write_file(domain, of, file); ++attempt) {
        if (std::shared_ptr<open_partition> taken = at(of, file)) {
            return taken;
        }
    }
    return nullptr;
}

std::shared_ptr<open_partition> open_partition::recover(const realm_pointer& from, int number) {
    std::shared_ptr<open_partition> taken(new open_partition(from, number));
    log_printf(LOG_DEBUG, "FSIMAGEP: fs_rebuild_index, realm %d file %d, domain %d\n", from->number, number,
               int(from->config.record_domain));
    int known = 0; // entries of an index that was durable
    {
        std::lock_guard guard(store_lock);
        const partition_state* state = partition_of(from, number);
        known = state ? state->record.entries : 0;
    }
    const int error =
        taken->writer.recover(partition_path(from->path, number), known) == 0 ? 0 : sys::error();
    const bool is_known = error == 0 || error == sys::eexist || error == sys::enoent;
    const partition_span span = taken->writer.span();
    {
        std::lock_guard guard(store_lock);
        partition_state* state = partition_of(from, number);
        if (!state) {
            return nullptr;
        }
        if (!is_known) {
            state->avoid_until = int64_t(timerfn_now64()) + RETRY_MS;
            state->unread = false;
            return nullptr;
        }
        if (span.entries == 0 && state->record.entries > 0) { // its index was durable: this is damage
            state->avoid_until = int64_t(timerfn_now64()) + RETRY_MS;
            state->unread = false;
            return nullptr;
        }
        if (span.entries == 0 || !is_same_recording(span, state->record)) {
            *state = {}; // the unit stopped between taking the partition and writing into it
            state->record.busy = 1;
            state->saved = false;
            return nullptr;
        }
        taken->before = *state;
    }
    taken->publish(span, error != 0);
    taken->begun = taken->committed = taken->resumed = true;
    taken->oldest = span.first_time;
    taken->newest = span.last_time;
    taken->clock = clock_offset();
    return error == 0 ? taken : nullptr;
}

bool open_partition::has_room(size_t stored) const {
    return writer.free_space() - RESERVE >= int64_t(stored);
}

bool open_partition::begin(int32_t time) {
    begun = begun || begin_partition(of, file, time, before);
    if (begun && before.order == 0) {
        writer.reserve_index();
    }
    oldest = newest = begun ? time : 0;
    clock = clock_offset();
    return begun;
}

bool open_partition::held_nothing_since(int32_t time) const {
    std::lock_guard guard(store_lock);
    const partition_state* const state = partition_of(of, file);
    return state && (state->order == 0 || state->record.end_time < time);
}

// Blocks from before the jump may still be on their way.
bool open_partition::clock_has_jumped(int32_t time) const {
    if (!begun) {
        return false;
    }
    if (resumed && (time < newest - JUMP_MS / 1000 || time > newest + LONG_PAUSE)) {
        return true;
    }
    const int64_t jump = clock_offset() - clock;
    const int64_t age = timerfn_clock() - int64_t(time) * 1000;
    return std::abs(jump) > JUMP_MS && std::abs(age) < std::abs(age - jump);
}

int open_partition::write(std::span<const uint8_t> header, std::span<const uint8_t> content, int32_t time) {
    const size_t size = header.size() + content.size();
    if (writer.write_data(header, content, of->config.buffered_write ? size : whole_sectors(size)) < 0) {
        return -1;
    }
    resumed = false;
    newest = time;
    return 0;
}

void open_partition::publish(const partition_span& span, bool complete) {
    const int64_t room = writer.free_space();
    std::lock_guard guard(store_lock);
    if (partition_state* state = partition_of(of, file)) {
        state->take(span);
        state->saved = state->saved && state->complete == complete;
        state->complete = complete;
        of->last_write = int(of->config.filesize - room);
    }
}

bool open_partition::commit(bool with_index) {
    if (!announced) {
        announced = save_realm(of);
    }
    if ((with_index ? writer.flush() : writer.commit()) != 0) {
        count_fault();
        return false;
    }
    faults = 0;
    if (writer.span().entries == 0) {
        return true; // what was in it before still is
    }
    publish(writer.span(), false);
    if (!committed) {
        committed = true;
        report_reuse(of, file, before.record);
    }
    return true;
}

// Without a line in the control file nobody would look for them.
uint32_t open_partition::take_stored() {
    const uint32_t pictures = announced ? writer.pictures() : counted;
    return pictures - std::exchange(counted, pictures);
}

void open_partition::count_fault() {
    host_is_full = sys::error() == sys::enospc;
    faults = host_is_full || is_gone(sys::error()) ? MAX_FAULTS : faults + 1;
    faulty = true;
}

bool open_partition::has_failed() const {
    return faults >= (of->failures >= MAX_FAULTS ? 1 : MAX_FAULTS);
}

void open_partition::give_up() {
    log_printf(LOG_DEBUG,
               "FSIMAGEP: >>>>> (write_pic) max faulty writes reached (%d) for current partition. <<<<<\n",
               faults);
    const int64_t until = int64_t(timerfn_now64()) + AVOID_MS;
    std::lock_guard guard(store_lock);
    if (host_is_full) { // there is room only where something was written before, as in this one
        if (of->avoid_new_until <= int64_t(timerfn_now64())) {
            errlog_printf("Recording: the disk of this machine is full, the oldest recordings make room");
        }
        of->avoid_new_until = until;
        of->lacks_room = true;
    } else if (++of->failures >= MAX_FAULTS) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Detected failure of realm %d on path %s\n", of->number,
                   of->path.c_str());
        of->avoid_until = until;
    }
    given_up = true;
    restore();
    partition_state* const state = partition_of(of, file);
    if (state && !(host_is_full && committed)) {
        state->avoid_until = until;
    }
}

// What it held before is found again, unless something new is in it.
void open_partition::restore() {
    partition_state* state = begun && !committed ? partition_of(of, file) : nullptr;
    if (state) {
        before.avoid_until = std::max(before.avoid_until, state->avoid_until);
        *state = before;
        state->record.busy = 1;
        state->saved = false;
    }
}

bool open_partition::close() {
    if (!committed) {
        std::lock_guard guard(store_lock);
        restore();
        return true;
    }
    const partition_span span = writer.span();
    if (writer.close() != 0) {
        count_fault();
        return false;
    }
    publish(span, true);
    save_realm(of);
    if (!faulty) {
        std::lock_guard guard(store_lock);
        const bool has_new = std::ranges::count(of->partitions, 0u, &partition_state::order) > 0;
        const bool took_room = before.order == 0 && of->avoid_new_until <= int64_t(timerfn_now64());
        of->lacks_room = of->lacks_room && has_new && !took_room; // nor is that one which had its room before
    }
    if (!faulty && of->failures.exchange(0) >= MAX_FAULTS) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Detected recovery of realm %d on path %s\n", of->number,
                   of->path.c_str());
        std::lock_guard guard(store_lock);
        of->avoid_until = 0;
    }
    return true;
}
