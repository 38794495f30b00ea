#include "logs/eventfile.h"

#include "base/bytes.h"
#include "base/text.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "sysvars/timezone.h"
#include "unit/records.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int64_t RECORD = 128;
constexpr size_t PIECE = 65536;
constexpr int64_t SECTOR = 512;

constexpr uint32_t PRIMARY_MAGIC = 0xDBF00001;
constexpr uint32_t SECONDARY_MAGIC = 0xDBF00002;
constexpr uint32_t VERSION = 1;
constexpr std::string_view TITLE = "EVENT DATABASE 001";

struct long_word { // a number of 64 bits on a boundary of 32
    uint32_t low = 0;
    uint32_t high = 0;

    long_word() = default;
    long_word(int64_t value) : low(uint32_t(value)), high(uint32_t(value >> 32)) {}
    operator int64_t() const { return int64_t(uint64_t(high) << 32 | low); }
};

struct record_place {
    long_word id;
    event_stamp created;
    uint32_t slot = 0;
};

struct primary_header {
    uint32_t magic = PRIMARY_MAGIC;
    uint32_t version = VERSION;
    char title[32] = "EVENT DATABASE 001";
    event_stamp created;
    event_stamp reset;
    uint32_t resets = 0;
    uint32_t used = 0;
    uint32_t wrap = 0; // one past the last slot of the ring
    uint32_t first_slot = FIRST_SLOT;
    record_place first;
    record_place latest;
    long_word counter;
    uint32_t zero[2] = {};
};
static_assert(sizeof(primary_header) == RECORD && offsetof(primary_header, first) == 72 &&
              offsetof(primary_header, latest) == 92 && offsetof(primary_header, counter) == 112);

// Growing and cleaning up were once done in steps, with a gap in the ring. Such a file is still read.
struct secondary_header {
    uint32_t magic = SECONDARY_MAGIC;
    uint32_t version = VERSION;
    uint32_t extending = 0;
    uint32_t extension_state = 0;
    uint32_t extension_target = 0;
    uint32_t cleaning = 0;
    uint32_t gap = 0;
    record_place after_gap;
    record_place before_gap;
    record_place cleaned;
    long_word expired;
    uint32_t zero[8] = {};
};
static_assert(sizeof(secondary_header) == RECORD && offsetof(secondary_header, expired) == 88);

struct stored_record {
    event_record record;
    uint8_t zero[16] = {};
};
static_assert(sizeof(stored_record) == RECORD);

bool is_event(const stored_record& stored) {
    return stored.record.id != 0 && stored.record.created.ms() < 1000 && stored.record.deleted <= 1 &&
           std::ranges::all_of(stored.zero, [](uint8_t byte) { return byte == 0; });
}

// What can't be read becomes zeros. Returns the number of sectors that failed.
int read_sectors(const descriptor& file, int64_t position, std::span<uint8_t> piece) {
    if (file.read(position, piece.data(), piece.size()) == int64_t(piece.size())) {
        return 0;
    }
    int failed = 0;
    for (size_t at = 0; at < piece.size(); at += SECTOR) {
        const std::span<uint8_t> sector = piece.subspan(at, std::min<size_t>(SECTOR, piece.size() - at));
        if (file.read(position + int64_t(at), sector.data(), sector.size()) != int64_t(sector.size())) {
            std::ranges::fill(sector, 0);
            ++failed;
        }
    }
    return failed;
}

// Calls use(position, bytes) for the file, piece by piece.
template <class USE> int read_pieces(const descriptor& file, int64_t end, USE use) {
    std::vector<uint8_t> buffer(PIECE);
    int failed = 0;
    for (int64_t position = 0; position < end; position += PIECE) {
        const std::span<uint8_t> piece(buffer.data(), size_t(std::min<int64_t>(PIECE, end - position)));
        failed += read_sectors(file, position, piece);
        use(position, piece);
    }
    return failed;
}

bool is_valid(const primary_header& header, uint32_t size) {
    const auto in_ring = [&](const record_place& place) {
        return place.slot >= FIRST_SLOT && place.slot < size && place.id != 0;
    };
    if (header.magic != PRIMARY_MAGIC) {
        log_printf(LOG_DEBUG, "DATABASE2: primary header magic invalid, expected 0x%X found 0x%X\n",
                   PRIMARY_MAGIC, header.magic);
    }
    if (header.version != VERSION) {
        log_printf(LOG_DEBUG, "DATABASE2: primary header version invalid, expected %u found %u\n", VERSION,
                   header.version);
    }
    const std::string title = field_text(header.title);
    if (title != TITLE) {
        log_printf(LOG_DEBUG,
                   "DATABASE2: primary header title invalid, expected EVENT DATABASE 001 found %s\n",
                   title.c_str());
    }
    return header.magic == PRIMARY_MAGIC && header.version == VERSION && title == TITLE &&
           in_ring(header.first) && in_ring(header.latest) && header.first.id <= header.latest.id &&
           header.latest.id <= header.counter;
}

bool is_valid(const secondary_header& header) {
    if (header.magic != SECONDARY_MAGIC) {
        log_printf(LOG_DEBUG, "DATABASE2: secondary header magic invalid, expected 0x%X found 0x%X\n",
                   SECONDARY_MAGIC, header.magic);
    }
    if (header.version != VERSION) {
        log_printf(LOG_DEBUG, "DATABASE2: secondary header version invalid, expected %u found %u\n", VERSION,
                   header.version);
    }
    return header.magic == SECONDARY_MAGIC && header.version == VERSION;
}

// Identifiers that can be in the ring: others are left from a database that was here before, or damaged.
struct id_range {
    uint64_t first;
    uint64_t length;
    bool has(int64_t id) const { return uint64_t(id) - first <= length; }
};

id_range range_around_middle(const std::vector<event_slot>& events) {
    constexpr uint64_t REACH = uint64_t(1) << 31;
    std::vector<int64_t> ids;
    for (const event_slot& event : events) {
        ids.push_back(event.record.id);
    }
    const auto middle = ids.begin() + int64_t(ids.size() / 2);
    std::ranges::nth_element(ids, middle);
    return {uint64_t(*middle) - REACH, 2 * REACH};
}

// Some records may be there twice, since a change moved them and was cut short or left the old ones where
// they were. The one that counts lies within the ring that the headers tell of, and was moved on furthest.
struct ring_view {
    uint32_t size = 0;
    uint32_t first = FIRST_SLOT;
    uint32_t latest = 0;
    uint32_t before_gap = 0;
    uint32_t after_gap = 0;

    int64_t rank(uint32_t slot) const {
        const int64_t place = ring_distance(size, first, slot);
        const bool in_gap = after_gap && place > ring_distance(size, first, before_gap) &&
                            place < ring_distance(size, first, after_gap);
        const bool within = place <= ring_distance(size, first, latest) && !in_gap;
        return within ? place + size : place;
    }
};

void keep_each_once(std::vector<event_slot>& events, const ring_view& ring) {
    std::ranges::sort(events, [&](const event_slot& a, const event_slot& b) {
        return a.record.id != b.record.id ? a.record.id < b.record.id : ring.rank(a.slot) > ring.rank(b.slot);
    });
    const auto same = [](const event_slot& a, const event_slot& b) { return a.record.id == b.record.id; };
    events.erase(std::unique(events.begin(), events.end(), same), events.end());
}

event_file_state order_of(const std::vector<event_slot>& events, uint32_t size) {
    bool all_next = true;
    uint32_t length = 0;
    for (size_t i = 1; i < events.size(); ++i) {
        const uint32_t step = ring_distance(size, events[i - 1].slot, events[i].slot);
        length += step;
        if (length >= size - FIRST_SLOT) {
            return event_file_state::damaged;
        }
        all_next = all_next && step == 1;
    }
    return all_next ? event_file_state::sound : event_file_state::untidy;
}

void examine_ring(const primary_header& primary, const secondary_header& secondary,
                  event_file_content& content) {
    const bool primary_valid = is_valid(primary, content.size);
    const bool secondary_valid = is_valid(secondary);
    std::vector<event_slot>& events = content.events;
    ring_view ring = {content.size, FIRST_SLOT, content.size - 1};
    id_range range = range_around_middle(events);
    if (primary_valid) {
        ring.first = primary.first.slot;
        ring.latest = primary.latest.slot;
        // Events that were written after the headers have larger identifiers than those tell of.
        const auto first = uint64_t(int64_t(primary.first.id));
        range = {first, uint64_t(int64_t(primary.counter)) - first + content.size};
    }
    if (secondary_valid && secondary.gap) {
        ring.before_gap = secondary.before_gap.slot;
        ring.after_gap = secondary.after_gap.slot;
    }
    std::erase_if(events, [&](const event_slot& event) { return !range.has(event.record.id); });
    keep_each_once(events, ring);

    const bool finished = secondary_valid && !secondary.gap && !secondary.extending && !secondary.cleaning;
    const bool whole = primary_valid && primary.wrap == content.size && primary.first_slot == FIRST_SLOT;
    content.state = finished && whole ? order_of(events, content.size) : event_file_state::damaged;
    std::erase_if(events, [](const event_slot& event) { return event.record.deleted != 0; });
    if (events.empty()) {
        return;
    }
    event_history& history = content.history;
    history.created = events[0].record.created;
    history.counter = events.back().record.id;
    if (primary_valid) {
        history = {primary.created, primary.reset, primary.resets,
                   std::max<int64_t>(history.counter, primary.counter), 0};
    }
    if (secondary_valid) {
        history.expired = secondary.expired;
    }
}

int read_ring(const descriptor& file, event_file_content& content) {
    struct {
        primary_header primary;
        secondary_header secondary;
    } headers = {};
    std::vector<event_slot>& events = content.events;
    const int failed = read_pieces(file, content.size * RECORD, [&](int64_t position, auto piece) {
        if (position == 0) {
            std::memcpy(&headers, piece.data(), std::min(sizeof headers, piece.size()));
        }
        for (size_t at = position == 0 ? FIRST_SLOT * RECORD : 0; at < piece.size(); at += RECORD) {
            stored_record stored;
            std::memcpy(&stored, &piece[at], sizeof stored);
            if (is_event(stored)) {
                events.push_back({stored.record, uint32_t((position + int64_t(at)) / RECORD)});
            }
        }
    });
    if (!events.empty()) {
        examine_ring(headers.primary, headers.secondary, content);
    }
    return failed;
}

// The older version: records like today's entries, the first of which is a header

constexpr int64_t OLD_RECORD = sizeof(event_entry);

bool is_old_version(const descriptor& file) {
    event_entry header;
    return file.read(0, &header, sizeof header) == OLD_RECORD &&
           std::string_view(header.text, 5) == "INDEX" && std::string_view(header.text2, 5) == "INDEX";
}

int read_old_version(const descriptor& file, event_file_content& content) {
    log_printf(LOG_DEBUG, "DATABASE2: Converting old database to new format\n");
    std::vector<uint8_t> bytes;
    content.state = event_file_state::older;
    const int failed =
        read_pieces(file, std::min(file.size(), LARGEST_EVENT_FILE * RECORD),
                    [&](int64_t, auto piece) { bytes.insert(bytes.end(), piece.begin(), piece.end()); });
    const size_t present = bytes.size() / OLD_RECORD - 1;
    const size_t used = std::min<size_t>(load<uint32_t>(&bytes[0]), present);
    const size_t newest = std::min<size_t>(load<uint32_t>(&bytes[8]), present); // counted from 1
    const size_t oldest = newest >= used ? newest - used : newest;              // from 0
    for (size_t i = 0; i < used; ++i) {
        event_record record;
        const size_t place = (oldest + i) % std::max(used, newest);
        std::memcpy(&record.entry, &bytes[(place + 1) * OLD_RECORD], OLD_RECORD);
        if (record.entry.time == 0) {
            continue;
        }
        record.created = event_stamp_of(int64_t(record.entry.time) * 1000, record.entry.utc_offset / 60, 0);
        if (content.events.empty()) {
            content.history.created = record.created;
            content.history.counter = first_event_counter(record.entry.time);
        }
        record.id = ++content.history.counter;
        content.events.push_back({record});
    }
    return failed;
}

} // namespace

event_stamp event_stamp_of(int64_t ms, int zone_minutes, int summer_minutes) {
    return {int32_t(ms / 1000), uint32_t(ms % 1000) | (uint32_t(zone_minutes) & 0x7FF) << 10 |
                                    (uint32_t(summer_minutes) & 0x7FF) << 21};
}

event_stamp event_stamp_now() {
    const int32_t summer = clock_summer_offset();
    return event_stamp_of(timerfn_clock(), (utc_offset - summer) / 60, summer / 60);
}

int64_t first_event_counter(int32_t created) {
    const cal_data record = cal_data_in_force();
    const uint32_t fifth = record.eth0_mac[4];
    const uint32_t sixth = record.eth0_mac[5];
    return int64_t(uint64_t(uint32_t(created) ^ (sixth | fifth << 8 | sixth << 16)) << 32);
}

event_file_content read_event_file(const std::string& path) {
    const descriptor file(path, sys::open_read);
    if (!file) {
        return {sys::error() == sys::enoent ? event_file_state::missing : event_file_state::unreadable};
    }
    const int64_t bytes = file.size();
    if (bytes < 0) {
        return {event_file_state::unreadable};
    }
    event_file_content content = {event_file_state::damaged};
    content.size = uint32_t(std::min<int64_t>(bytes / SECTOR * SECTOR / RECORD, LARGEST_EVENT_FILE));
    const int failed = is_old_version(file) ? read_old_version(file, content) : read_ring(file, content);
    if (content.events.empty()) {
        content.state = failed ? event_file_state::unreadable : event_file_state::empty;
    }
    return content;
}

bool event_file::open(const std::string& path) {
    file = descriptor(path, sys::open_read | sys::open_write);
    records = uint32_t(std::max<int64_t>(file ? file.size() : 0, 0) / RECORD);
    return bool(file);
}

bool event_file::create(const std::string& path, uint32_t wanted) {
    file = descriptor(path, sys::open_read | sys::open_write | sys::open_create | sys::open_truncate);
    records = wanted;
    return file && file.truncate(int64_t(wanted) * RECORD);
}

bool event_file::write(std::span<const event_slot> events) {
    std::vector<stored_record> run;
    for (size_t i = 0; i < events.size(); ++i) {
        run.push_back({events[i].record});
        const bool goes_on = i + 1 < events.size() && events[i + 1].slot == events[i].slot + 1;
        if (goes_on && run.size() < PIECE / RECORD) {
            continue;
        }
        const int64_t first = events[i].slot + 1 - int64_t(run.size());
        if (!file.write(first * RECORD, run.data(), run.size() * sizeof run[0])) {
            return false;
        }
        run.clear();
    }
    return true;
}

bool event_file::mark_deleted(std::span<const uint32_t> slots) {
    constexpr uint32_t mark = 1;
    return std::ranges::all_of(slots, [&](uint32_t slot) {
        return file.write(slot * RECORD + int64_t(offsetof(event_record, deleted)), &mark, sizeof mark);
    });
}

bool event_file::write_headers(const event_history& history, const event_slot& first,
                               const event_slot& latest, uint32_t used) {
    const auto place = [](const event_slot& event) {
        return record_place{event.record.id, event.record.created, event.slot};
    };
    struct {
        primary_header primary;
        secondary_header secondary;
    } headers;
    headers.primary.created = history.created;
    headers.primary.reset = history.reset;
    headers.primary.resets = history.resets;
    headers.primary.used = used;
    headers.primary.wrap = records;
    headers.primary.first = place(first);
    headers.primary.latest = place(latest);
    headers.primary.counter = history.counter;
    headers.secondary.expired = history.expired;
    return file.write(0, &headers, sizeof headers);
}
