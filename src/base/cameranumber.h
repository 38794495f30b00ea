#pragma once

// A camera as people count it, from 1. What is kept for each camera stands in a table at its index, from 0.

#include <compare>
#include <cstddef>

inline constexpr int MAX_CAMERAS = 32;

class camera_number {
  public:
    constexpr camera_number() = default; // none
    constexpr explicit camera_number(int from_1) : value(from_1) {}
    static constexpr camera_number at(size_t index) { return camera_number(int(index + 1)); }

    constexpr int number() const { return value; }
    constexpr size_t index() const { return size_t(value - 1); }
    constexpr bool is_valid() const { return value >= 1 && value <= MAX_CAMERAS; }
    constexpr auto operator<=>(const camera_number&) const = default;

  private:
    int value = 0;
};
