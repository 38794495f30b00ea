#pragma once

#include <cstdint>

// 64 cameras, inputs or relays: bit n is member n + 1. The lower half is stored and sent first.
struct mask64 {
    uint32_t low = 0;
    uint32_t high = 0;

    constexpr mask64() = default;
    constexpr mask64(uint32_t low_word, uint32_t high_word) : low(low_word), high(high_word) {}
    constexpr explicit mask64(uint64_t bits) : low(uint32_t(bits)), high(uint32_t(bits >> 32)) {}
    constexpr uint64_t bits() const { return uint64_t(high) << 32 | low; }
    friend constexpr bool operator==(const mask64&, const mask64&) = default;
};
