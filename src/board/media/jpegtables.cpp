#include "board/media/jpegtables.h"

#include <algorithm>
#include <cstdio>
#include <numeric>

#include <jpeglib.h>

const std::array<uint8_t, 64> jpeg_zigzag = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                                             12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                                             35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                                             58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

namespace {

// ITU-T T.81, tables K.1 and K.2
constexpr uint8_t luminance[64] = {16, 11, 10, 16, 24,  40,  51,  61,  12, 12, 14, 19, 26,  58,  60,  55,
                                   14, 13, 16, 24, 40,  57,  69,  56,  14, 17, 22, 29, 51,  87,  80,  62,
                                   18, 22, 37, 56, 68,  109, 103, 77,  24, 35, 55, 64, 81,  104, 113, 92,
                                   49, 64, 78, 87, 103, 121, 120, 101, 72, 92, 95, 98, 112, 100, 103, 99};
constexpr uint8_t chrominance[64] = {17, 18, 24, 47, 99, 99, 99, 99, 18, 21, 26, 66, 99, 99, 99, 99,
                                     24, 26, 56, 99, 99, 99, 99, 99, 47, 66, 99, 99, 99, 99, 99, 99,
                                     99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99,
                                     99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99};

uint8_t scaled(int factor, int base) {
    return uint8_t(std::clamp((factor * base + 25) / 50, 1, 255));
}

std::array<jpeg_quantisation, 256> build() {
    std::array<jpeg_quantisation, 256> all{};
    for (int factor = 1; factor < 256; ++factor) {
        for (int position = 0; position < 64; ++position) {
            all[factor].luminance[position] = scaled(factor, luminance[jpeg_zigzag[position]]);
            all[factor].chrominance[position] = scaled(factor, chrominance[jpeg_zigzag[position]]);
        }
    }
    return all;
}

} // namespace

const jpeg_quantisation& jpeg_quantisation_for(int factor) {
    static const std::array<jpeg_quantisation, 256> all = build();
    return all[std::clamp(factor, 1, 255)];
}

const std::string& jpeg_huffman_segments() {
    static const std::string segments = [] {
        jpeg_compress_struct codec{};
        jpeg_error_mgr errors;
        codec.err = jpeg_std_error(&errors);
        jpeg_create_compress(&codec);
        codec.in_color_space = JCS_YCbCr;
        codec.input_components = 3;
        jpeg_set_defaults(&codec);
        std::string text;
        const auto add = [&text](uint8_t number, const JHUFF_TBL* table) {
            const int values = std::accumulate(table->bits + 1, table->bits + 17, 0);
            const int length = 2 + 1 + 16 + values;
            text += {'\xFF', '\xC4', char(length >> 8), char(length), char(number)};
            text.append(reinterpret_cast<const char*>(table->bits) + 1, 16);
            text.append(reinterpret_cast<const char*>(table->huffval), values);
        };
        add(0x00, codec.dc_huff_tbl_ptrs[0]);
        add(0x10, codec.ac_huff_tbl_ptrs[0]);
        add(0x01, codec.dc_huff_tbl_ptrs[1]);
        add(0x11, codec.ac_huff_tbl_ptrs[1]);
        jpeg_destroy_compress(&codec);
        return text;
    }();
    return segments;
}
