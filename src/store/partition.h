#pragma once

// Partition files: one run on the disk each, made beforehand, and written straight on its device.
//
// Nothing that was recorded is torn or lost by a power cut but the last second. What has gathered is written
// by commit(), twice a second: all but the first sector, which stays empty; then, once that is durable, the
// first sector. So the blocks that can be found from the start of the data up to an empty sector are whole.
// Readers see what is committed, from the moment it is. The index is written when the file is closed;
// recover() finds it again for a partition that was not.
//
// Calls return 0, or -1 with the reason in sys::error(), unless stated otherwise.

#include "store/index.h"
#include "store/records.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

inline constexpr int INDEX_CAPACITY = 100000; // entries of a partition

struct partition_span { // of what a partition holds
    int32_t first_time = 0;
    int32_t last_time = 0;
    int entries = 0;
    mask64 cameras; // with pictures
};

// One object for each time that a partition is opened. One thread writes blocks while another one commits.
// The destructor closes without writing anything.
class partition_writer {
  public:
    partition_writer();
    ~partition_writer();

    // Refuses a file that isn't one run or that somebody else writes. Nothing is written before the first
    // commit: until then readers find the old recordings.
    int open(const std::string& path);

    // A file of its own, to be taken away: made of 50 MiB, with data and index alone, and cut when it is
    // closed.
    int open_to_take_away(const std::string& path);

    // Finds all whole blocks of a partition, closed or not, to go on behind them; close() then writes its
    // index. sys::enoent: there are none. sys::eexist: it is complete, and can't take more; span() tells what
    // it holds in this case too.
    int recover(const std::string& path, int known = 0);
    bool may_grow() const; // false for one that has its text already, or in which something is damaged

    // A picture, an audio block or a layout: its header alone, and what follows it, which may lie elsewhere.
    // It takes `stored` bytes in the file, at least its own. sys::einval: no such block; sys::enospc: the
    // partition is full.
    int write_data(std::span<const uint8_t> header, std::span<const uint8_t> content, size_t stored);

    // For a file of which nothing was ever written: an image on a full host still takes its index then.
    void reserve_index();

    // What could not be written is kept and tried again by the next commit, or goes on in another partition.
    int commit();
    int take_uncommitted(partition_writer& failed);

    int flush(); // a commit, and index and header for those who read the file elsewhere

    // Text, database and XML follow the data when the file is closed; the last content given counts. -5 for
    // another section, -6 without so much room.
    int set_content(section_type section, std::string content);

    // Everything is durable when it returns 0. Without a block the file stays as it was before open().
    int close();
    void abandon(); // the drive goes away: waits for a write under way and does no other

    bool is_open() const;
    partition_span span() const; // with what is not yet committed
    int64_t free_space() const;  // for the next block; 0 when the index is full
    int uncommitted() const;     // blocks
    uint32_t pictures() const;   // that it has committed

  private:
    struct state;
    std::unique_ptr<state> own;
};

// What a closed partition holds, by its headers; no entries when it was not closed.
int partition_read_span(const std::string& path, partition_span& span);
