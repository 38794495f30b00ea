#pragma once

// What motion is looked for in: the luminance of a whole frame, made small.

#include <array>
#include <cstdint>

inline constexpr int MOTION_WIDTH = 90;
inline constexpr int MOTION_HEIGHT = 64; // 60 of them are used where the video has 60 fields a second

using motion_image = std::array<std::array<uint8_t, MOTION_WIDTH>, MOTION_HEIGHT>;
