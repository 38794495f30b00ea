#pragma once

// IPv4 addresses, in host byte order, and their dotted text.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

std::string ip4_text(uint32_t address);
std::optional<uint32_t> ip4_address(std::string_view text); // nothing for any other text
bool ip4_is_mask(uint32_t mask); // ones, then zeros

constexpr bool ip4_is_group(uint32_t address) { // of multicast
    return address >> 28 == 0xE;
}
