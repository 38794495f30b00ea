#pragma once

// What programs read. A file ends; a device may keep its reader waiting, and some have nothing to read now
// and then without having ended.

#include <string>

struct program_reading {
    bool waits;
    bool pauses;
};
program_reading reading_of(const std::string& path);
