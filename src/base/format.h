#pragma once

// The system's own formatted output, as the log has it. It follows printf, with these differences: a null
// text prints "(null pointer)", an unknown conversion "???", 2.5 becomes 3, and zeros that fill a field leave
// no room for "0x". A line can be cut at a limit.

#include <cstdarg>
#include <cstddef>
#include <string>

using xvformat_output = void (*)(char character, void* context);

// Returns the number of characters sent. With a limit of 5 or more at most limit - 1 are sent, the last four
// of a cut text being "..." and a line feed.
int xvformat(const char* format, xvformat_output output, void* context, va_list arguments, int limit);

// Never writes past size and always terminates. Returns the length of the whole text.
int xsnprintf(char* buffer, size_t size, const char* format, ...) __attribute__((format(printf, 3, 4)));

// A text as the standard printf writes it.
std::string strprintf(const char* format, ...) __attribute__((format(printf, 1, 2)));
