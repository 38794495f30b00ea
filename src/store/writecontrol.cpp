#include "store/writecontrol.h"

#include "os/clock.h"
#include "os/log.h"
#include "store/pendingtext.h"
#include "store/rebuild.h"
#include "store/rotation.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstring>

using namespace std::chrono_literals;

namespace {

constexpr auto COMMIT_EVERY = 500ms;
constexpr auto RETRY_AFTER = 500ms;
constexpr auto PATIENCE = 5s;
constexpr auto SLOWEST = 20s;              // that a disk may be without being called broken
constexpr size_t MOST_GATHERED = 64 << 20; // bytes that the disks have yet to take
constexpr int32_t LASTING = 60;            // seconds of failing writes, after which a person is told
constexpr uint32_t NO_OUTPUT = 255;        // number of a layout that nobody shows

void tell_changes(const std::vector<partition_change>& changes) {
    for (const partition_change& change : changes) {
        partition_begun.tell(change);
    }
}

} // namespace

void write_control::start() {
    const std::string number = std::to_string(int(domain));
    committer.start("WRITE_PAR" + number, [this] { return commit_all(); });
    opener.start("OPEN_PAR" + number, [this] { return open_and_close(); });
    opener.run_soon();
}

// Everything that the recorder has written goes to the disk, if there is one that takes it.
void write_control::close() {
    guard held(lock);
    const auto end = os_clock::now() + PATIENCE;
    ending = true;
    leave_current();
    const bool all_written = os_wait_until(changed, held, end, [this] { return full.empty(); });
    done.insert(done.end(), ahead.begin(), ahead.end());
    ahead.clear();
    opener.run_soon();
    if (!os_wait_until(changed, held, end, [this] { return done.empty() && !closing; }) || !all_written) {
        errlog_printf("Recording: %d partitions could not be closed, %d pictures and sounds are lost",
                      int(full.size() + done.size()), uncommitted());
    }
    held.unlock();
    committer.stop();
    opener.stop();
}

// Makes sure that the current partition takes a block of this size and time. Waits where that helps.
write_result write_control::make_room(guard& held, size_t size, size_t text, int32_t time) {
    const auto end = os_clock::now() + (losses.failing_since ? 0s : PATIENCE);
    for (;;) {
        if (!current && !look_ahead) {
            return WRITE_PARTITION_FULL;
        }
        const size_t needed = current && current->is_begun() ? size + text : size;
        if (current && (!current->has_room(needed) || current->clock_has_jumped(time) || is_old(time))) {
            if (!look_ahead) {
                return WRITE_PARTITION_FULL;
            }
            if (!current->is_begun()) {
                return WRITE_FAILED; // longer than a partition
            }
            leave_current();
        }
        if (!current && resumed) {
            take_next(size);
        }
        if (current && gathered() < MOST_GATHERED) {
            if (current->is_begun()) {
                return WRITE_STORED;
            }
            if (current->begin(time)) {
                begin_recording(*current, previous, time);
                return WRITE_STORED;
            }
            leave_current(); // it was protected since it was opened
        } else if (ending || os_clock::now() >= end) {
            return WRITE_FAILED;
        } else {
            changed.wait_until(held, kernel::next_look(end));
        }
    }
}

// Recordings are forgotten by whole partitions: with an age limit each holds a part of that time, unless the
// next one would have to forget something too early. Another unit's clock may be years ahead: that makes
// nothing older.
bool write_control::is_old(int32_t time) const {
    const int32_t now = std::min(time, time_current_secs());
    const age_limits limits = recording_age_limits();
    return look_ahead && current->is_begun() && now - int64_t(current->first_time()) >= limits.partition &&
           !ahead.empty() && ahead.front()->held_nothing_since(now - limits.age);
}

// So that it can be forgotten in time, though nothing more is recorded. While pictures come it stays, also
// when a partition may hold as much as the limit, and when there is none; and whatever another unit's clock
// says.
void write_control::close_old(int32_t now) {
    const age_limits limits = recording_age_limits();
    guard held(lock);
    if (current && current->is_committed() &&
        now - int64_t(current->writer.span().last_time) >=
            std::max(limits.age - limits.partition, limits.age / 2)) {
        leave_current();
    }
}

// Without any, blocks gather in one whose disk is gone: they go on in the next that comes.
void write_control::take_next(size_t size) {
    opener.run_soon();
    if (!ahead.empty()) {
        current = ahead.front();
        ahead.pop_front();
        return;
    }
    const auto waits = std::ranges::find_if(full, [size](const partition_pointer& partition) {
        return partition->is_given_up() && partition->has_room(size);
    });
    if (waits != full.end()) {
        current = *waits;
        full.erase(waits);
    }
}

// What every partition holds from its beginning.
void write_control::begin_recording(open_partition& begun, partition_place before, int32_t time) {
    log_printf(LOG_DEBUG, "FSIMAGEP: writing pic first_entry, partition = %d, start_time = %d\n", begun.file,
               time);
    changes.push_back({before, begun.place(), time});
    opener.run_soon();
    if (vid_partition_size == 0) {
        vid_partition_size = begun.of->config.filesize;
        sysvar_changed("vid_partition_size");
    }
    if (!xml.empty()) {
        begun.writer.set_content(SECTION_XML, xml);
    }
    for (auto& [number, layout] : layouts) {
        layout_header header;
        std::memcpy(&header, layout.data(), sizeof header);
        header.time = time;
        header.ms = 0;
        begun.write(bytes_of(header), std::span(layout).subspan(sizeof header), time);
    }
}

void write_control::leave_current() {
    if (!current) {
        return;
    }
    if (current->is_begun()) {
        previous = current->place();
        full.push_back(current);
        committer.run_soon();
    } else {
        done.push_back(current);
        opener.run_soon();
    }
    current = nullptr;
}

size_t write_control::gathered() const {
    size_t bytes = current ? current->waiting : 0;
    for (const partition_pointer& partition : full) {
        bytes += partition->waiting;
    }
    return bytes;
}

int write_control::uncommitted() const {
    int blocks = 0;
    for (const partition_pointer& partition : full) {
        blocks += partition->writer.uncommitted();
    }
    return blocks;
}

void write_control::count_result(write_result result) {
    const int32_t now = time_current_secs();
    if (result == WRITE_STORED && losses.failing_since != 0) {
        errlog_printf("Recording: goes on in domain %d; %u pictures and sounds were lost since the start",
                      int(domain), losses.blocks);
        losses.failing_since = 0;
        warned = false;
    } else if (result == WRITE_FAILED) {
        refused = true;
        ++losses.blocks;
        if (losses.failing_since == 0) {
            losses.failing_since = now;
            errlog_printf("Recording: nothing can be stored in domain %d", int(domain));
        } else if (!warned && now - losses.failing_since >= LASTING) {
            warned = true;
            set_last_critical_warning("Warning: Recordings can't be stored");
        }
    }
}

int write_control::store(std::span<const uint8_t> header, std::span<const uint8_t> content, int32_t time) {
    const size_t size = header.size() + content.size();
    const size_t text = pending_text(domain);
    guard held(lock);
    const arrival::time_point now = arrival::now();
    waiting_since = is_waiting(now) ? waiting_since : now;
    last_came = now;
    const write_result result = make_room(held, size, text, time);
    count_result(result);
    if (result != WRITE_STORED) {
        return result;
    }
    if (current->write(header, content, time) != 0) {
        return WRITE_FAILED; // no block that the store knows
    }
    current->waiting += whole_sectors(size);
    if (gathered() > MOST_GATHERED / 3) {
        committer.run_soon();
    } else {
        committer.run_within(COMMIT_EVERY);
    }
    return WRITE_STORED;
}

int write_control::store_layout(const layout_header& header, std::span<const uint8_t> content) {
    const int result = store(bytes_of(header), content, header.time);
    std::vector<uint8_t> copy(sizeof header + header.size);
    std::memcpy(copy.data(), &header, sizeof header);
    std::copy_n(content.begin(), header.size, copy.begin() + sizeof header);
    guard held(lock);
    layouts[header.number] = std::move(copy);
    return result;
}

int write_control::store_text() {
    guard held(lock);
    const bool has_block = current && current->is_begun();
    held.unlock();
    if (!has_block) { // a partition has text only beside a block
        const int32_t now = time_current_secs();
        const layout_header none = {LAYOUT_VERSION, NO_OUTPUT, now, 0, 0};
        if (const int result = store(bytes_of(none), {}, now); result != WRITE_STORED) {
            return result;
        }
    }
    held.lock();
    leave_current();
    return WRITE_STORED;
}

int write_control::flush() {
    guard held(lock);
    const int number = ++flushes_wanted;
    committer.run_soon();
    const bool flushed = os_wait_for(changed, held, PATIENCE, [&] { return flushes_done >= number; });
    return flushed ? flush_result : -1;
}

bool write_control::move_on() {
    guard held(lock);
    leave_current();
    return os_wait_for(changed, held, PATIENCE, [this] { return full.empty() && done.empty() && !closing; });
}

// Every partition of this realm is closed and saved, or given up when its drive no longer answers.
void write_control::leave(const realm_pointer& of) {
    guard held(lock);
    if (current && current->of == of) {
        leave_current();
    }
    const auto theirs =
        std::ranges::stable_partition(ahead, [&](const auto& opened) { return opened->of != of; });
    done.insert(done.end(), theirs.begin(), theirs.end());
    ahead.erase(theirs.begin(), theirs.end());
    opener.run_soon();
    partition_list left;
    os_wait_for(changed, held, PATIENCE, [&] {
        left = all_on(of);
        return std::ranges::all_of(left, &open_partition::is_given_up);
    });
    held.unlock();
    for (const partition_pointer& partition : left) {
        partition->writer.abandon();
    }
}

write_control::partition_list write_control::all_on(const realm_pointer& of) const {
    partition_list found = full;
    found.insert(found.end(), done.begin(), done.end());
    found.push_back(closing);
    std::erase_if(found,
                  [&](const partition_pointer& partition) { return !partition || partition->of != of; });
    return found;
}

void write_control::set_xml(const std::string& text) {
    guard held(lock);
    xml = text;
    if (current && current->is_begun()) {
        current->writer.set_content(SECTION_XML, xml);
    }
}

int64_t write_control::space() {
    const int64_t text = int64_t(pending_text(domain));
    guard held(lock);
    return current ? std::max<int64_t>(current->writer.free_space() - text, 0) : 0;
}

partition_place write_control::writing_in(bool before) {
    guard held(lock);
    const partition_place now = current ? current->place() : partition_place();
    return before && previous.realm >= 0 ? previous : now;
}

write_losses write_control::get_losses() {
    guard held(lock);
    return losses;
}

// What came and is lost counts until nothing more is to be stored.
bool write_control::is_waiting(arrival::time_point now) const {
    return waiting_since && (gathered() > 0 || now - last_came < 2 * PATIENCE);
}

// Somebody looks every second: a disk can't be blamed for the time in which the program itself stood still.
bool write_control::is_stuck(arrival::time_point now) {
    guard held(lock);
    const auto since = now - std::exchange(last_look, now);
    if (waiting_since && since > PATIENCE) {
        waiting_since = std::min(*waiting_since + since, now);
    }
    return is_waiting(now) && now - *waiting_since >= (refused ? PATIENCE : SLOWEST);
}

soon_task::duration write_control::commit_all() {
    guard held(lock);
    partition_list open = full;
    if (current && current->is_begun()) {
        open.push_back(current);
    }
    const int flushes = flushes_wanted;
    const bool with_index = flushes != flushes_done;
    held.unlock();
    bool all = true;
    for (const partition_pointer& partition : open) {
        all = commit(partition, with_index) && all;
    }
    held.lock();
    flushes_done = flushes;
    flush_result = all ? 0 : -1;
    changed.notify_all();
    return all ? soon_task::DONE : COMMIT_EVERY;
}

bool write_control::commit(const partition_pointer& partition, bool with_index) {
    if (os_clock::now() < partition->next_try) {
        return false;
    }
    guard held(lock);
    const size_t waiting = partition->waiting;
    held.unlock();
    if (!partition->commit(with_index)) {
        partition->next_try = os_clock::now() + RETRY_AFTER;
        held.lock();
        refused = true;
        held.unlock();
        if (partition->has_failed()) {
            replace(partition);
        }
        return false;
    }
    held.lock();
    const uint32_t pictures = partition->take_stored();
    losses.stored += pictures;
    if (partition->is_announced() && (waiting > 0 || pictures > 0)) { // else nobody would find it
        refused = false;
        waiting_since.reset();
    }
    partition->waiting -= waiting;
    const auto left = std::ranges::find(full, partition);
    if (left != full.end() && partition->writer.uncommitted() == 0) {
        done.push_back(partition);
        full.erase(left);
        opener.run_soon();
    }
    changed.notify_all();
    return true;
}

// What could not be written goes on in another partition, as soon as there is one.
void write_control::replace(const partition_pointer& failed) {
    guard held(lock);
    if (!failed->is_given_up()) {
        failed->give_up();
        changed.notify_all();
        partition_list returned = std::exchange(ahead, {}); // they may fail like it: others are chosen now
        held.unlock();
        returned.clear();
        held.lock();
    }
    opener.run_soon();
    if (ahead.empty()) {
        return;
    }
    const partition_pointer next = ahead.front();
    ahead.pop_front();
    if (!next->begin(failed->last_time())) {
        done.push_back(next);
        return;
    }
    begin_recording(*next, failed->place(), failed->last_time());
    if (next->writer.take_uncommitted(failed->writer) != 0) {
        full.push_back(next); // the rest goes into yet another one
        return;
    }
    next->waiting = std::exchange(failed->waiting, 0);
    if (failed == current) {
        current = next;
    } else {
        std::ranges::replace(full, failed, next);
    }
    done.push_back(failed);
}

soon_task::duration write_control::open_and_close() {
    if (!resumed) {
        realm_pointer of;
        int file;
        const bool goes_on = look_ahead && take_newest_partition(domain, of, file);
        partition_pointer newest = goes_on ? open_partition::recover(of, file) : nullptr;
        if (newest && !newest->writer.may_grow()) {
            if (!newest->close()) {
                close_later(newest);
            }
            newest = nullptr;
        }
        guard held(lock);
        current = newest;
        resumed = true;
        changed.notify_all();
    }
    const bool enough = open_ahead();
    while (close_next()) {
    }
    guard held(lock);
    const bool closed = done.empty();
    const std::vector<partition_change> told = std::exchange(changes, {});
    held.unlock();
    tell_changes(told);
    return enough && closed ? soon_task::DONE : RETRY_AFTER;
}

// As many as the settings want. False when there are no more.
bool write_control::open_ahead() {
    const size_t wanted = size_t(std::clamp<int32_t>(write_par_lahead, 1, 10));
    guard held(lock);
    while (look_ahead && (!ending || !full.empty()) && ahead.size() < wanted) {
        held.unlock();
        const partition_pointer next = open_partition::next(domain);
        held.lock();
        if (!next) {
            return !ahead.empty();
        }
        ahead.push_back(next);
        changed.notify_all();
    }
    return true;
}

// With the text that came meanwhile. False when there is nothing to close now.
bool write_control::close_next() {
    guard held(lock);
    if (done.empty()) {
        return false;
    }
    closing = done.front();
    done.pop_front();
    held.unlock();
    const bool closed = close(*closing);
    held.lock();
    partition_pointer last = std::exchange(closing, nullptr);
    if (!closed && !last->has_failed()) {
        done.push_back(std::move(last)); // later again
    } else if (!closed) {
        close_later(std::move(last));
    }
    changed.notify_all();
    held.unlock(); // its file is closed without the lock
    return closed;
}

bool write_control::close(open_partition& partition) {
    const store_text_hook hook = get_text_hook();
    if (!partition.took_text && partition.is_committed() && pending_text(domain) > 0) {
        partition.took_text = true;
        partition.has_text = partition.writer.set_content(SECTION_TEXT, hook.block(domain)) == 0;
    }
    const bool closed = partition.close();
    if (!closed && partition.has_failed()) {
        partition.writer.set_content(SECTION_TEXT, ""); // another one will have it
    }
    if (partition.took_text && (closed || partition.has_failed()) && hook.done) {
        hook.done(domain, closed && partition.has_text);
    }
    return closed;
}
