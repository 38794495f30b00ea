#pragma once

// The file of the event database, byte for byte: two headers and a ring of records, 128 bytes each. It is
// read whole at the start and only written afterwards.

#include "fs/descriptor.h"
#include "unit/events.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct event_stamp {
    int32_t seconds = 0; // since 1970 UTC
    uint32_t details =
        0; // bits 0-9 milliseconds, 10-20 the zone's offset in minutes, 21-31 that of its summer

    int ms() const { return details & 0x3FF; }
    int utc_offset() const { return ((int32_t(details) >> 21) + (int32_t(details << 11) >> 21)) * 60; }
};
event_stamp event_stamp_of(int64_t ms, int zone_minutes, int summer_minutes);
event_stamp event_stamp_now();

struct event_record {
    int64_t id = 0; // grows with every event
    event_stamp created;
    uint32_t deleted = 0; // 1: it expired and only takes up its slot
    event_entry entry = {};
};
static_assert(sizeof(event_record) == 112 && offsetof(event_record, entry) == 20);

struct event_slot { // where a record lies in the file; 0: not in it yet
    event_record record;
    uint32_t slot = 0;
};

// The file's size counts records. The first four are headers; the others form the ring.
inline constexpr uint32_t FIRST_SLOT = 4;
inline constexpr uint32_t LEAST_EVENT_FILE = 1024;
inline constexpr uint32_t LARGEST_EVENT_FILE = 819200;

constexpr uint32_t ring_distance(uint32_t size, uint32_t from, uint32_t to) {
    return (to >= from ? 0 : size - FIRST_SLOT) + to - from;
}
constexpr uint32_t next_slot(uint32_t size, uint32_t slot) {
    return slot + 1 < size ? slot + 1 : FIRST_SLOT;
}

struct event_history { // what the headers remember besides the ring
    event_stamp created;
    event_stamp reset;
    uint32_t resets = 0;
    int64_t counter = 0; // the last identifier given
    int64_t expired = 0; // events up to this one were marked deleted
};

// The identifier before the first one of a new file: files of other units and times have others.
int64_t first_event_counter(int32_t created);

enum class event_file_state {
    sound,
    untidy,  // it can be gone on with, but not all slots between its events are as they should be
    damaged, // or left half done: here are the events found in it, which must be written anew
    older,   // the same for a file of the older version
    empty,   // without any event
    missing,
    unreadable, // its drive doesn't answer
};
struct event_file_content {
    event_file_state state;
    uint32_t size = 0;
    event_history history = {};
    std::vector<event_slot> events = {}; // live ones, by identifier
};
event_file_content read_event_file(const std::string& path);

class event_file {
  public:
    bool open(const std::string& path);
    bool create(const std::string& path, uint32_t records); // all zero
    bool is_open() const { return bool(file); }
    uint32_t size() const { return records; }

    bool write(std::span<const event_slot> events);
    bool mark_deleted(std::span<const uint32_t> slots);
    bool write_headers(const event_history& history, const event_slot& first, const event_slot& latest,
                       uint32_t used);
    bool sync() { return file.sync(); }
    bool close() { return file.close(); }

  private:
    descriptor file;
    uint32_t records = 0;
};
