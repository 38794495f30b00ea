#include "base/mask64.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

constexpr long LAST = 64;

const char* skip_spaces(const char* text) {
    return text + std::strspn(text, " ");
}

// Far values are cut so that they stay comparable.
long read_member(const char* text) {
    return std::clamp(std::strtol(text, nullptr, 10), -1L, 1000L);
}

uint32_t read_hex_word(std::string_view digits) {
    uint32_t word = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), word, 16);
    return word;
}

} // namespace

std::string mask64_to_list(mask64 a) {
    std::string list;
    for (const int first : a & ~mask64(a.bits() << 1)) { // of each run
        int last = first;
        while (a.has(last + 1)) {
            last++;
        }
        if (!list.empty()) {
            list += ',';
        }
        list += std::to_string(first);
        if (last > first) {
            list += '-' + std::to_string(last);
        }
    }
    return list;
}

mask64 mask64_from_list(const char* text) {
    mask64 mask;
    for (text = skip_spaces(text); *text; text = skip_spaces(text)) {
        long first = read_member(text);
        if (first < 1 || first > LAST) {
            first = LAST;
        }
        long last = first;
        text += std::strcspn(text, ",-");
        if (*text == ',' && text[1] == '-') {
            text++;
        }
        if (*text == '-') {
            text = skip_spaces(text + 1);
            if (*text) {
                last = std::min(read_member(text), LAST);
                text += std::strcspn(text, ",-");
            }
        }
        for (long member = first; member <= last; member++) {
            mask.add(int(member));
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
