#include "disks/keyboards.h"
#include "disks/device.h"
#include "display/monitorkeys.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

using words = std::vector<uint32_t>;

words read_words(const open_device& keyboard, size_t most) {
    words read(most);
    const int64_t size = keyboard.read(0, read.data(), most * sizeof(uint32_t), 0);
    read.resize(size < 0 ? 0 : size_t(size) / sizeof(uint32_t));
    return read;
}

TEST(keyboards, words) {
    keyboard_join(2, "Test");
    keyboard_key(2, 30, true); // before anybody listens
    open_device keyboard;
    ASSERT_EQ(keyboard.open("KBD2"), 0);

    constexpr int LEFT_SHIFT = 42, RIGHT_ALT = 100, A = 30, META = 125;
    const std::pair<int, bool> typed[] = {{LEFT_SHIFT, true}, {A, true},           {A, false},
                                          {RIGHT_ALT, true},  {A, true},           {META, true},
                                          {META, true},       {LEFT_SHIFT, false}, {META, false},
                                          {META, false},      {RIGHT_ALT, false},  {A, false}};
    for (const auto& [key, down] : typed) {
        keyboard_key(2, key, down);
    }
    EXPECT_EQ(read_words(keyboard, 2), (words{0x1001E, 0x8001001E}));
    EXPECT_EQ(read_words(keyboard, 100), (words{0x21001E, 0x21007D, 0x8020007D, 0x8000001E}));
    keyboard_key(2, 0x160, true); // no key of a keyboard, nor "enter" with others
    EXPECT_EQ(read_words(keyboard, 100), words());

    for (int key = 1; key <= 130; ++key) { // the oldest go first
        keyboard_key(2, 1 + key % 10, true);
    }
    EXPECT_EQ(read_words(keyboard, 200).size(), 128U);
}

TEST(keyboards, a_reader_waits_for_a_key) {
    keyboard_join(3, "Test");
    open_device keyboard;
    ASSERT_EQ(keyboard.open("KBD3"), 0);
    uint32_t word = 0;
    std::thread reader([&] { EXPECT_EQ(keyboard.read(0, &word, sizeof word), 4); });
    keyboard_key(3, 57, true);
    reader.join();
    EXPECT_EQ(word, 57U);
}

TEST(keyboards, keys_of_symbols) {
    const std::pair<uint32_t, int> symbols[] = {{'a', 30},    {'A', 30},    {'?', 53},    {'~', 41},
                                                {' ', 57},    {0xFF0D, 28}, {0xFFC9, 88}, {0xFF9E, 82},
                                                {0xFFB5, 76}, {0xFFE1, 42}, {0x20AC, 0},  {0, 0}};
    for (const auto& [symbol, key] : symbols) {
        EXPECT_EQ(key_of_symbol(symbol), key) << std::hex << symbol;
    }
}

} // namespace
