#pragma once

#include <cstdint>
#include <span>

// Whether a part of the picture's data is missing before its end mark.
bool jpeg_is_cut(std::span<const uint8_t> jpeg);
