#pragma once

// Dates as HTTP writes them: "Sun, 06 Nov 1994 08:49:37 GMT".

#include <cstdint>
#include <string>
#include <string_view>

std::string web_date(int64_t seconds);

// Also with dashes between day, month and year, and a year of two digits.
bool parse_web_date(std::string_view text, int64_t& seconds);
