#include "base/mask64.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

TEST(mask64, list) {
    const struct {
        const char* typed;
        const char* shown;
    } cases[] = {
        {"1-4,6", "1-4,6"},
        {"32,33", "32-33"},
        {"5-3", ""},
        {"7-", "7"},
        {"0", "64"},
        {"1,,2", "1-2,64"},
        {"3,-5", "3-5"},
        {"1-100", "1-64"},
        {"", ""},
        {"  ", ""},
        {"1 - 4", "1-4"},
        {"1, 2", "1-2"},
        {"65", "64"},
        {"-5", ""},
        {"1-2000000000", "1-64"},
        {"x", "64"},
        {"1-3-5", "1-3"},
        {"70-80", "64"},
        {"4-99999999999999999999", "4-64"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(mask64_to_list(mask64_from_list(row.typed)), row.shown) << '"' << row.typed << '"';
    }
}

TEST(mask64, longest_list_reads_back) {
    mask64 pairs(0xDB6DB6DB, 0xB6DB6DB6);
    EXPECT_EQ(mask64_from_list(mask64_to_list(pairs).c_str()), pairs);
}

TEST(mask64, hex) {
    EXPECT_EQ(mask64_from_hex("1F"), mask64(0x1F, 0));
    EXPECT_EQ(mask64_from_hex("100000000"), mask64(0, 1));
    EXPECT_EQ(mask64_from_hex("FFFFFFFFFFFFFFFF"), ~mask64());
    EXPECT_EQ(mask64_from_hex("0123456789abcdef9999"), mask64(0x89abcdef, 0x01234567));
    EXPECT_EQ(mask64_from_hex(""), mask64());
}

TEST(mask64, members_count_from_1) {
    mask64 cameras = mask64::first(3);
    cameras.add(64);
    cameras.add(65);
    cameras.add(0);
    cameras.remove(2);
    std::vector<int> members;
    for (int camera : cameras) {
        members.push_back(camera);
    }
    EXPECT_EQ(members, (std::vector<int>{1, 3, 64}));
    EXPECT_TRUE(cameras.has(64));
    EXPECT_FALSE(cameras.has(0) || cameras.has(2) || cameras.has(65));
    EXPECT_EQ(mask64_to_hex(cameras), "8000000000000005");
    EXPECT_EQ(mask64_from_hex(mask64_to_hex(cameras)), cameras);
    EXPECT_EQ(mask64::first(64), ~mask64());
    cameras.add(camera_number::at(32));
    cameras.remove(1);
    EXPECT_EQ(cameras, mask64(4, 0x80000001));
    EXPECT_EQ((~cameras).count(), 61);
}

} // namespace
