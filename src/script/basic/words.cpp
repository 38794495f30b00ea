/*
 * Cuts a line of BASIC into words and lets a parser step through them. basic_read_line() takes off
 * the line number and then moves one position through the text, which the helpers advance past
 * what they read. Names are stored in capitals, so the words compared with them must be capitals
 * too. The list closes with an end word, at which the basic_words methods stop. These look at the
 * current word and move on only when it fits.
 */
#include "script/basic/words.h"

#include "base/text.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

// Bounds the copy made for each number; digits beyond it start another word.
constexpr size_t LONGEST_NUMBER = 400;

bool is_letter(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

bool goes_on_in_name(char c) {
    return is_letter(c) || is_digit(c) || c == '_' || c == '.' || c == '@';
}

bool is_type_sign(char c) {
    return c == '$' || c == '%' || c == '!' || c == '#';
}

basic_word take_number(std::string_view text, size_t& at) {
    basic_word word = {.is = basic_word::what::number, .text = {}, .value = {}, .at = at};
    if (text.substr(at, 1) == "&" && (lower_case(text.substr(at + 1, 1).empty() ? 0 : text[at + 1]) == 'h')) {
        // Eight digits fill just 32 bits, so &HFFFFFFFF comes out as -1. With no digit behind &H,
        // end stays at the start and the value is 0.
        const std::string digits(text.substr(at + 2, 8));
        char* end;
        word.value = int32_t(uint32_t(strtoul(digits.c_str(), &end, 16)));
        at += 2 + size_t(end - digits.c_str());
        return word;
    }
    const std::string rest(text.substr(at, LONGEST_NUMBER));
    size_t length = 0;
    bool is_real = false;
    while (length < rest.size() && (is_digit(rest[length]) || rest[length] == '.')) {
        is_real |= rest[length++] == '.';
    }
    // An E belongs to the number only with a digit behind it, or a plus or minus and a digit. That
    // way 10ELSE is read as 10 and the name ELSE.
    if (length + 1 < rest.size() && lower_case(rest[length]) == 'e' &&
        (is_digit(rest[length + 1]) ||
         (length + 2 < rest.size() && (rest[length + 1] == '-' || rest[length + 1] == '+') &&
          is_digit(rest[length + 2])))) {
        is_real = true;
        // Passes the E and the character after it, be it a digit or a plus or minus.
        length += 2;
        while (length < rest.size() && is_digit(rest[length])) {
            length++;
        }
    }
    const double value = strtod(rest.substr(0, length).c_str(), nullptr);
    const char type = length < rest.size() ? rest[length] : 0;
    if (type == '#' || type == '!' || type == '%') {
        at++;
    }
    at += length;
    // Without a type sign, 7 is whole and 7.0 or 7E0 single. 3000000000 is single too, since it
    // doesn't fit int32_t.
    if (type == '#') {
        word.value = basic_value::real(value);
    } else if (type == '!' || is_real || std::fabs(value) > INT32_MAX) {
        word.value = basic_value::single(value);
    } else {
        word.value = int32_t(value);
    }
    return word;
}

basic_word take_sign(std::string_view text, size_t& at) {
    basic_word word = {.is = basic_word::what::sign, .text = std::string(1, text[at]), .value = {}, .at = at};
    at++;
    // Joins <=, <> and >= only; "=<" stays two words.
    if (at < text.size() && ((word.text == "<" && (text[at] == '=' || text[at] == '>')) ||
                             (word.text == ">" && text[at] == '='))) {
        word.text += text[at++];
    }
    return word;
}

} // namespace

basic_line basic_read_line(std::string_view text) {
    basic_line line;
    text = str_trimmed(text);
    size_t digits = 0;
    while (digits < text.size() && is_digit(text[digits])) {
        digits++;
    }
    // Nine digits always fit an int. A longer run isn't taken as a line number and stays in the
    // text as an ordinary number.
    if (digits > 0 && digits < 10) {
        line.number = atoi(std::string(text.substr(0, digits)).c_str());
        text = str_trimmed(text.substr(digits));
    }
    line.text = text;
    for (size_t at = 0; at < text.size();) {
        const char c = text[at];
        if (c == ' ' || c == '\t') {
            at++;
        } else if (c == '"') {
            // Without a closing quote the text runs to the end of the line; at then lies one past
            // the size, which ends the loop.
            const size_t end = std::min(text.find('"', at + 1), text.size());
            line.words.push_back(
                {basic_word::what::text, std::string(text.substr(at + 1, end - at - 1)), {}, at});
            at = end + 1;
        } else if (is_digit(c) || (c == '.' && at + 1 < text.size() && is_digit(text[at + 1])) ||
                   (c == '&' && at + 1 < text.size() && lower_case(text[at + 1]) == 'h')) {
            line.words.push_back(take_number(text, at));
        } else if (is_letter(c)) {
            const size_t begin = at;
            while (at < text.size() && goes_on_in_name(text[at])) {
                at++;
            }
            // Adds 0 or 1: a single type sign belongs to the name and closes it.
            at += at < text.size() && is_type_sign(text[at]);
            line.words.push_back(
                {basic_word::what::name, str_copy_upper(text.substr(begin, at - begin)), {}, begin});
            // REM itself stays as a word, but its remark isn't cut up, so quotes or colons in it
            // mean nothing. An apostrophe leaves no word at all.
            if (line.words.back().text == "REM") {
                break;
            }
        } else if (c == '\'') {
            break;
        } else {
            line.words.push_back(take_sign(text, at));
        }
    }
    line.words.push_back({basic_word::what::end, "", {}, text.size()});
    return line;
}

bool basic_words::is(std::string_view wanted) const {
    const basic_word& word = peek();
    // Quoted texts never match, so the text ":" isn't mistaken for the end of a statement.
    return (word.is == basic_word::what::sign || word.is == basic_word::what::name) && word.text == wanted;
}

bool basic_words::at_end() const {
    // ELSE closes the statement before it, whereas skip_statement() runs past ELSE to the next
    // colon or the end.
    return peek().is == basic_word::what::end || is(":") || is("ELSE");
}

bool basic_words::accept(std::string_view wanted) {
    const bool is_there = is(wanted);
    next += is_there;
    return is_there;
}

void basic_words::expect(std::string_view wanted) {
    if (!accept(wanted)) {
        basic_fail(BASIC_SYNTAX);
    }
}

std::string basic_words::name() {
    if (peek().is != basic_word::what::name) {
        basic_fail(BASIC_SYNTAX);
    }
    return take().text;
}

int basic_words::line_number() {
    if (peek().is != basic_word::what::number) {
        basic_fail(BASIC_NO_LINE_NUMBER);
    }
    return take().value.integer();
}

void basic_words::skip_statement() {
    // Stops on the colon without taking it.
    while (peek().is != basic_word::what::end && !is(":")) {
        next++;
    }
}
