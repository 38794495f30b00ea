#pragma once

// Keeps the text of tills and other devices until a partition takes it, beside the pictures of its time: in
// memory, and for a restart in files on the data drive, "TEXT/text1.idx" and "TEXT/text1.dat" for the primary
// domain.

#include "store/store.h"

#include <cstdint>
#include <string>

void text_store_init(); // once the settings are read

struct current_text {
    std::string block;  // what no partition has yet (store/textblock.h)
    uint32_t taken = 0; // how many blocks partitions have taken since the start
};
current_text text_read_current_block(domain_number domain);
