#include "base/text.h"
#include "base/bits.h"
#include "base/escape.h"
#include "base/path.h"
#include "base/random.h"
#include "base/sections.h"
#include "base/utf8.h"
#include "drivers/gpiopins.h"
#include "drivers/sdslot.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

namespace {

TEST(text, trimming) {
    const struct {
        const char* text;
        const char* left;
        const char* right;
    } cases[] = {
        {" a b\r\n", "a b\r\n", " a b"}, {"\t \v", "", ""}, {"", "", ""}, {"\xA0 ", "\xA0 ", "\xA0"}};
    for (const auto& row : cases) {
        std::string left = row.text;
        std::string right = row.text;
        EXPECT_EQ(str_trim_left(left), std::strlen(row.left));
        EXPECT_EQ(left, row.left);
        EXPECT_EQ(str_trim_right(right), std::strlen(row.right));
        EXPECT_EQ(right, row.right);
    }
}

TEST(text, comparing_without_case) {
    EXPECT_LT(str_icmp("abc", "ABD"), 0);
    EXPECT_EQ(str_icmp("Abc", "aBC"), 0);
    EXPECT_GT(str_icmp("abcd", "ABC"), 0);
    EXPECT_GT(str_icmp("[", "a"), 0); // letters compare as capitals
    EXPECT_EQ(str_nicmp("abcX", "ABCy", 3), 0);
    const char* const line = "User-AGENT: x";
    EXPECT_EQ(str_istr(line, "agent"), line + 5);
    EXPECT_EQ(str_istr(line, "agents"), nullptr);
    EXPECT_EQ(str_istr("", ""), nullptr);
}

TEST(text, numbers) {
    EXPECT_EQ(int_format(-42, 5), "-0042");
    EXPECT_EQ(int_format(42, -5), "42   ");
    EXPECT_EQ(hex_format(255, 4), "00FF");
    EXPECT_EQ(u64_format_grouped(1234567, ','), "1,234,567");
    EXPECT_EQ(u64_format_grouped(123, ','), "123");
    EXPECT_EQ(hex_word(0xABC) + hex_word(0x12345) + hex_byte(7), "0ABC0001234507");
}

TEST(text, splitting) {
    using pieces = std::vector<std::string_view>;
    EXPECT_EQ(str_split("a,,b,", ","), (pieces{"a", "", "b", ""}));
    EXPECT_EQ(str_split("a;b c", "; "), (pieces{"a", "b", "c"}));
    EXPECT_EQ(str_split("", ","), pieces{""});
}

TEST(escape, what_is_written_is_read_back) {
    std::string all;
    for (int c = 0; c < 256; ++c) {
        all += char(c);
    }
    for (const auto encode : {http_url_encode, form_encode, link_encode}) {
        EXPECT_EQ(http_url_decode(encode(all)), all);
    }
    EXPECT_EQ(http_url_encode("a b+c,d\\e%f/"), "a+b%2Bc%2Cd%5Ce%25f/");
    EXPECT_EQ(form_encode("50 % \"x\"\r\n"), "50 %25 %22x%22%0D%0A");
    EXPECT_EQ(link_encode("/a b?\xC3\xA9"), "/a%20b%3F%C3%A9");
    EXPECT_EQ(http_url_decode("%u20AC%2z%"), "\xE2\x82\xAC%2z%");
    EXPECT_EQ(script_encode("</a>'\n"), "\\x3C/a>\\x27\\x0A");
}

// One text for each case: sections as "[name]", lines as "key=value" or "(text)".
TEST(sections, reading) {
    const struct {
        std::string_view file;
        const char* read;
    } cases[] = {
        {"", ""},
        {"[a]\r\nx=1\r\n\r\n[b]\r\n", "[a]x=1[b]"},
        {"[a]\ny=2\n[a]\ny=3", "[a]y=2[a]y=3"}, // again the same name, no end of line
        {"  [ a b ] rest\n\t x = 1 = 2 \n", "[a b]x=1 = 2"},
        {"# [no]\n[a]\n  #x=1\nx=#1\n", "[a]x=#1"},
        {"x=1\n[a]\n", "[]x=1[a]"}, // before the first section
        {"[a]\nsome text\nx=\n=1\n", "[a](some text)x==1"},
        {"[open\nx=[1]\n[]\n", "[open]x=[1][]"},
        {std::string_view("[a]\nx=1\n\0\0\n[b]\n", 16), "[a]x=1"}, // filled up with zeros
    };
    for (const auto& row : cases) {
        std::string read;
        for (const text_section& section : read_sections(row.file)) {
            read += "[" + section.name + "]";
            for (const section_line& line : section.lines) {
                const bool plain = line.text.find('=') == std::string::npos;
                read += plain ? "(" + line.text + ")" : line.key + "=" + line.value;
            }
        }
        EXPECT_EQ(read, row.read) << row.file;
    }
}

TEST(path, building) {
    EXPECT_EQ(path_cat("dir", "file"), "dir/file");
    EXPECT_EQ(path_cat("C:", "file"), "C:file");
    EXPECT_EQ(path_join("hd0:", "file"), "hd0:file");
    EXPECT_EQ(path_join("dir", "/file"), "/dir/file");
    EXPECT_EQ(path_join("/dir/", "file"), "/dir/file");
}

TEST(path, splitting) {
    EXPECT_EQ(path_root("hd0:a/b"), "hd0:");
    EXPECT_EQ(path_root("\\hdd0\\a"), "/hdd0");
    EXPECT_EQ(path_root("a/b"), "");
    EXPECT_EQ(path_bare_name("/hdd0/"), "hdd0");
    EXPECT_EQ(path_bare_name("hd0:"), "hd0");
    EXPECT_EQ(path_bare_name(":x"), "");
    EXPECT_EQ(path_dir_part("hd0:a/b.c"), "hd0:a/");
    EXPECT_EQ(path_file_part("hd0:b.c"), "b.c");
    EXPECT_EQ(path_extension("a.b/c"), "");
    EXPECT_EQ(path_extension("a/b.c.sfm"), "sfm");
    EXPECT_EQ(path_set_extension("a.b/c.d.e", ".txt"), "a.b/c.txt");
    EXPECT_EQ(path_set_extension("a.b/c.d", ""), "a.b/c");
}

TEST(random, sequences) {
    for (const uint16_t expected : {0x196C, 0x32D8, 0x65B0, 0x4B61, 0x16C2}) {
        EXPECT_EQ(lfsr_rand16(), expected);
    }
    for (const uint32_t expected : {0x020FBF8C, 0x041F7F18, 0x083EFE30, 0x107DFC61, 0x20FBF8C2}) {
        EXPECT_EQ(lfsr_rand32(), expected);
    }
    lfsr_seed16(0);
    for (const uint16_t expected : {0x0FED, 0x1FDB, 0x3FB7, 0x7F6F}) {
        EXPECT_EQ(lfsr_rand16(), expected);
    }
    for (int call = 5; call < 32768; call++) {
        ASSERT_NE(lfsr_rand16(), 0) << call;
    }
    EXPECT_EQ(lfsr_rand16(), 0);
}

TEST(bits, report_fields) {
    uint8_t bytes[4] = {0xFF, 0xFF, 0xFF, 0xFF};
    report_put_bits(bytes, 6, 12, 0xABC);
    EXPECT_EQ(bytes[0], 0x3F);
    EXPECT_EQ(bytes[1], 0xAF);
    EXPECT_EQ(bytes[2], 0xFE);
    EXPECT_EQ(report_get_bits32(bytes, 6, 12), 0xABCu);
    EXPECT_EQ(report_get_bits16(bytes, 6, 12), int16_t(0xFABC));
    EXPECT_EQ(report_get_bits8(bytes, 6, 20), 0xBC);
}

TEST(utf8, codepoints) {
    const struct {
        std::string bytes;
        uint32_t codepoint;
    } cases[] = {{"a", 'a'}, {"\xC3\xA9", 0xE9}, {"\xE2\x82\xAC", 0x20AC}, {"\xF0\x9F\x98\x80", 0x1F600}};
    for (const auto& row : cases) {
        uint32_t codepoint = 0;
        EXPECT_EQ(utf8_to_codepoint(row.bytes, &codepoint), int(row.bytes.size()));
        EXPECT_EQ(codepoint, row.codepoint);
        char bytes[4];
        const int length = codepoint_to_utf8(codepoint, bytes);
        EXPECT_EQ(std::string(bytes, size_t(length)), row.bytes);
    }
    for (const char* invalid : {"\x80", "\xC3\x41", "\xE2\x82", "\xF8\x80\x80\x80\x80", ""}) {
        uint32_t codepoint = 0;
        EXPECT_EQ(utf8_to_codepoint(invalid, &codepoint), 0);
    }
    char bytes[4];
    EXPECT_EQ(codepoint_to_utf8(0x200000, bytes), 0);
    const uint16_t pair[] = {0xD83D, 0xDE00};
    uint32_t codepoint = 0;
    EXPECT_EQ(utf16_to_codepoint(pair, &codepoint), 2);
    EXPECT_EQ(codepoint, 0x1F600u);
    EXPECT_EQ(utf8_fit_length("\xC3\xA9\xC3\xA9\xC3\xA9", 5), 4u);
}

TEST(sdslot, one_line_for_both_slots) {
    EXPECT_EQ(sdmmc_slot_enable(1, 0, 1), -1);
    EXPECT_EQ(sdmmc_slot_enable(0, 0, 1), 0);
    EXPECT_EQ(sdmmc_slot_enable(16, 0, 1), 0);
    EXPECT_EQ(sdmmc_slot_enable(0, 0, 0), 0);
    EXPECT_EQ(gpio_read_pin(80), 0);
    EXPECT_EQ(sdmmc_slot_enable(16, 0, 0), 0);
    EXPECT_EQ(gpio_read_pin(80), 1);
}

} // namespace
