#pragma once

// UTF-8, UTF-16 and code points. Overlong forms and surrogates are taken as they come.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

int utf8_to_codepoint(std::string_view text, uint32_t* codepoint);  // bytes used; 0 when invalid
int codepoint_to_utf8(uint32_t codepoint, char bytes[4]);           // bytes written; 0 above 0x1FFFFF
int utf16_to_codepoint(const uint16_t* units, uint32_t* codepoint); // units used, 1 or 2
int utf16_to_utf8(const uint16_t* units, char bytes[4], int* byte_count);

size_t utf8_mark_size(std::string_view text); // of the byte order mark with which some editors begin; else 0
bool is_utf8(std::string_view text);          // each character in its one right form, and no surrogates

std::u32string utf8_to_codepoints(std::string_view text); // up to the first invalid sequence
size_t codepoints_length(const uint32_t* text);

// The length of the longest run of whole characters within the limit.
size_t utf8_fit_length(std::string_view text, size_t limit);
// The text cut to that size, without half a character at its end. Bytes that are no UTF-8 stay.
std::string_view utf8_cut(std::string_view text, size_t size);
size_t utf8_copy_fit(char* destination, std::string_view text, size_t limit); // writes no terminator

uint32_t ascii_to_upper(uint32_t value);
