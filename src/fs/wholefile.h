#pragma once

// Files that are there as a whole or not at all, small ones as one text, and logs that are kept in two files.

#include "base/sections.h"

#include <cstdint>
#include <string>
#include <string_view>

bool read_whole_file(const char* path, std::string& text); // false: can't be read
bool read_text_file(const char* path, std::string& text);  // that people write: without a byte order mark
bool read_section_file(const char* path, std::vector<text_section>& sections);

// What flash memory has lost reads as ones. Such sectors of a file become zeros, as in a hole: true when
// there were some.
bool clear_lost_sectors(std::string& text);

bool write_whole_file(const char* path, std::string_view text);
bool replace_whole_file(const char* path, std::string_view text); // a power cut leaves it or the old one

// A file that is replaced stays until the new one is whole: this is where to write that, and the new one then
// takes its place. Without success nothing is left of the new one, and sys::error() tells why.
std::string place_to_write(const std::string& target);
bool finish_writing(const std::string& written, const std::string& target, bool whole);

// A log that has grown beyond its size replaces the older one first.
bool append_to_log(const char* path, const char* older_path, int64_t size, std::string_view text);
