#pragma once

// What the writer and the readers of one partition file share while any of them has it open.

#include "store/records.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

// Of all committed blocks, by time. Readers keep it until they have found the index in the file.
struct written_index {
    std::mutex lock;
    std::vector<index_entry> entries;
    uint32_t data_size = 0;
    bool is_closed = false; // the file is complete or given up

    bool closed();
    void add(const index_entry& entry); // with the lock held

    // Entries from a place on, as they were when there were so many of them for so much data: those that were
    // added since may lie between.
    void copy(size_t first, std::span<std::byte> to, size_t count, uint32_t data);
};

struct live_partition {
    std::atomic<int> readers = 0;
    std::atomic<uint32_t> recycled = 0; // how often a writer began to write over what was in it

    std::shared_ptr<written_index> index() const; // null when nobody writes it
    void set_index(std::shared_ptr<written_index> written);

  private:
    mutable std::mutex lock;
    std::shared_ptr<written_index> current;
};

std::shared_ptr<live_partition> live_partition_of(const std::string& path);

// Whether somebody has this partition open for reading: it should not age away under him.
bool partition_is_read(const std::string& path);
