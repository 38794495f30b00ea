#pragma once

// Bits of 32-bit words, and bit fields inside byte arrays, which count from the lowest bit of byte 0.

#include <bit>
#include <cstdint>

constexpr int bit_lowest(uint32_t word) { // -1 for 0
    return word ? std::countr_zero(word) : -1;
}
constexpr int bit_highest(uint32_t word) { // -1 for 0
    return 31 - std::countl_zero(word);
}
constexpr int bit_highest8(uint32_t word) {
    return bit_highest(word & 0xFF);
}
constexpr int bit_count(uint32_t word) {
    return std::popcount(word);
}

// Bits above 31 are never set.
constexpr void bit32_set(uint32_t& word, unsigned bit) {
    word |= bit < 32 ? uint32_t(1) << bit : 0;
}
constexpr void bit32_clear(uint32_t& word, unsigned bit) {
    word &= ~(bit < 32 ? uint32_t(1) << bit : 0);
}
constexpr uint32_t bit32_test(uint32_t word, unsigned bit) { // the bit's own value
    return bit < 32 ? word & uint32_t(1) << bit : 0;
}

int report_get_bit(const uint8_t* bytes, unsigned position);
uint8_t report_get_bits8(const uint8_t* bytes, unsigned position, unsigned width);
int16_t report_get_bits16(const uint8_t* bytes, unsigned position, unsigned width); // with its sign
uint32_t report_get_bits32(const uint8_t* bytes, unsigned position, unsigned width);
void report_put_bits(uint8_t* bytes, unsigned position, unsigned width, uint32_t value);
