#pragma once

// Texts: case, trimming, comparing and numbers. Only the letters a-z and A-Z have a case here.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// For the fixed fields of records: copies up to n characters and always terminates, so the destination holds
// n + 1 bytes.
char* str_ncopy(char* destination, const char* source, size_t n);

constexpr char lower_case(char c) {
    return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c;
}
constexpr char upper_case(char c) {
    return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c;
}
constexpr bool is_digit(char c) {
    return c >= '0' && c <= '9';
}
constexpr bool is_control(char c) {
    return (c >= 0 && c < ' ') || c == 0x7F;
}
std::string str_copy_lower(std::string_view text);
std::string str_copy_upper(std::string_view text);

// These change the text and return its new length. White space is blank, tab, CR, LF, VT and FF.
size_t str_trim(std::string& text);
size_t str_trim_left(std::string& text);
size_t str_trim_right(std::string& text);
size_t str_strip_set(std::string& text, std::string_view set);
size_t str_strip_left_set(std::string& text, std::string_view set);
size_t str_strip_right_set(std::string& text, std::string_view set);

std::string_view str_trimmed(std::string_view text); // leaves the text itself as it is

// The next word between blanks, taken from the text; empty at its end.
std::string_view str_take_word(std::string_view& text);

// The pieces between these characters, empty ones too: one more than there are separators.
std::vector<std::string_view> str_split(std::string_view text, std::string_view separators);

size_t str_pad_right(std::string& text, char character, size_t width); // returns the length before
size_t str_span_right(std::string_view text, std::string_view set);    // trailing characters of the set

bool str_is_digits(std::string_view text); // also when empty
bool str_is_hex(std::string_view text);

// Without regard to case: the difference of the first characters that differ, 0 when equal.
int str_icmp(std::string_view a, std::string_view b);
int str_nicmp(std::string_view a, std::string_view b, size_t n);
const char* str_istr(const char* text, const char* key); // null when not found
bool equal_without_case(std::string_view a, std::string_view b);
struct less_without_case {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return str_icmp(a, b) < 0; }
};

const void* mem_find(const void* data, size_t length, const void* pattern, size_t pattern_length);

// A positive width fills up with zeros behind the sign, a negative one with blanks on the right.
std::string int_format(int32_t value, int width);
std::string hex_format(uint32_t value, int width);
std::string u64_format_grouped(uint64_t value, char group); // groups of three digits; 0: none
std::string hex_word(uint32_t value);                       // 4 digits, or 8 from 0x10000 on
std::string hex_byte(uint8_t value);

int scale_ppm(double factor, int n); // n x factor / 1000000
