#include "pictures/textmatch.h"

#include "base/text.h"
#include "base/utf8.h"
#include "hub/config.h"
#include "os/log.h"

#include <algorithm>
#include <cstdint>
#include <string>

namespace {

constexpr size_t LONGEST_NUMBER = 16;

size_t character_length(std::string_view text) {
    uint32_t codepoint;
    return config.unicode ? size_t(std::max(utf8_to_codepoint(text, &codepoint), 1)) : 1;
}

// The length of what a piece of a pattern covers at the beginning of a text; npos when it doesn't fit.
size_t covered(std::string_view text, std::string_view piece) {
    size_t place = 0;
    for (const char c : piece) {
        if (place >= text.size() || (c != '?' && c != text[place])) {
            return text.npos;
        }
        place += c == '?' ? character_length(text.substr(place)) : 1;
    }
    return place;
}

struct found_piece {
    size_t begin;
    size_t end;
};

found_piece find_piece(std::string_view text, std::string_view piece, size_t from) {
    if (piece.find('?') == piece.npos) {
        const size_t begin = text.find(piece, from);
        return {begin, begin + piece.size()};
    }
    for (size_t begin = from; begin < text.size(); begin += character_length(text.substr(begin))) {
        if (const size_t length = covered(text.substr(begin), piece); length != text.npos) {
            return {begin, begin + length};
        }
    }
    return {text.npos, 0};
}

// The first number without its sign, as digits with at most two behind the point
std::string_view number_in(std::string_view text) {
    text.remove_prefix(size_t(std::ranges::find_if(text, is_digit) - text.begin()));
    size_t end = 0;
    size_t point = text.npos;
    for (; end < std::min(text.size(), LONGEST_NUMBER) && (point == text.npos || end <= point + 2); ++end) {
        if (text[end] == '.' && point == text.npos) {
            point = end;
        } else if (!is_digit(text[end])) {
            break;
        }
    }
    return text.substr(0, end);
}

int64_t hundredths(std::string_view number) {
    number = number_in(number);
    const size_t point = std::min(number.find('.'), number.size());
    int64_t value = 0;
    for (size_t i = 0; i < point + 3; ++i) {
        if (i != point) {
            value = value * 10 + (i < number.size() ? number[i] - '0' : 0);
        }
    }
    return value;
}

} // namespace

size_t text_wildcard_match(std::string_view text, std::string_view pattern, bool fold_case) {
    if (fold_case) {
        return text_wildcard_match(str_copy_upper(text), str_copy_upper(pattern));
    }
    size_t first = text.npos;
    size_t place = 0;
    for (size_t end; !pattern.empty(); pattern.remove_prefix(std::min(end + 1, pattern.size()))) {
        end = std::min(pattern.find('*'), pattern.size());
        if (end == 0) {
            continue;
        }
        const found_piece found = find_piece(text, pattern.substr(0, end), place);
        if (found.begin == text.npos) {
            return text.npos;
        }
        first = std::min(first, found.begin);
        place = found.end;
    }
    return first == text.npos ? 0 : first;
}

bool text_compare_value(std::string_view text, std::string_view value, int operand) {
    constexpr const char* signs[] = {"?", "=", "<", ">", "<=", ">="};
    const std::string number(number_in(text));
    if (number.empty() || operand < 1 || operand > 5) {
        return false;
    }
    log_printf(LOG_DEBUG, "ADDTEXT: text_compare_value: Found value %s.\n", number.c_str());
    const std::string wanted(value);
    const bool below_zero = str_trimmed(value).starts_with('-');
    const int64_t difference = hundredths(number) - (below_zero ? -1 : 1) * hundredths(value);
    const bool holds[] = {false, difference == 0, difference<0, difference> 0, difference <= 0,
                          difference >= 0};
    if (holds[operand]) {
        log_printf(LOG_DEBUG, "ADDTEXT: text_compare_value: success: %s %s %s.\n", number.c_str(),
                   signs[operand], wanted.c_str());
    } else {
        log_printf(LOG_DEBUG, "ADDTEXT: text_compare_value: failed: %s is not %d %s.\n", number.c_str(),
                   operand, wanted.c_str());
    }
    return holds[operand];
}

bool text_search_terms(std::string_view text, std::span<const text_term> terms) {
    bool all = true;
    bool either = false;
    for (const text_term& term : terms) {
        const bool holds = text_wildcard_match(text, term.pattern) != text.npos &&
                           (term.operand == 0 || text_compare_value(text, term.value, term.operand));
        all = either ? all || holds : all && holds;
        either = term.or_next;
    }
    return all;
}
