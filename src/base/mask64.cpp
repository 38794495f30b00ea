#include "base/mask64.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

constexpr int LAST_BIT = 63;

const char* skip_spaces(const char* text) {
    return text + std::strspn(text, " ");
}

// A member typed as a number, as its bit; far values are cut so that they stay comparable.
long read_bit(const char* text) {
    return std::clamp(std::strtol(text, nullptr, 10), -1L, 1000L) - 1;
}

uint32_t read_hex_word(std::string_view digits) {
    uint32_t word = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), word, 16);
    return word;
}

} // namespace

std::string mask64_to_list(mask64 a) {
    std::string list;
    for (int first = 0; first <= LAST_BIT; first++) {
        if (!mask64_test(a, first)) {
            continue;
        }
        int last = first;
        while (mask64_test(a, last + 1)) {
            last++;
        }
        if (!list.empty()) {
            list += ',';
        }
        list += std::to_string(first + 1);
        if (last > first) {
            list += '-' + std::to_string(last + 1);
        }
        first = last;
    }
    return list;
}

mask64 mask64_from_list(const char* text) {
    mask64 mask;
    for (text = skip_spaces(text); *text; text = skip_spaces(text)) {
        long first = read_bit(text);
        if (first < 0 || first > LAST_BIT) {
            first = LAST_BIT;
        }
        long last = first;
        text += std::strcspn(text, ",-");
        if (*text == ',' && text[1] == '-') {
            text++;
        }
        if (*text == '-') {
            text = skip_spaces(text + 1);
            if (*text) {
                last = std::min<long>(read_bit(text), LAST_BIT);
                text += std::strcspn(text, ",-");
            }
        }
        for (long bit = first; bit <= last; bit++) {
            mask64_set(mask, unsigned(bit));
        }
        if (*text == ',') {
            text++;
        }
    }
    return mask;
}

mask64 mask64_from_hex(std::string_view text) {
    text = text.substr(0, 16);
    const size_t high_digits = text.size() > 8 ? text.size() - 8 : 0;
    return {read_hex_word(text.substr(high_digits)), read_hex_word(text.substr(0, high_digits))};
}

std::string mask64_to_hex(mask64 a) {
    char digits[17];
    std::snprintf(digits, sizeof digits, "%08X%08X", a.high, a.low);
    return digits;
}
