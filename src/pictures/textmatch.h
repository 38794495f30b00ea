#pragma once

// How texts of tills and other devices are compared, for alarms and for searches.

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

// Where a pattern first occurs, or npos. Its pieces between "*" must follow each other, with anything between
// them, and "?" is any one character. An empty pattern occurs at once.
size_t text_wildcard_match(std::string_view text, std::string_view pattern, bool fold_case = false);

// Whether the first number in a text, cut to two decimals, is = (1), < (2), > (3), <= (4) or >= (5) a value.
bool text_compare_value(std::string_view text, std::string_view value, int operand);

// Conditions, taken together from the first one on
struct text_term {
    std::string pattern = {}; // empty or "*": any text
    int operand = 0;          // 0: any number
    std::string value = {};
    bool or_next = false; // the next one may hold in place of what is before it; else both must
};
bool text_search_terms(std::string_view text, std::span<const text_term> terms);
