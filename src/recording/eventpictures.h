#pragma once

// Events go with their pictures: when a recording is written over or too old, and with it whatever is older
// and has none. A disk that is replaced takes no events along. "dbase_do_cleanup" drops those from before the
// first recording at once.

#include "store/store.h"

#include <cstdint>
#include <string>
#include <vector>

void event_pictures_init();

// The times between two that no recording covers, but for gaps of up to five minutes. The recordings are in
// the order of their starts.
struct time_span {
    int32_t from;
    int32_t to; // no longer in it
    friend bool operator==(const time_span&, const time_span&) = default;
};
std::vector<time_span> uncovered_times(const std::vector<stored_partition>& recordings, time_span between);

// Events that are over and wait for being archived, whose pictures are there to the end, or may be on a disk
// that is away
struct archive_event {
    int64_t id;
    int camera;
    int32_t time;
    int32_t utc_offset;
    std::string date; // "05Mar2012", UTC
    int32_t start;    // of its pictures
    int32_t length;
};
std::vector<archive_event> dbase_list_archive_events(int32_t time_limit);

// Whether one of those that happened since then waits for its pictures: a busy recorder is late with them.
bool dbase_awaits_pictures(int32_t since);
