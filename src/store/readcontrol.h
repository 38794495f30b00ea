#pragma once

// The read control from inside, for the modules that implement store/reading.h.

#include "base/mask64.h"
#include "store/partitionreader.h"
#include "store/store.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

// These return 0 or -1. A partition that can't be opened leaves the position where it is.
struct read_position {
    partition_place place;
    std::unique_ptr<partition_reader> partition; // null: not open

    int open(partition_place wanted);
    int open_after(const index_info& seen); // in place of a recycled partition: the oldest recording left
    bool holds(partition_place wanted) const;
};

// How far steps have looked that did not find anything yet. The next one in this direction goes on there.
struct read_search {
    read_position at;
    int direction = 0;
    index_info seen;
    std::optional<index_info> ahead;        // behind the end time, not yet given to anybody
    std::optional<partition_place> skipped; // up to this partition nothing is wanted
};

struct read_control {
    read_position at; // not open while a search goes on
    int entry = 0;
    index_info current; // without a length it is whatever `entry` is
    std::optional<read_search> search;

    // By camera, from 0
    std::array<uint8_t, 64> kinds{};
    std::array<uint8_t, 64> modes{};
    mask64 pretrigger;
    mask64 lasting; // whose kind holds over a change of the record mode

    partition_place text; // whose text was read last

    int open();                          // ends a search
    int move_to(partition_place wanted); // stays where it is when it is there
    void stand_on(int new_entry, const index_info& info);
};

domain_selector domain_of(partition_place place);
