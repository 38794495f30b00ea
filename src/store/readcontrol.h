#pragma once

// The read control from inside, for the modules that implement store/reading.h.

#include "base/mask64.h"
#include "store/partitionreader.h"
#include "store/store.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

struct read_control {
    partition_place place;
    std::unique_ptr<partition_reader> partition; // null until the next read or step, which begins at `entry`
    int entry = 0;
    index_info current;

    // Steps that ended too early go on from here when they are continued.
    std::optional<index_info> ahead;        // behind the end time, not yet given to anybody
    std::optional<partition_place> skipped; // up to this partition nothing was wanted
    int direction = 0;                      // of that step

    // By camera, from 0
    std::array<uint8_t, 64> kinds{};
    std::array<uint8_t, 64> modes{};
    mask64 pretrigger;

    partition_place text; // whose text was read last

    // 0 or -1. A partition that can't be opened leaves the control where it is.
    int open(partition_place wanted);
    int reopen(); // the current one, when it isn't open
    bool holds(partition_place wanted) const;
    void stand_on(int wanted_entry, const index_info& info);
    void forget_steps();
};

domain_selector fs_domain_of(partition_place place);
