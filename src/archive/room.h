#pragma once

// How much recordings take, and how much a medium has room for.

#include "archive/userevents.h"

#include <cstdint>
#include <vector>

int64_t archive_size(const std::vector<user_event>& wanted); // bytes

struct medium_room {    // kB
    uint32_t flags = 0; // of a disc
    uint32_t free = 0;
    uint32_t all = 0;
    uint32_t for_video = 0;
};
medium_room drive_room();
medium_room disc_room();

// When the recordings begin that end at a time and fill this room.
int32_t start_of_filling(int32_t end, uint32_t kilobytes);
