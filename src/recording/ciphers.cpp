/*
 * Enciphers and deciphers the data of one picture with OpenSSL. Both directions go through
 * run_cipher(), which looks the code up in the table, fetches the cipher by OpenSSL's short name
 * and derives the initial vector from the picture's header. The header fields used for that must
 * therefore be the same when the data is deciphered.
 */
#include "recording/ciphers.h"

#include "base/text.h"

#include <algorithm>
#include <array>
#include <memory>
#include <openssl/evp.h>
#include <openssl/objects.h>
#include <openssl/provider.h>

namespace {

// The codes are OpenSSL's numbers of these ciphers. Where two names have one code, the first one is shown.
constexpr cipher_row ciphers[] = {
    {"BF-ECB", 92},       {"BF-CFB", 93},     {"BF-OFB", 94},      {"BF-CBC", 91},
    {"BLOWFISH", 93},     {"ON", 93},         {"CAST5-ECB", 109},  {"CAST5-CFB", 110},
    {"CAST5-OFB", 111},   {"CAST5-CBC", 108}, {"RC2-ECB", 38},     {"RC2-CFB", 39},
    {"RC2-OFB", 40},      {"RC2-CBC", 37},    {"RC2-40-CBC", 98},  {"RC2-64-CBC", 166},
    {"RC4", 5},           {"RC4-40", 97},     {"DES-CFB", 30},     {"DES-EDE-CFB", 60},
    {"DES-EDE3-CFB", 61}, {"DES-OFB", 45},    {"DES-EDE-OFB", 62}, {"DES-EDE3-OFB", 63},
    {"DESX-CBC", 80},     {"DES-CBC", 31},    {"DES-EDE-CBC", 43}, {"DES-EDE3-CBC", 44},
    {"DES-ECB", 29},      {"DES-EDE", 32},    {"DES-EDE3", 33},
};

using cipher_pointer = std::unique_ptr<EVP_CIPHER, decltype(&EVP_CIPHER_free)>;
using context_pointer = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

// Most of these ciphers are old enough to live in a provider that has to be asked for.
OSSL_LIB_CTX* cipher_library() {
    static OSSL_LIB_CTX* const library = [] {
        OSSL_LIB_CTX* context = OSSL_LIB_CTX_new();
        // A library context with a provider loaded by name no longer loads the default one by
        // itself, so both are named. The context is made on first use and kept until the program
        // ends.
        OSSL_PROVIDER_load(context, "default");
        OSSL_PROVIDER_load(context, "legacy");
        return context;
    }();
    return library;
}

// Time, camera and milliseconds: no two pictures of a unit share one.
std::array<uint8_t, EVP_MAX_IV_LENGTH> initial_vector(const pic_struct& pic) {
    const uint32_t time = uint32_t(pic.session_time);
    const uint32_t ms = pic.ms % 1000;
    // Time 0x4F54C3A0, camera 3 and 517 ms give 4F 54 C3 A0 03 00 02 05; the rest of the array is
    // zero. Only the camera's low byte goes in.
    return {uint8_t(time >> 24), uint8_t(time >> 16), uint8_t(time >> 8), uint8_t(time), uint8_t(pic.cam), 0,
            uint8_t(ms >> 8),    uint8_t(ms)};
}

bool run_cipher(const pic_struct& pic, int code, std::string_view key, std::span<const uint8_t> data,
                std::vector<uint8_t>& out, bool encipher) {
    // Code 0, which means no cipher, isn't in the table and is refused here too.
    if (!cipher_by_code(code) || data.empty()) {
        return false;
    }
    const cipher_pointer cipher(EVP_CIPHER_fetch(cipher_library(), OBJ_nid2sn(code), nullptr),
                                EVP_CIPHER_free);
    const context_pointer context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    // OpenSSL reads as many bytes as the cipher's key length, so a short key is filled up with
    // zeros. Characters after the 24th are ignored.
    std::array<uint8_t, EVP_MAX_KEY_LENGTH> whole_key = {};
    std::copy_n(key.begin(), std::min(key.size(), CIPHER_KEY_SIZE), whole_key.begin());
    const auto vector = initial_vector(pic);
    // Padding can add up to a block: with 8-byte blocks, 16 bytes become 24. The data must not lie
    // in the output vector, as this may move it.
    out.resize(data.size() + EVP_MAX_BLOCK_LENGTH);
    int length = 0;
    int rest = 0;
    // With ECB and CBC a wrong key mostly shows as bad padding in the final call. CFB, OFB and RC4
    // have no padding, so there it yields other bytes and true.
    if (!cipher ||
        !EVP_CipherInit_ex2(context.get(), cipher.get(), whole_key.data(), vector.data(), encipher,
                            nullptr) ||
        !EVP_CipherUpdate(context.get(), out.data(), &length, data.data(), int(data.size())) ||
        !EVP_CipherFinal_ex(context.get(), out.data() + length, &rest)) {
        out.clear();
        return false;
    }
    out.resize(size_t(length + rest));
    return true;
}

} // namespace

std::span<const cipher_row> cipher_table() {
    return ciphers;
}

const cipher_row* cipher_by_code(int code) {
    // The first row wins: 93 gives BF-CFB, though BLOWFISH and ON lead to the same code by name.
    const auto found = std::ranges::find(ciphers, code, &cipher_row::code);
    return found == std::end(ciphers) ? nullptr : found;
}

const cipher_row* cipher_by_name(std::string_view name) {
    const auto found = std::ranges::find_if(
        ciphers, [&](const cipher_row& row) { return equal_without_case(row.name, name); });
    return found == std::end(ciphers) ? nullptr : found;
}

bool record_encipher(const pic_struct& pic, int code, std::string_view key, std::span<const uint8_t> data,
                     std::vector<uint8_t>& out) {
    return run_cipher(pic, code, key, data, out, true);
}

bool record_decipher(const pic_struct& pic, int code, std::string_view key, std::span<const uint8_t> data,
                     std::vector<uint8_t>& out) {
    return run_cipher(pic, code, key, data, out, false);
}
