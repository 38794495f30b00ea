#include "recording/ciphers.h"

#include <gtest/gtest.h>

namespace {

constexpr std::string_view KEY = "0123456789ABCDEF01234567";

pic_struct picture() {
    pic_struct pic = {};
    pic.cam = 3;
    pic.session_time = 1296554400;
    pic.ms = 250;
    return pic;
}

std::span<const uint8_t> bytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// The same bytes as: openssl enc -bf-cfb -K 30313233343536373839414243444546 -iv 4d47d9a0030000fa
TEST(Ciphers, EnciphersAsOtherProgramsDecipher) {
    std::vector<uint8_t> out;
    ASSERT_TRUE(record_encipher(picture(), 93, KEY, bytes("HELLO JPEG"), out));
    EXPECT_EQ(out, (std::vector<uint8_t>{0x33, 0x7b, 0x93, 0x9f, 0x53, 0x63, 0x32, 0x4a, 0x2d, 0x16}));
}

TEST(Ciphers, EveryCipherComesBack) {
    const std::string data(1001, 'x');
    for (const cipher_row& row : cipher_table()) {
        std::vector<uint8_t> secret;
        std::vector<uint8_t> plain;
        ASSERT_TRUE(record_encipher(picture(), row.code, KEY, bytes(data), secret)) << row.name;
        EXPECT_NE(std::string(secret.begin(), secret.end()).substr(0, 100), data.substr(0, 100)) << row.name;
        ASSERT_TRUE(record_decipher(picture(), row.code, KEY, secret, plain)) << row.name;
        EXPECT_EQ(std::string(plain.begin(), plain.end()), data) << row.name;
    }
}

TEST(Ciphers, RefusesWhatItDoesNotKnow) {
    std::vector<uint8_t> out;
    EXPECT_FALSE(record_encipher(picture(), 7, KEY, bytes("x"), out));
    EXPECT_EQ(cipher_by_name("blowfish")->code, 93);
    EXPECT_EQ(cipher_by_name("rot13"), nullptr);
}

} // namespace
