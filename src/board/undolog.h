#pragma once

// What a disk's host file held before the writes that are not yet durable. A power cut takes a random part of
// them back, as a drive with a cache would lose it.

#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

class undo_log {
  public:
    explicit undo_log(int host_descriptor) : descriptor(host_descriptor) {}

    void remember(int64_t position, size_t size); // before the write
    uint64_t mark();                              // before a sync: all that is remembered so far
    void drop(uint64_t up_to);                    // after it has succeeded
    void forget_writes();                         // the power cut

  private:
    struct record {
        int64_t position;
        size_t size;
        std::vector<uint8_t> old; // empty: nothing was stored there
    };
    void take_back(const record& written, size_t offset, size_t size);

    int descriptor;
    std::mutex lock;
    std::deque<record> records;
    uint64_t first = 0; // number of records.front()
    size_t total = 0;   // bytes written
};
