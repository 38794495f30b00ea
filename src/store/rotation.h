#pragma once

// Which partition is written next, and who hears of it.
//
// Partitions are used again in the order in which they were written, whatever the clock did meanwhile: each
// one that is begun gets the next running number. Those without recordings come first.

#include "os/notice.h"
#include "store/realms.h"

// Takes a partition for a writer, who may write into it once begin_partition() has agreed. The caller gives
// it back when nothing comes of it. False when there is none: all are protected or in use, or no drive
// answers.
bool find_next_write_file(domain_number domain, realm_pointer& of, int& file);
void return_partition(const realm_pointer& of, int file);
void avoid_partition(const realm_pointer& of, int file, int64_t ms); // others have their turn first

// Those that somebody is copying are written over last, and don't age. Each call replaces what was held
// before.
void hold_partitions(const std::vector<partition_place>& held);

// Begins a new recording with a block of this time: the old one isn't found any more. False when the
// partition was protected, or has gone, since it was taken. `before` gets what it held.
bool begin_partition(const realm_pointer& of, int file, int32_t time, partition_state& before);

// The partition with the domain's newest recording, taken for a writer. False when there is none that is
// free.
bool take_newest_partition(domain_number domain, realm_pointer& of, int& file);

void note_order(
    const std::vector<partition_state>& partitions); // of a realm that has come, with the lock held

// The recordings of a time that are being written over
struct partition_reuse {
    int32_t realm;
    int32_t file;
    int32_t from;
    int32_t to;
};
static_assert(sizeof(partition_reuse) == 16);
extern notice<const partition_reuse&> partition_reused;
void report_reuse(const realm_pointer& of, int file, const partition_record& lost);

// Told after a writer has gone on in another partition.
struct partition_change {
    partition_place previous; // realm -1: none
    partition_place current;
    int32_t time;
};
extern notice<const partition_change&> partition_begun;
