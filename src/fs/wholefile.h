#pragma once

// Small files as one text.

#include <string>
#include <string_view>

bool read_whole_file(const char* path, std::string& text); // false: can't be read
bool write_whole_file(const char* path, std::string_view text);
