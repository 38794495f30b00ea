#include "script/qnc/tokens.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <map>

namespace {

const std::map<std::string_view, token_code> KEYWORDS = {
    {"auto", TOKEN_AUTO},         {"break", TOKEN_BREAK},
    {"case", TOKEN_CASE},         {"char", TOKEN_CHAR},
    {"const", TOKEN_CONST},       {"continue", TOKEN_CONTINUE},
    {"default", TOKEN_DEFAULT},   {"do", TOKEN_DO},
    {"double", TOKEN_DOUBLE},     {"else", TOKEN_ELSE},
    {"enum", TOKEN_ENUM},         {"extern", TOKEN_EXTERN},
    {"float", TOKEN_FLOAT},       {"for", TOKEN_FOR},
    {"goto", TOKEN_GOTO},         {"if", TOKEN_IF},
    {"int", TOKEN_INT},           {"long", TOKEN_LONG_TYPE},
    {"register", TOKEN_REGISTER}, {"return", TOKEN_RETURN},
    {"short", TOKEN_SHORT},       {"signed", TOKEN_SIGNED},
    {"sizeof", TOKEN_SIZEOF},     {"static", TOKEN_STATIC},
    {"struct", TOKEN_STRUCT},     {"switch", TOKEN_SWITCH},
    {"typedef", TOKEN_TYPEDEF},   {"union", TOKEN_UNION},
    {"unsigned", TOKEN_UNSIGNED}, {"void", TOKEN_VOID},
    {"volatile", TOKEN_VOLATILE}, {"while", TOKEN_WHILE},
};

constexpr std::pair<std::string_view, uint16_t> LONG_SIGNS[] = {
    {"...", TOKEN_MORE},
    {"<<=", TOKEN_SHIFT_LEFT + TOKEN_ASSIGNS},
    {">>=", TOKEN_SHIFT_RIGHT + TOKEN_ASSIGNS},
    {"!=", TOKEN_NOT_EQUAL},
    {"&&", TOKEN_AND},
    {"||", TOKEN_OR},
    {"++", TOKEN_INCREMENT},
    {"--", TOKEN_DECREMENT},
    {"->", TOKEN_ARROW},
    {"<<", TOKEN_SHIFT_LEFT},
    {">>", TOKEN_SHIFT_RIGHT},
    {"<=", TOKEN_LESS_EQUAL},
    {">=", TOKEN_GREATER_EQUAL},
    {"==", TOKEN_EQUAL},
    {"+=", '+' + TOKEN_ASSIGNS},
    {"-=", '-' + TOKEN_ASSIGNS},
    {"*=", '*' + TOKEN_ASSIGNS},
    {"/=", '/' + TOKEN_ASSIGNS},
    {"%=", '%' + TOKEN_ASSIGNS},
    {"&=", '&' + TOKEN_ASSIGNS},
    {"|=", '|' + TOKEN_ASSIGNS},
    {"^=", '^' + TOKEN_ASSIGNS},
};

bool is_digit(char c) {
    return c >= '0' && c <= '9';
}

bool is_word(char c) {
    return is_digit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

int digit_value(char c) {
    return is_digit(c) ? c - '0' : (c | 0x20) >= 'a' && (c | 0x20) <= 'f' ? (c | 0x20) - 'a' + 10 : 99;
}

class scanner {
  public:
    explicit scanner(std::string_view text) : rest(text) {}

    std::vector<script_token> run() {
        while (!rest.empty()) {
            scan_one();
        }
        add(TOKEN_END);
        return std::move(tokens);
    }

  private:
    [[noreturn]] void fail(script_error error) const { throw script_fault{error, place}; }

    script_token& add(uint16_t code) {
        tokens.emplace_back().code = code;
        tokens.back().place = place;
        return tokens.back();
    }

    char ahead(size_t distance) const { return distance < rest.size() ? rest[distance] : 0; }

    void scan_one() {
        const char c = rest.front();
        if (c == ' ' || c == '\n' || c == '\r' || c == '\t') {
            rest.remove_prefix(1);
        } else if (rest.starts_with("/*")) {
            take_marker();
        } else if (is_digit(c) || (c == '.' && is_digit(ahead(1)))) {
            take_number();
        } else if (is_word(c)) {
            take_word();
        } else if (c == '"') {
            take_text();
        } else if (c == '\'') {
            take_character();
        } else {
            take_sign();
        }
    }

    void take_marker() {
        const size_t end = rest.find("*/");
        if (end == std::string_view::npos) {
            fail(UNTERMINATED_COMMENT);
        }
        const std::string marker(rest.substr(2, end - 2));
        if (source_place read; sscanf(marker.c_str(), "%d:%d", &read.file, &read.line) == 2) {
            place = read;
        }
        rest.remove_prefix(end + 2);
    }

    void take_word() {
        const size_t length = size_t(std::ranges::find_if_not(rest, is_word) - rest.begin());
        const std::string_view word = rest.substr(0, length);
        if (const auto keyword = KEYWORDS.find(word); keyword != KEYWORDS.end()) {
            add(keyword->second);
        } else {
            add(TOKEN_NAME).text = word;
        }
        rest.remove_prefix(length);
    }

    void take_number() {
        size_t length = 0;
        bool is_real = false;
        const bool is_hex = rest[0] == '0' && (ahead(1) | 0x20) == 'x';
        while (is_word(ahead(length)) || ahead(length) == '.' ||
               (!is_hex && length > 0 && (rest[length - 1] | 0x20) == 'e' &&
                (ahead(length) == '+' || ahead(length) == '-'))) {
            is_real |= !is_hex && (ahead(length) == '.' || (ahead(length) | 0x20) == 'e');
            length++;
        }
        std::string number(rest.substr(0, length));
        rest.remove_prefix(length);
        char* end = nullptr;
        if (is_real) {
            add(TOKEN_REAL).real = strtod(number.c_str(), &end);
            end += (*end | 0x20) == 'f' || (*end | 0x20) == 'l';
        } else {
            script_token& token = add(TOKEN_INTEGER);
            const long long value = strtoll(number.c_str(), &end, 0);
            // All 32 bits can be written in hexadecimal and octal; a decimal number ends at the highest int.
            token.number =
                number[0] == '0' ? int32_t(uint32_t(value)) : int32_t(std::min<long long>(value, INT32_MAX));
            for (; *end && is_suffix(*end); end++) {
                token.is_unsigned |= (*end | 0x20) == 'u';
                token.code = (*end | 0x20) == 'l' ? uint16_t(TOKEN_LONG) : token.code;
            }
            if (token.is_unsigned) {
                token.number = int32_t(uint32_t(std::min<long long>(value, UINT32_MAX)));
            }
        }
        if (*end) {
            fail(LEXICAL_ERROR);
        }
    }

    static bool is_suffix(char c) { return (c | 0x20) == 'u' || (c | 0x20) == 'l'; }

    // One character of a literal
    char take_escaped() {
        const char c = rest.front();
        rest.remove_prefix(1);
        if (c != '\\' || rest.empty()) {
            return c;
        }
        const char escaped = rest.front();
        if (escaped >= '0' && escaped <= '7') {
            return take_digits(8, 3);
        }
        rest.remove_prefix(1);
        if (escaped == 'x') {
            return take_digits(16, SIZE_MAX);
        }
        static constexpr std::string_view LETTERS = "abfnrtv", MEANT = "\a\b\f\n\r\t\v";
        const size_t letter = LETTERS.find(escaped);
        return letter == std::string_view::npos ? escaped : MEANT[letter];
    }

    char take_digits(int base, size_t most) {
        uint32_t value = 0;
        for (size_t count = 0; count < most && !rest.empty() && digit_value(rest.front()) < base; count++) {
            value = value * uint32_t(base) + uint32_t(digit_value(rest.front()));
            rest.remove_prefix(1);
        }
        return char(value);
    }

    void take_text() {
        rest.remove_prefix(1);
        if (tokens.empty() || tokens.back().code != TOKEN_TEXT) {
            add(TOKEN_TEXT);
        }
        std::string& text = tokens.back().text;
        while (!rest.empty() && rest.front() != '"') {
            text += take_escaped();
        }
        if (rest.empty()) {
            fail(UNTERMINATED_STRING);
        }
        rest.remove_prefix(1);
    }

    void take_character() {
        rest.remove_prefix(1);
        if (rest.empty() || rest.front() == '\'') {
            fail(UNTERMINATED_CHARACTER);
        }
        add(TOKEN_CHARACTER).number = int8_t(take_escaped());
        const size_t end = rest.find('\'');
        if (end == std::string_view::npos) {
            fail(UNTERMINATED_CHARACTER);
        }
        rest.remove_prefix(end + 1);
    }

    void take_sign() {
        for (const auto& [sign, code] : LONG_SIGNS) {
            if (rest.starts_with(sign)) {
                add(code);
                rest.remove_prefix(sign.size());
                return;
            }
        }
        static constexpr std::string_view SIGNS = "()[]{},;:?.=!~<>+-*/%&|^";
        if (SIGNS.find(rest.front()) == std::string_view::npos) {
            fail(LEXICAL_ERROR);
        }
        add(uint8_t(rest.front()));
        rest.remove_prefix(1);
    }

    std::string_view rest;
    source_place place;
    std::vector<script_token> tokens;
};

} // namespace

std::vector<script_token> script_tokens(std::string_view text) {
    return scanner(text).run();
}
