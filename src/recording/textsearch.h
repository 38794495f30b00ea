#pragma once

// Finds texts of tills and other devices in the order of their time: those that partitions have, and behind
// them those that still wait for one (recording/textstore.h).

#include "base/mask64.h"
#include "store/store.h"
#include "store/textblock.h"

#include <functional>

struct text_place {
    partition_place partition; // realm -1: it waits for one
    int record;                // within the block
};

struct text_search_report {
    int blocks = 0;
    size_t bytes = 0;
};

// Calls a function for each text of these channels (bit 0: channel 0) until it returns false. Nothing is
// found while there are no recordings.
text_search_report text_visit(const text_search& wanted, mask64 channels,
                              const std::function<bool(const found_text& found, text_place place)>& visitor);
