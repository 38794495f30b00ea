#pragma once

// Time-based GUIDs, and the two forms in which they are written.

#include <array>
#include <compare>
#include <cstdint>
#include <span>
#include <string>

struct uuid {
    uint32_t time_low = 0;
    uint16_t time_mid = 0;
    uint16_t time_hi_and_version = 0;
    uint8_t clock_seq_hi_and_reserved = 0;
    uint8_t clock_seq_low = 0;
    std::array<uint8_t, 6> node{};

    auto operator<=>(const uuid&) const = default;
};

void uuid_create(uuid& id);
inline bool uuid_is_nil(const uuid& id) {
    return id == uuid{};
}
std::string uuid_to_text(const uuid& id);
void uuid_to_disk(const uuid& id, std::span<uint8_t, 16> bytes);
uuid uuid_from_disk(std::span<const uint8_t, 16> bytes);
