#include "base/ip4.h"

#include "base/format.h"

#include <bit>
#include <charconv>

std::string ip4_text(uint32_t address) {
    return strprintf("%u.%u.%u.%u", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

std::optional<uint32_t> ip4_address(std::string_view text) {
    uint32_t address = 0;
    for (int part = 0; part < 4; ++part) {
        if (part > 0 && !text.starts_with('.')) {
            return {};
        }
        text.remove_prefix(part > 0);
        uint8_t value = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        if (error != std::errc()) {
            return {};
        }
        address = address << 8 | value;
        text.remove_prefix(size_t(end - text.data()));
    }
    return text.empty() ? std::optional(address) : std::nullopt;
}

bool ip4_is_mask(uint32_t mask) {
    return std::countl_one(mask) == std::popcount(mask);
}
