#include "base/escape.h"

#include "base/text.h"
#include "base/utf8.h"

#include <algorithm>
#include <charconv>

namespace {

bool is_one_of(char c, std::string_view set) {
    return set.find(c) != std::string_view::npos;
}

bool is_unreserved(char c) { // it may stand anywhere in an address
    return is_digit(c) || (lower_case(c) >= 'a' && lower_case(c) <= 'z') || is_one_of(c, "-._~");
}

std::string percent_encode(std::string_view text, bool (*unsafe)(char)) {
    std::string encoded;
    for (const char c : text) {
        if (unsafe(c)) {
            encoded += '%' + hex_byte(uint8_t(c));
        } else {
            encoded += c;
        }
    }
    return encoded;
}

// The value of exactly that many hexadecimal digits, or -1
int hex_value(std::string_view digits, size_t count) {
    int value = 0;
    if (digits.size() < count) {
        return -1;
    }
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + count, value, 16);
    return error == std::errc() && end == digits.data() + count && digits[0] != '-' ? value : -1;
}

} // namespace

std::string http_url_decode(std::string_view text) {
    std::string decoded;
    decoded.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        const std::string_view rest = text.substr(i + 1);
        if (text[i] == '+') {
            decoded += ' ';
        } else if (const int byte = hex_value(rest, 2); text[i] == '%' && byte >= 0) {
            decoded += char(byte);
            i += 2;
        } else if (const int unit = rest.starts_with('u') ? hex_value(rest.substr(1), 4) : -1;
                   text[i] == '%' && unit >= 0) {
            char bytes[4];
            decoded.append(bytes, size_t(codepoint_to_utf8(uint32_t(unit), bytes)));
            i += 5;
        } else {
            decoded += text[i];
        }
    }
    return decoded;
}

std::string http_url_encode(std::string_view text) {
    std::string encoded = percent_encode(text, [](char c) { return is_one_of(c, "+,\\%"); });
    std::ranges::replace(encoded, ' ', '+');
    return encoded;
}

std::string login_encode(std::string_view text) {
    return percent_encode(text, [](char c) { return !is_unreserved(c); });
}

std::string login_decode(std::string_view text) {
    return http_url_decode(percent_encode(text, [](char c) { return c == '+'; }));
}

std::string form_encode(std::string_view value) {
    return percent_encode(value, [](char c) { return is_one_of(c, "%+\"\r\n"); });
}

std::string link_encode(std::string_view path) {
    return percent_encode(path, [](char c) { return !is_unreserved(c) && !is_one_of(c, "/:"); });
}

std::string list_encode(std::string_view text) {
    return percent_encode(text, [](char c) { return uint8_t(c) <= ' ' || is_one_of(c, ",%"); });
}

std::string html_encode(std::string_view text) {
    std::string encoded;
    for (const char c : text) {
        switch (c) {
        case '&':
            encoded += "&amp;";
            break;
        case '<':
            encoded += "&lt;";
            break;
        case '>':
            encoded += "&gt;";
            break;
        case '"':
            encoded += "&quot;";
            break;
        default:
            encoded += c;
        }
    }
    return encoded;
}

std::string script_encode(std::string_view text) {
    std::string encoded;
    for (const char c : text) {
        if (uint8_t(c) < ' ' || is_one_of(c, "\"'\\<")) {
            encoded += "\\x" + hex_byte(uint8_t(c));
        } else {
            encoded += c;
        }
    }
    return encoded;
}
