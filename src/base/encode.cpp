#include "base/encode.h"

#include <cstdint>
#include <openssl/evp.h>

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
