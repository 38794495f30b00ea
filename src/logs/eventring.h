#pragma once

// The events of the database: all of them in memory, where they are found at once, and in a file. Nobody who
// adds, changes or looks for one waits for a disk; save() does that, from one thread. The file grows, is
// cleaned up, mended and converted in one way: the live events go into a new file, which takes its place.

#include "logs/eventfile.h"

#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

enum class event_search {
    exact = 1,
    next = 2, // the first one behind the key
    from = 3, // the key's own, else the first one behind it
    previous = 4,
};

class event_ring {
  public:
    // Reads the file, or makes a new one for so many records. False: its drive isn't there; try again later.
    bool open(const std::string& path, uint32_t records);
    bool is_open() const;

    int64_t add(event_stamp now); // pending; its identifier, or 0 while nothing is open
    bool update(int64_t id, const event_entry& entry, bool with_times);

    // Identifiers below 2^32 stand for the latest ones that end in these bits; 0 lies before all.
    bool find(int64_t id, event_search mode, event_record& found) const;
    bool find_by_time(event_stamp time, event_search mode, event_record& found) const;

    // Oldest first, until the visitor returns false. All others wait meanwhile.
    void visit(const std::function<bool(const event_record&)>& visitor) const;

    // Events all of whose pictures are of these seconds, but for the latest event; their number
    int expire(int32_t from, int32_t to);
    void reset(event_stamp now); // leaves one event, which tells of it

    bool save(); // false: what has changed is not in the file; try again later
    bool sync(); // what was saved is durable
    bool is_durable() const { return !unsynced; } // for the saving thread
    void clean_up();                              // the next save() gives the room of expired events back

    int64_t last_id() const;
    int count() const;
    int capacity() const;

  private:
    // The caller holds the lock.
    void start_anew(event_stamp now, const char* text);
    std::deque<event_slot>::iterator place_of(int64_t id);
    int64_t widened(int64_t id) const;
    uint32_t used_slots() const;
    int free_slots() const;
    uint32_t size_to_rewrite() const;
    uint32_t take_slot(bool may_drop);

    // On the saving thread
    bool write_changes(bool may_drop);
    bool rewrite(uint32_t new_size);
    bool copy_events(event_file& next, uint32_t new_size, std::vector<int64_t>& copied);
    void take_over(event_file& next, const std::vector<int64_t>& copied);
    bool set_outdated(bool now);

    mutable std::mutex lock;
    event_history history;
    std::deque<event_slot> events; // by identifier, and so by slot around the ring
    std::vector<int64_t> changed;  // since they were written
    std::vector<uint32_t> deleted; // slots not yet marked
    uint32_t size = 0;             // of the file, in records
    uint32_t least = 0;            // that it should have
    uint32_t latest_slot = 0;
    bool cramped = false;  // its drive has no room for another one: the oldest events make room
    bool outdated = false; // the file can't be gone on with
    bool untidy = false;   // a new one would be better

    std::string path;
    event_file file;
    bool unsynced = false;
    uint32_t first_slot = FIRST_SLOT; // of the next file
    bool keep_old = false;            // what that replaces stays, under another name
};
