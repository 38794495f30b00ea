#include "net/encode.h"

#include <cstdint>
#include <cstdio>
#include <cstring>
#include <openssl/evp.h>

namespace {

void append_hex(std::string& text, char byte) {
    char code[4];
    std::snprintf(code, sizeof code, "%%%02X", uint8_t(byte));
    text += code;
}

bool link_safe(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
           std::strchr("/-._~:", c) != nullptr;
}

} // namespace

std::string base64_encode(std::string_view data) {
    std::string text((data.size() + 2) / 3 * 4 + 1, '\0');
    const int length = EVP_EncodeBlock(reinterpret_cast<uint8_t*>(text.data()),
                                       reinterpret_cast<const uint8_t*>(data.data()), int(data.size()));
    text.resize(size_t(length));
    return text;
}

bool base64_decode(std::string_view text, std::string& data) {
    data.assign(text.size() / 4 * 3 + 3, '\0');
    const int length = EVP_DecodeBlock(reinterpret_cast<uint8_t*>(data.data()),
                                       reinterpret_cast<const uint8_t*>(text.data()), int(text.size()));
    if (length < 0) {
        data.clear();
        return false;
    }
    const size_t padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
    data.resize(size_t(length) - padding);
    return true;
}

std::string md5_hex(std::string_view data) {
    uint8_t digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    EVP_Digest(data.data(), data.size(), digest, &size, EVP_md5(), nullptr);
    std::string text;
    for (unsigned i = 0; i < size; ++i) {
        text += "0123456789abcdef"[digest[i] >> 4];
        text += "0123456789abcdef"[digest[i] & 15];
    }
    return text;
}

std::string http_url_encode(std::string_view text) {
    std::string encoded;
    for (const char c : text) {
        if (c == ' ') {
            encoded += '+';
        } else if (c == '+' || c == ',' || c == '\\' || c == '%') {
            append_hex(encoded, c);
        } else {
            encoded += c;
        }
    }
    return encoded;
}

std::string link_encode(std::string_view path) {
    std::string encoded;
    for (const char c : path) {
        if (link_safe(c)) {
            encoded += c;
        } else {
            append_hex(encoded, c);
        }
    }
    return encoded;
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
        if (uint8_t(c) < 0x20 || c == '"' || c == '\'' || c == '\\' || c == '<') {
            char code[5];
            std::snprintf(code, sizeof code, "\\x%02X", uint8_t(c));
            encoded += code;
        } else {
            encoded += c;
        }
    }
    return encoded;
}
