#include "base/utf8.h"

namespace {

constexpr uint32_t HIGHEST_CODEPOINT = 0x1FFFFF;

// How a first byte of each form looks, and the bits that it carries.
struct utf8_form {
    uint8_t mask;
    uint8_t lead;
    uint32_t limit; // the first code point that needs a longer form
};

constexpr utf8_form forms[] = {
    {0x80, 0x00, 0x80},
    {0xE0, 0xC0, 0x800},
    {0xF0, 0xE0, 0x10000},
    {0xF8, 0xF0, HIGHEST_CODEPOINT + 1},
};

} // namespace

int utf8_to_codepoint(std::string_view text, uint32_t* codepoint) {
    if (text.empty()) {
        return 0;
    }
    const uint8_t first = uint8_t(text[0]);
    for (size_t extra = 0; extra < std::size(forms); extra++) {
        const utf8_form& form = forms[extra];
        if ((first & form.mask) != form.lead) {
            continue;
        }
        if (text.size() <= extra) {
            return 0;
        }
        uint32_t value = first & uint8_t(~form.mask);
        for (size_t i = 1; i <= extra; i++) {
            const uint8_t byte = uint8_t(text[i]);
            if ((byte & 0xC0) != 0x80) {
                return 0;
            }
            value = value << 6 | (byte & 0x3F);
        }
        *codepoint = value;
        return int(extra + 1);
    }
    return 0;
}

int codepoint_to_utf8(uint32_t codepoint, char bytes[4]) {
    for (int extra = 0; extra < int(std::size(forms)); extra++) {
        if (codepoint >= forms[extra].limit) {
            continue;
        }
        for (int i = extra; i > 0; i--) {
            bytes[i] = char(0x80 | (codepoint & 0x3F));
            codepoint >>= 6;
        }
        bytes[0] = char(forms[extra].lead | codepoint);
        return extra + 1;
    }
    return 0;
}

int utf16_to_codepoint(const uint16_t* units, uint32_t* codepoint) {
    if (units[0] < 0xD800 || units[0] > 0xDFFF) {
        *codepoint = units[0];
        return 1;
    }
    *codepoint = uint32_t(units[0] - 0xD7C0) << 10 | (units[1] & 0x3FF);
    return 2;
}

int utf16_to_utf8(const uint16_t* units, char bytes[4], int* byte_count) {
    uint32_t codepoint = 0;
    const int used = utf16_to_codepoint(units, &codepoint);
    *byte_count = codepoint_to_utf8(codepoint, bytes);
    return *byte_count ? used : 0;
}

size_t utf8_mark_size(std::string_view text) {
    constexpr std::string_view MARK = "\xEF\xBB\xBF";
    return text.starts_with(MARK) ? MARK.size() : 0;
}

bool is_utf8(std::string_view text) {
    while (!text.empty()) {
        uint32_t character = 0;
        char bytes[4];
        const int size = utf8_to_codepoint(text, &character);
        if (size <= 0 || character > 0x10FFFF || (character >= 0xD800 && character < 0xE000) ||
            codepoint_to_utf8(character, bytes) != size) {
            return false;
        }
        text.remove_prefix(size_t(size));
    }
    return true;
}

std::u32string utf8_to_codepoints(std::string_view text) {
    std::u32string codepoints;
    uint32_t codepoint = 0;
    while (const int used = utf8_to_codepoint(text, &codepoint)) {
        codepoints += char32_t(codepoint);
        text.remove_prefix(size_t(used));
    }
    return codepoints;
}

size_t codepoints_length(const uint32_t* text) {
    size_t length = 0;
    while (text[length]) {
        length++;
    }
    return length;
}

size_t utf8_fit_length(std::string_view text, size_t limit) {
    size_t length = 0;
    uint32_t codepoint = 0;
    while (const int used = utf8_to_codepoint(text.substr(length), &codepoint)) {
        if (length + size_t(used) > limit) {
            break;
        }
        length += size_t(used);
    }
    return length;
}

std::string_view utf8_cut(std::string_view text, size_t size) {
    if (text.size() <= size) {
        return text;
    }
    while (size > 0 && (text[size] & 0xC0) == 0x80) {
        --size;
    }
    return text.substr(0, size);
}

size_t utf8_copy_fit(char* destination, std::string_view text, size_t limit) {
    return text.copy(destination, utf8_fit_length(text, limit));
}

uint32_t ascii_to_upper(uint32_t value) {
    return value >= 'a' && value <= 'z' ? value - 32 : value;
}
