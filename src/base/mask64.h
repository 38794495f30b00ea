#pragma once

#include <bit>
#include <cstdint>
#include <string>
#include <string_view>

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

constexpr mask64 mask64_and(mask64 a, mask64 b) {
    return mask64(a.bits() & b.bits());
}
constexpr mask64 mask64_or(mask64 a, mask64 b) {
    return mask64(a.bits() | b.bits());
}
constexpr mask64 mask64_xor(mask64 a, mask64 b) {
    return mask64(a.bits() ^ b.bits());
}
constexpr mask64 mask64_not(mask64 a) {
    return mask64(~a.bits());
}
constexpr mask64 mask64_zero() {
    return mask64();
}
constexpr bool mask64_is_empty(mask64 a) {
    return a.bits() == 0;
}
constexpr bool mask64_equal(mask64 a, mask64 b) {
    return a == b;
}

// Bits count from 0; those above 63 are never set.
constexpr bool mask64_test(mask64 a, unsigned bit) {
    return bit < 64 && (a.bits() >> bit & 1);
}
constexpr void mask64_set(mask64& a, unsigned bit) {
    a = bit < 64 ? mask64(a.bits() | uint64_t(1) << bit) : a;
}
constexpr void mask64_clear(mask64& a, unsigned bit) {
    a = bit < 64 ? mask64(a.bits() & ~(uint64_t(1) << bit)) : a;
}
constexpr int mask64_count(mask64 a) {
    return std::popcount(a.bits());
}
constexpr int mask64_first(mask64 a) { // -1 when empty
    return mask64_is_empty(a) ? -1 : std::countr_zero(a.bits());
}

// The list form that people read and type: members from 1 as "1-4,6". A member outside 1 to 64 counts as 64.
std::string mask64_to_list(mask64 a);
mask64 mask64_from_list(const char* text);

mask64 mask64_from_hex(std::string_view text); // up to 16 digits, the highest first
