#pragma once

// Recorded and sent pictures may be enciphered: only the compressed data, so that the store finds them by
// their headers all the same. The top byte of a picture's flags tells the cipher; 0 is none.

#include "pictures/picture.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

inline constexpr size_t CIPHER_KEY_SIZE = 24;

struct cipher_row {
    const char* name;
    int code;
};
std::span<const cipher_row> cipher_table();
const cipher_row* cipher_by_code(int code);              // null: unknown
const cipher_row* cipher_by_name(std::string_view name); // in any case

constexpr int pic_cipher(const pic_struct& pic) {
    return int(pic.flags >> 24);
}

// The data of the picture with this header, enciphered or in the clear. False when that is impossible: a
// wrong key, or a cipher that isn't there.
bool record_encipher(const pic_struct& pic, int code, std::string_view key, std::span<const uint8_t> data,
                     std::vector<uint8_t>& out);
bool record_decipher(const pic_struct& pic, int code, std::string_view key, std::span<const uint8_t> data,
                     std::vector<uint8_t>& out);
