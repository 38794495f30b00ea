#pragma once

#include "base/cameranumber.h"

#include <bit>
#include <cstdint>
#include <string>
#include <string_view>

// A set of up to 64 cameras, inputs, relays or zones. Its members count from 1, as people do; a number
// outside 1 to 64 is never a member. In stored words member n is bit n - 1, and the lower word comes first. A
// loop visits the members in order: for (int zone : mask), for (camera_number camera : mask.cameras()).
struct mask64 {
    uint32_t low = 0;
    uint32_t high = 0;

    constexpr mask64() = default;
    constexpr mask64(uint32_t low_word, uint32_t high_word) : low(low_word), high(high_word) {}
    constexpr explicit mask64(uint64_t bits) : low(uint32_t(bits)), high(uint32_t(bits >> 32)) {}
    static constexpr mask64 only(int member) { return mask64(bit_of(member)); }
    static constexpr mask64 first(int count) { // members 1 to count
        return mask64(count >= 64 ? ~uint64_t(0) : count <= 0 ? 0 : (uint64_t(1) << count) - 1);
    }

    constexpr uint64_t bits() const { return uint64_t(high) << 32 | low; }
    constexpr bool empty() const { return bits() == 0; }
    constexpr int count() const { return std::popcount(bits()); }

    constexpr bool has(int member) const { return bits() & bit_of(member); }
    constexpr void add(int member) { *this = mask64(bits() | bit_of(member)); }
    constexpr void remove(int member) { *this = mask64(bits() & ~bit_of(member)); }
    constexpr void put(int member, bool in) {
        if (in) {
            add(member);
        } else {
            remove(member);
        }
    }

    static constexpr mask64 only(camera_number camera) { return only(camera.number()); }
    constexpr bool has(camera_number camera) const { return has(camera.number()); }
    constexpr void add(camera_number camera) { add(camera.number()); }
    constexpr void remove(camera_number camera) { remove(camera.number()); }
    constexpr void put(camera_number camera, bool in) { put(camera.number(), in); }

    template <class MEMBER> class iterator {
      public:
        constexpr explicit iterator(uint64_t bits) : rest(bits) {}
        constexpr MEMBER operator*() const { return MEMBER(std::countr_zero(rest) + 1); }
        constexpr iterator& operator++() {
            rest &= rest - 1;
            return *this;
        }
        constexpr bool operator==(const iterator&) const = default;

      private:
        uint64_t rest;
    };
    constexpr iterator<int> begin() const { return iterator<int>(bits()); }
    constexpr iterator<int> end() const { return iterator<int>(0); }

    struct camera_range {
        uint64_t bits;
        constexpr iterator<camera_number> begin() const { return iterator<camera_number>(bits); }
        constexpr iterator<camera_number> end() const { return iterator<camera_number>(0); }
    };
    constexpr camera_range cameras() const { return {bits()}; }

    friend constexpr bool operator==(const mask64&, const mask64&) = default;
    friend constexpr mask64 operator&(mask64 a, mask64 b) { return mask64(a.bits() & b.bits()); }
    friend constexpr mask64 operator|(mask64 a, mask64 b) { return mask64(a.bits() | b.bits()); }
    friend constexpr mask64 operator^(mask64 a, mask64 b) { return mask64(a.bits() ^ b.bits()); }
    friend constexpr mask64 operator~(mask64 a) { return mask64(~a.bits()); }

  private:
    static constexpr uint64_t bit_of(int member) {
        return member >= 1 && member <= 64 ? uint64_t(1) << (member - 1) : 0;
    }
};

inline constexpr mask64 EVERY_CAMERA = mask64::first(MAX_CAMERAS);

// The list form that people read and type: members from 1 as "1-4,6". A member outside 1 to 64 counts as 64.
std::string mask64_to_list(mask64 a);
mask64 mask64_from_list(const char* text);

// The form in addresses and commands: up to 16 hexadecimal digits, the highest first.
mask64 mask64_from_hex(std::string_view text);
std::string mask64_to_hex(mask64 a); // all 16
