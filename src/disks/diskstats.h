#pragma once

// Counts what a disk moves, and how long it takes.

#include "disks/device.h"

#include <atomic>
#include <chrono>

class disk_counters {
  public:
    // Runs a transfer that returns the bytes moved, or less than 0.
    template <class TRANSFER> int64_t count(bool write, TRANSFER transfer) {
        auto start = clock::now();
        int64_t done = transfer();
        if (done > 0) {
            side& counted = write ? writes : reads;
            counted.bytes += done;
            ++counted.transfers;
            counted.busy_us += uint32_t((clock::now() - start) / std::chrono::microseconds(1));
        }
        return done;
    }

    // The milliseconds of the statistics begin anew after 49 days.
    std::chrono::hours age() const { return std::chrono::floor<std::chrono::hours>(clock::now() - created); }

    disk_statistics read() const {
        return {reads.bytes,
                writes.bytes,
                uint32_t((clock::now() - created) / std::chrono::milliseconds(1)),
                reads.transfers,
                writes.transfers,
                reads.busy_us,
                writes.busy_us};
    }

  private:
    using clock = std::chrono::steady_clock;
    struct side {
        std::atomic<int64_t> bytes = 0;
        std::atomic<uint32_t> transfers = 0;
        std::atomic<uint32_t> busy_us = 0;
    };
    side reads, writes;
    clock::time_point created = clock::now();
};
