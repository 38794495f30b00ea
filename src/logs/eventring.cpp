#include "logs/eventring.h"

#include "base/text.h"
#include "fs/fileapi.h"
#include "os/log.h"
#include "unit/eeprom.h"

#include <algorithm>

namespace {

constexpr size_t COPIED_AT_ONCE = 512;
constexpr uint32_t LARGEST_STEP = 40960;

// Whoever lists events puts each on a line.
void take_text(auto& field, const auto& text) {
    if (text[0]) {
        std::ranges::replace_copy_if(
            text, field, [](char c) { return c && is_control(c); }, ' ');
    }
}

void apply(event_entry& event, const event_entry& entry, bool with_times) {
    const auto take = [](auto& field, const auto& value) { field = value ? value : field; };
    if (with_times) {
        event.time = entry.time;
        event.utc_offset = entry.utc_offset;
    }
    take(event.camera, entry.camera);
    take_text(event.text, entry.text);
    take_text(event.text2, entry.text2);
    take(event.sub_number, entry.sub_number);
    take(event.type, entry.type);
    take(event.after, entry.after);
    take(event.before, entry.before);
    take(event.archived, entry.archived);
    event.status = entry.status                    ? entry.status
                   : event.status == EVENT_PENDING ? uint32_t(EVENT_INITIALISED)
                                                   : event.status;
    if (entry.archived && entry.archived != ARCHIVE_WANTED) {
        event.status |= EVENT_ARCHIVED;
    }
}

int64_t id_of(const event_slot& event) {
    return event.record.id;
}

bool has_slot(const event_slot& event) {
    return event.slot != 0;
}

// With fewer free slots the file grows.
int spare_slots(uint32_t size) {
    return int(std::max<uint32_t>(size / 128, 32));
}

uint32_t slot_in_ring(uint32_t size, uint32_t first, size_t place) {
    return uint32_t(FIRST_SLOT + (first - FIRST_SLOT + place) % (size - FIRST_SLOT));
}

bool exists(const std::string& path) {
    sys::file_status status;
    return sys::stat(path.c_str(), &status) == 0;
}

// The new file's name, until it takes the place of the old one
std::string new_name(const std::string& path) {
    return path + "_NEW";
}

// Also after an interruption, when there is only the new one. A file that is there keeps its place.
bool put_in_place(const std::string& path) {
    return sys::rename(new_name(path).c_str(), path.c_str()) == 0;
}

bool replace_file(const std::string& path, bool keep_old) {
    if (keep_old && exists(path)) {
        const std::string old = path + "_OLD";
        log_printf(LOG_DEBUG, "DATABASE2: %s stays as %s\n", path.c_str(), old.c_str());
        sys::unlink(old.c_str());
        sys::rename(path.c_str(), old.c_str());
    } else {
        sys::unlink(path.c_str());
    }
    return put_in_place(path);
}

} // namespace

// Opening

bool event_ring::open(const std::string& file_path, uint32_t records) {
    path = file_path;
    put_in_place(path);
    event_file_content content = read_event_file(path);
    if (content.state == event_file_state::unreadable ||
        (content.state == event_file_state::missing && fs_mktree(path.c_str()) != 0)) {
        return false;
    }
    std::lock_guard guard(lock);
    least = std::clamp((records + 3) / 4 * 4, LEAST_EVENT_FILE, LARGEST_EVENT_FILE);
    size = content.events.empty() ? least : content.size;
    untidy = content.state == event_file_state::untidy || size < least;
    outdated = content.state > event_file_state::untidy;
    keep_old = content.state == event_file_state::older || content.state == event_file_state::empty;
    history = content.history;
    events = {content.events.begin(), content.events.end()};
    if (events.empty()) {
        const event_stamp now = event_stamp_now();
        history.created = now;
        history.counter = first_event_counter(now.seconds);
        start_anew(now, "Database Init");
        first_slot = size / 2;
    }
    latest_slot = events.back().slot;
    outdated = outdated || !file.open(path);
    log_printf(LOG_DEBUG, "DATABASE2: %s, %zu events, %u records%s\n", path.c_str(), events.size(), size,
               outdated ? ", to be written anew" : "");
    return true;
}

// The only event for now. The caller holds the lock.
void event_ring::start_anew(event_stamp now, const char* text) {
    event_slot only;
    only.record.id = ++history.counter;
    only.record.created = now;
    event_entry& entry = only.record.entry;
    entry.time = now.seconds;
    entry.utc_offset = now.utc_offset();
    set_field(entry.text, text);
    entry.type = EVENT_SYSTEM;
    entry.after = 1;
    entry.status = EVENT_CLOSED;
    events = {only};
    changed.clear();
    deleted.clear();
    history.expired = 0;
    outdated = true;
}

bool event_ring::is_open() const {
    std::lock_guard guard(lock);
    return !events.empty();
}

// Adding and changing

int64_t event_ring::add(event_stamp now) {
    std::lock_guard guard(lock);
    if (events.empty()) {
        return 0;
    }
    event_slot event;
    event.record.id = ++history.counter;
    event.record.created = now;
    event.record.entry.time = now.seconds;
    event.record.entry.utc_offset = now.utc_offset();
    event.record.entry.status = EVENT_PENDING;
    events.push_back(event);
    if (events.size() > LARGEST_EVENT_FILE - FIRST_SLOT) {
        events.pop_front();
    }
    changed.push_back(event.record.id);
    return event.record.id;
}

bool event_ring::update(int64_t id, const event_entry& entry, bool with_times) {
    std::lock_guard guard(lock);
    const auto event = place_of(widened(id));
    if (event == events.end()) {
        return false;
    }
    apply(event->record.entry, entry, with_times);
    changed.push_back(event->record.id);
    return true;
}

int event_ring::expire(int32_t from, int32_t to) {
    std::lock_guard guard(lock);
    const int64_t latest = events.empty() ? 0 : events.back().record.id;
    return int(std::erase_if(events, [&](const event_slot& event) {
        const event_entry& entry = event.record.entry;
        const int64_t first = int64_t(entry.time) - entry.before;
        const int64_t last = int64_t(entry.time) + entry.after;
        if (first < from || last >= to || event.record.id == latest) {
            return false;
        }
        if (event.slot) {
            deleted.push_back(event.slot);
        }
        history.expired = std::max(history.expired, event.record.id);
        return true;
    }));
}

void event_ring::reset(event_stamp now) {
    std::lock_guard guard(lock);
    history.reset = now;
    ++history.resets;
    start_anew(now, "Database Reset");
}

// Finding

std::deque<event_slot>::iterator event_ring::place_of(int64_t id) {
    const auto place = std::ranges::lower_bound(events, id, {}, id_of);
    return place != events.end() && place->record.id == id ? place : events.end();
}

int64_t event_ring::widened(int64_t id) const {
    const int64_t high = id >> 32;
    if (id == 0 || (high != 0 && high != -1)) {
        return id;
    }
    const auto low = uint32_t(id);
    const int64_t wrapped = low > uint32_t(history.counter) ? 1 : 0;
    return ((history.counter >> 32) - wrapped) << 32 | low;
}

bool event_ring::find(int64_t id, event_search mode, event_record& found) const {
    std::lock_guard guard(lock);
    const int64_t key = widened(id);
    auto place = mode == event_search::next ? std::ranges::upper_bound(events, key, {}, id_of)
                                            : std::ranges::lower_bound(events, key, {}, id_of);
    if (mode == event_search::previous) {
        place = place == events.begin() ? events.end() : place - 1;
    }
    if (place == events.end() || (mode == event_search::exact && id_of(*place) != key)) {
        return false;
    }
    found = place->record;
    return true;
}

// The clock may have been set back between two events: the nearest one is looked for among all.
bool event_ring::find_by_time(event_stamp time, event_search mode, event_record& found) const {
    const auto moment = [](event_stamp stamp) { return int64_t(stamp.seconds) * 1000 + stamp.ms(); };
    const event_slot* best = nullptr;
    int64_t nearest = INT64_MAX;
    std::lock_guard guard(lock);
    for (const event_slot& event : events) {
        const int64_t ahead = moment(event.record.created) - moment(time);
        const bool fits = mode == event_search::exact  ? ahead == 0
                          : mode == event_search::next ? ahead > 0
                          : mode == event_search::from ? ahead >= 0
                                                       : ahead < 0;
        const int64_t distance = std::abs(ahead);
        if (fits && (distance < nearest || (distance == nearest && mode == event_search::previous))) {
            best = &event;
            nearest = distance;
        }
    }
    if (best) {
        found = best->record;
    }
    return best;
}

void event_ring::visit(const std::function<bool(const event_record&)>& visitor) const {
    std::lock_guard guard(lock);
    for (auto event = events.begin(); event != events.end() && visitor(event->record); ++event) {
    }
}

int64_t event_ring::last_id() const {
    std::lock_guard guard(lock);
    return history.counter;
}

int event_ring::count() const {
    std::lock_guard guard(lock);
    return int(events.size());
}

int event_ring::capacity() const {
    std::lock_guard guard(lock);
    return int(size - FIRST_SLOT);
}

void event_ring::clean_up() {
    std::lock_guard guard(lock);
    cramped = false;
    untidy = untidy || used_slots() > events.size();
}

// Saving

uint32_t event_ring::used_slots() const {
    const auto oldest = std::ranges::find_if(events, has_slot);
    return oldest == events.end() ? 0 : ring_distance(size, oldest->slot, latest_slot) + 1;
}

// Below 0 when not all new events have room.
int event_ring::free_slots() const {
    const auto waiting = std::find_if(events.rbegin(), events.rend(), has_slot) - events.rbegin();
    return int(size - FIRST_SLOT - used_slots()) - int(waiting);
}

// The size of a file that is to take the place of today's; 0 when today's is good.
uint32_t event_ring::size_to_rewrite() const {
    if (!outdated && (cramped || (!untidy && free_slots() >= spare_slots(size)))) {
        return 0;
    }
    const auto is_tight = [&](uint32_t records) { return events.size() > (records - FIRST_SLOT) / 4 * 3; };
    const uint32_t largest = cramped ? size : LARGEST_EVENT_FILE;
    uint32_t wanted = std::max(size, std::min(least, largest));
    while (is_tight(wanted) && wanted < largest) {
        wanted = std::min(wanted + std::min(wanted, LARGEST_STEP), LARGEST_EVENT_FILE);
    }
    return outdated || untidy || wanted > size || !is_tight(size) ? wanted : 0;
}

bool event_ring::save() {
    uint32_t new_size;
    bool goes_on; // today's file
    bool may_drop;
    {
        std::lock_guard guard(lock);
        new_size = size_to_rewrite();
        while (new_size != 0 && events.size() > new_size - FIRST_SLOT) {
            events.pop_front();
        }
        goes_on = !outdated;
        may_drop = new_size == 0 && free_slots() < spare_slots(size);
        if (new_size == 0 && changed.empty() && deleted.empty()) {
            return true;
        }
    }
    if (goes_on && !write_changes(may_drop)) {
        return false;
    }
    if (new_size == 0 || rewrite(new_size)) {
        return true;
    }
    {
        std::lock_guard guard(lock);
        cramped = true;
    }
    return goes_on && save();
}

bool event_ring::sync() {
    if (!unsynced) {
        return true;
    }
    unsynced = !file.sync();
    return !unsynced;
}

bool event_ring::rewrite(uint32_t new_size) {
    const bool was_outdated = set_outdated(false);
    event_file next;
    std::vector<int64_t> copied;
    if (!copy_events(next, new_size, copied)) {
        log_printf(LOG_DEBUG, "DATABASE2: extend_grow_file, database %s failed extend to %u records\n",
                   path.c_str(), new_size);
        next.close();
        sys::unlink(new_name(path).c_str());
        if (was_outdated) {
            set_outdated(true);
        }
        return false;
    }
    take_over(next, copied);
    next.close();
    if (write_changes(false) && file.sync() && file.close() && replace_file(path, keep_old) &&
        file.open(path)) {
        std::lock_guard guard(lock);
        untidy = false;
        cramped = false;
        keep_old = false;
        first_slot = FIRST_SLOT;
        return true;
    }
    set_outdated(true);
    return false;
}

bool event_ring::copy_events(event_file& next, uint32_t new_size, std::vector<int64_t>& copied) {
    put_in_place(path); // what an attempt before this one left without its name
    if (!next.create(new_name(path), new_size)) {
        return false;
    }
    std::vector<event_slot> piece;
    do {
        piece.clear();
        std::unique_lock guard(lock);
        auto event =
            copied.empty() ? events.begin() : std::ranges::upper_bound(events, copied.back(), {}, id_of);
        for (;
             event != events.end() && piece.size() < COPIED_AT_ONCE && copied.size() < new_size - FIRST_SLOT;
             ++event) {
            piece.push_back({event->record, slot_in_ring(new_size, first_slot, copied.size())});
            copied.push_back(event->record.id);
        }
        guard.unlock();
        if (!next.write(piece)) {
            return false;
        }
    } while (!piece.empty());
    return true;
}

// From here on changes go into the new file. Those made since an event was copied still wait for it.
void event_ring::take_over(event_file& next, const std::vector<int64_t>& copied) {
    std::lock_guard guard(lock);
    std::swap(file, next);
    size = file.size();
    history.expired = 0;
    deleted.clear();
    auto event = events.begin();
    for (size_t i = 0; i < copied.size(); ++i) {
        latest_slot = slot_in_ring(size, first_slot, i);
        if (event != events.end() && event->record.id == copied[i]) {
            event->slot = latest_slot;
            ++event;
        } else if (event != events.begin()) {
            deleted.push_back(latest_slot);
        }
    }
    for (; event != events.end(); ++event) {
        event->slot = 0;
        changed.push_back(event->record.id);
    }
}

// What finds no slot waits, unless the oldest events may be dropped for it.
bool event_ring::write_changes(bool may_drop) {
    std::vector<event_slot> written;
    std::vector<uint32_t> marked;
    event_history told;
    event_slot first;
    event_slot latest;
    uint32_t count;
    {
        std::lock_guard guard(lock);
        std::ranges::sort(changed);
        changed.erase(std::unique(changed.begin(), changed.end()), changed.end());
        for (const int64_t id : std::exchange(changed, {})) {
            const auto event = place_of(id);
            if (event == events.end()) {
                continue;
            }
            event->slot = event->slot ? event->slot : take_slot(may_drop);
            if (event->slot) {
                written.push_back(*event);
            } else {
                changed.push_back(id);
            }
        }
        marked = std::exchange(deleted, {});
        told = history;
        first = events.front();
        const auto last = std::find_if(events.rbegin(), events.rend(), has_slot);
        latest = last == events.rend() ? events.back() : *last;
        count = uint32_t(events.size());
    }
    unsynced = true;
    const bool done =
        file.write(written) && file.mark_deleted(marked) && file.write_headers(told, first, latest, count);
    if (!done) {
        log_printf(LOG_DEBUG, "DATABASE2: %s can't be written\n", path.c_str());
        set_outdated(true);
        keep_old = true; // another disk may have come in its place
    }
    return done;
}

// The next slot of the ring, or 0 when the oldest event lies there and may not be dropped.
uint32_t event_ring::take_slot(bool may_drop) {
    const uint32_t slot = next_slot(size, latest_slot);
    if (events.front().slot == slot) {
        if (!may_drop) {
            return 0;
        }
        events.pop_front();
    }
    return latest_slot = slot;
}

bool event_ring::set_outdated(bool now) {
    std::lock_guard guard(lock);
    return std::exchange(outdated, now);
}
