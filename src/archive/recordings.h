#pragma once

// The partitions with a job's pictures, each once, however many events it belongs to.

#include "archive/job.h"
#include "store/store.h"

#include <string>
#include <vector>

constexpr int32_t RECORDER_LATE = 30; // seconds, which a busy one may be with its newest pictures

bool is_recorded(partition_place place, int32_t start_time); // still, and nothing else in its place

struct archive_part {
    partition_place place;
    int32_t start_time = 0;  // tells whether it has been written over since
    mask64 cameras;          // empty: all that is in it
    std::string source;      // its file
    std::string target;      // where the archive has it
    std::string digest = {}; // the copy's checksum, where it is wanted
    bool is_there = false;
    bool lacks_some = false; // the copy: what can't be read

    std::string tag() const; // for its name, where another one has the same
    bool is_gone() const { return !is_recorded(place, start_time); }
};

struct archive_recordings {
    std::vector<archive_part> parts;
    std::vector<std::vector<size_t>> of_items; // by the job's items: their parts
    std::vector<bool> may_lack; // by the job's items: a disk that is away may hold more of them
    size_t duplicates = 0;      // wanted by several

    // What of an item isn't copied: also of what it had earlier, and has lost
    std::set<std::string> left_of(size_t item, std::set<std::string> earlier) const;
};
archive_recordings find_recordings(const archive_job& job);
std::set<std::string> recordings_of(const user_event& asked); // as its "left" names them
bool may_be_away(const archive_item& item);                   // some of its recordings, with their disk

std::vector<stored_partition> partitions_of(const archive_item& item);
std::vector<stored_partition> open_recordings();                   // that are being written, the oldest first
void close_recordings(const std::vector<partition_place>& places); // and waits until they can be copied
void close_recordings(const archive_job& job);                     // those that it needs
