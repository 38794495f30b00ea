#pragma once

// Names and sizes of pictures. The numbers are stored and sent.

#include <string_view>

inline constexpr int RESOLUTION_CUSTOM = 17;

const char* get_resolution_name(int code);                  // "BAD" for an invalid code
int get_resolution_code(std::string_view name);             // -1 for an unknown one
int get_resolution_size(int code, int* width, int* height); // 0 or -1
int find_resolution(int width, int height); // RESOLUTION_CUSTOM when it has no name of its own
