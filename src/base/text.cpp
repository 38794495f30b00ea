#include "base/text.h"

#include "base/format.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr std::string_view WHITE_SPACE = "\f \r\n\v\t";

std::string pad_number(std::string digits, int width) {
    const size_t wanted = size_t(std::abs(width));
    if (width < 0 && digits.size() < wanted) {
        digits.resize(wanted, ' ');
    } else if (digits.size() < wanted) {
        digits.insert(digits[0] == '-' ? 1 : 0, wanted - digits.size(), '0');
    }
    return digits;
}

} // namespace

char* str_ncopy(char* destination, const char* source, size_t n) {
    const size_t length = strnlen(source, n);
    std::memcpy(destination, source, length);
    destination[length] = 0;
    return destination;
}

std::string str_copy_lower(std::string_view text) {
    std::string copy(text);
    std::transform(copy.begin(), copy.end(), copy.begin(), lower_case);
    return copy;
}

std::string str_copy_upper(std::string_view text) {
    std::string copy(text);
    std::transform(copy.begin(), copy.end(), copy.begin(), upper_case);
    return copy;
}

size_t str_trim(std::string& text) {
    return str_strip_set(text, WHITE_SPACE);
}

size_t str_trim_left(std::string& text) {
    return str_strip_left_set(text, WHITE_SPACE);
}

size_t str_trim_right(std::string& text) {
    return str_strip_right_set(text, WHITE_SPACE);
}

size_t str_strip_set(std::string& text, std::string_view set) {
    str_strip_right_set(text, set);
    return str_strip_left_set(text, set);
}

size_t str_strip_left_set(std::string& text, std::string_view set) {
    text.erase(0, text.find_first_not_of(set));
    return text.size();
}

size_t str_strip_right_set(std::string& text, std::string_view set) {
    text.resize(text.size() - str_span_right(text, set));
    return text.size();
}

std::string_view str_trimmed(std::string_view text) {
    text.remove_suffix(str_span_right(text, WHITE_SPACE));
    text.remove_prefix(std::min(text.find_first_not_of(WHITE_SPACE), text.size()));
    return text;
}

std::string_view str_take_word(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    const std::string_view word = text.substr(0, text.find_first_of(" \t"));
    text.remove_prefix(word.size());
    return word;
}

std::vector<std::string_view> str_split(std::string_view text, std::string_view separators) {
    std::vector<std::string_view> pieces;
    for (size_t end; (end = text.find_first_of(separators)) != text.npos; text.remove_prefix(end + 1)) {
        pieces.push_back(text.substr(0, end));
    }
    pieces.push_back(text);
    return pieces;
}

size_t str_pad_right(std::string& text, char character, size_t width) {
    const size_t length = text.size();
    text.resize(std::max(length, width), character);
    return length;
}

size_t str_span_right(std::string_view text, std::string_view set) {
    return text.size() - (text.find_last_not_of(set) + 1); // npos + 1 is 0
}

bool str_is_digits(std::string_view text) {
    return std::all_of(text.begin(), text.end(), is_digit);
}

bool str_is_hex(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char character) {
        return is_digit(character) || (upper_case(character) >= 'A' && upper_case(character) <= 'F');
    });
}

int str_icmp(std::string_view a, std::string_view b) {
    return str_nicmp(a, b, std::max(a.size(), b.size()));
}

int str_nicmp(std::string_view a, std::string_view b, size_t n) {
    const auto character = [](std::string_view text, size_t i) {
        return i < text.size() ? static_cast<unsigned char>(upper_case(text[i])) : 0;
    };
    for (size_t i = 0; i < n; i++) {
        const int difference = character(a, i) - character(b, i);
        if (difference || i >= a.size()) {
            return difference;
        }
    }
    return 0;
}

const char* str_istr(const char* text, const char* key) {
    const size_t length = std::strlen(key);
    for (; *text; text++) {
        if (str_nicmp({text, strnlen(text, length)}, {key, length}, length) == 0) {
            return text;
        }
    }
    return nullptr;
}

bool equal_without_case(std::string_view a, std::string_view b) {
    return a.size() == b.size() && str_icmp(a, b) == 0;
}

const void* mem_find(const void* data, size_t length, const void* pattern, size_t pattern_length) {
    return memmem(data, length, pattern, pattern_length);
}

std::string int_format(int32_t value, int width) {
    return pad_number(std::to_string(value), width);
}

std::string hex_format(uint32_t value, int width) {
    return pad_number(strprintf("%X", value), width);
}

std::string u64_format_grouped(uint64_t value, char group) {
    std::string text = std::to_string(value);
    for (size_t place = text.size(); group && place > 3;) {
        place -= 3;
        text.insert(place, 1, group);
    }
    return text;
}

std::string hex_word(uint32_t value) {
    return strprintf("%0*X", value < 0x10000 ? 4 : 8, value);
}

std::string hex_byte(uint8_t value) {
    return strprintf("%02X", value);
}

int scale_ppm(double factor, int n) {
    return int(n * factor / 1000000);
}
