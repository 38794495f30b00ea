#pragma once

// Files and devices as programs open and read them.

#include <cstdint>
#include <cstdio>
#include <string>

// As the calls of sys::, but a serial port that nobody else uses begins with the settings that it has here.
FILE* program_fopen(const std::string& path, const char* mode);
int program_open(const std::string& path, uint32_t flags);

// A file ends; a device may keep its reader waiting, and some have nothing to read now and then without
// having ended.
struct program_reading {
    bool waits;
    bool pauses;
};
program_reading reading_of(const std::string& path);
