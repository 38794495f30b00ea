#include "base/bits.h"

#include <algorithm>

int report_get_bit(const uint8_t* bytes, unsigned position) {
    return bytes[position / 8] >> position % 8 & 1;
}

uint32_t report_get_bits32(const uint8_t* bytes, unsigned position, unsigned width) {
    uint32_t value = 0;
    for (unsigned bit = 0; bit < std::min(width, 32u); bit++) {
        value |= uint32_t(report_get_bit(bytes, position + bit)) << bit;
    }
    return value;
}

uint8_t report_get_bits8(const uint8_t* bytes, unsigned position, unsigned width) {
    return uint8_t(report_get_bits32(bytes, position, std::min(width, 8u)));
}

int16_t report_get_bits16(const uint8_t* bytes, unsigned position, unsigned width) {
    width = std::min(width, 16u);
    const uint32_t value = report_get_bits32(bytes, position, width);
    const uint32_t sign = width ? uint32_t(1) << (width - 1) : 0;
    return int16_t((value ^ sign) - sign);
}

void report_put_bits(uint8_t* bytes, unsigned position, unsigned width, uint32_t value) {
    for (unsigned bit = 0; bit < std::min(width, 32u); bit++, position++) {
        const uint8_t mask = uint8_t(1 << position % 8);
        uint8_t& byte = bytes[position / 8];
        byte = uint8_t(value >> bit & 1 ? byte | mask : byte & ~mask);
    }
}
