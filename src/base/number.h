#pragma once

// Numbers in texts, as people, pages and files write them.

#include <algorithm>
#include <charconv>
#include <optional>
#include <string_view>

// Takes the number that the text begins with, after white space and with either sign. Nothing, and the text
// stays as it is, without a number or when it does not fit the type.
template <class T = int> std::optional<T> take_number(std::string_view& text, int base = 10) {
    std::string_view digits = text.substr(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    if (digits.starts_with('+') && !digits.starts_with("+-")) {
        digits.remove_prefix(1);
    }
    T value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
    if (error != std::errc()) {
        return {};
    }
    text = digits.substr(size_t(end - digits.data()));
    return value;
}

// Whatever follows it is ignored.
template <class T = int> std::optional<T> leading_number(std::string_view text, int base = 10) {
    return take_number<T>(text, base);
}

// Nothing may follow it.
template <class T = int> std::optional<T> whole_number(std::string_view text, int base = 10) {
    const std::optional<T> value = take_number<T>(text, base);
    return text.empty() ? value : std::nullopt;
}
