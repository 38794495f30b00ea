#pragma once

// What a disk's host file held before the writes that are not yet durable. A power cut takes a random part of
// them back, as a drive with a cache would lose it.

#include "board/hostfile.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

class undo_log {
  public:
    explicit undo_log(host_file& image) : file(image) {}

    void remember(int64_t position, size_t size); // before the write
    uint64_t mark();                              // before a sync: all that is remembered so far
    void drop(uint64_t up_to);                    // after it has succeeded
    void forget_writes(uint32_t seed);            // the power cut; it says which

  private:
    struct record {
        int64_t position;
        size_t size;
        std::unique_ptr<uint8_t[]> old; // null: nothing was stored there
    };
    bool can_be_lost(size_t size);
    std::unique_ptr<uint8_t[]> memory_for(size_t size);
    void drop_first(); // with the lock held
    void take_back(const record& written, size_t offset, size_t size);

    host_file& file;
    std::mutex lock;
    unsigned larger_writes = 0;
    std::deque<record> records;
    uint64_t first = 0; // number of records.front()
    size_t total = 0;   // bytes written
    std::vector<std::unique_ptr<uint8_t[]>> spare;
};
