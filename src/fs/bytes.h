#pragma once

// Little-endian numbers in records of disks.

#include <bit>
#include <cstdint>
#include <cstring>

static_assert(std::endian::native == std::endian::little);

template <typename number> number load(const uint8_t* bytes) {
    number value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

template <typename number> void store(uint8_t* bytes, number value) {
    std::memcpy(bytes, &value, sizeof value);
}
