#pragma once

// The quantisation tables of a JPEG picture, scaled by its factor (1 to 255; 50 is the standard's own
// quality).

#include <array>
#include <cstdint>
#include <string>

struct jpeg_quantisation {
    std::array<uint8_t, 64> luminance; // in zig-zag order
    std::array<uint8_t, 64> chrominance;
};

const jpeg_quantisation& jpeg_quantisation_for(int factor);

extern const std::array<uint8_t, 64> jpeg_zigzag; // natural position of each zig-zag one

const std::string& jpeg_huffman_segments(); // all four, as they stand in a file
