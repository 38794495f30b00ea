#pragma once

// The time-zone files that a new card gets, built into the program from the host's zone data.

#include <span>
#include <string_view>

struct zone_file {
    const char* name; // without ".ini"
    std::string_view text;
    std::string_view places; // as a host names them, each between blanks: " Europe/Berlin Europe/Oslo "
};

std::span<const zone_file> zone_files();
