#pragma once

// Numbers in records that are stored or sent: little-endian, or "be" for big-endian.

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

static_assert(std::endian::native == std::endian::little);

template <class T> T load(const uint8_t* bytes) {
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

template <class T> void store(uint8_t* bytes, T value) {
    std::memcpy(bytes, &value, sizeof value);
}

template <class T> constexpr T load_be(const uint8_t* bytes) {
    T value = 0;
    for (size_t i = 0; i < sizeof value; ++i) {
        value = T(value << 8 | bytes[i]);
    }
    return value;
}

template <class T> constexpr void store_be(uint8_t* bytes, T value) {
    for (size_t i = sizeof value; i-- > 0; value = T(value >> 8)) {
        bytes[i] = uint8_t(value);
    }
}
