#include "base/format.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

namespace {

void append(char character, void* text) {
    *static_cast<std::string*>(text) += character;
}

// Not checked by the compiler: some formats are meant to be wrong.
std::string format_limited(int limit, int* length, const char* format, ...) {
    std::string text;
    va_list arguments;
    va_start(arguments, format);
    *length = xvformat(format, append, &text, arguments, limit);
    va_end(arguments);
    return text;
}

template <class... ARGUMENTS> std::string format(const char* pattern, ARGUMENTS... arguments) {
    int length = 0;
    const std::string text = format_limited(0, &length, pattern, arguments...);
    EXPECT_EQ(length, int(text.size())) << pattern;
    return text;
}

TEST(format, integers) {
    EXPECT_EQ(format("%5d|%-5d|%05d", 42, 42, -42), "   42|42   |-0042");
    EXPECT_EQ(format("%#x %#x %#06x %#8x %#o", 255, 0, 255, 255, 8), "0xff 0 0000ff     0xff 010");
    EXPECT_EQ(format("%+u %.0d % d %+d", 5, 0, 7, -7), "+5 0  7 -7");
    EXPECT_EQ(format("%llx %hd %lu", 0x123456789LL, 65535, 0x123456789UL), "123456789 -1 4886718345");
    EXPECT_EQ(format("%*d|%*d|%.*d", 4, 1, -4, 1, 3, 1), "   1|1   |001");
    EXPECT_EQ(format("%07.7u: '%s' ", 1234u, "wdog"), "0001234: 'wdog' ");
    EXPECT_EQ(format("%zu %d", size_t(1) << 40, 9), "1099511627776 9");
    EXPECT_EQ(format("%d", -2147483647 - 1), "-2147483648");
}

TEST(format, texts) {
    EXPECT_EQ(format("%s", static_cast<const char*>(nullptr)), "(null pointer)");
    EXPECT_EQ(format("%.3s|%5s|%-5s|%c%%", "abcdef", "ab", "ab", 'x'), "abc|   ab|ab   |x%");
    EXPECT_EQ(format("%k%d %", 5), "???5 ???");
}

TEST(format, floating_point) {
    EXPECT_EQ(format("%e %.2f %.2f", 0.0, 9.999, -0.5), "0.000000e+00 10.00 -0.50");
    EXPECT_EQ(format("%g %g %g %g %#g", 100000.0, 1e6, 0.0001234, 1e-5, 1.0),
              "100000 1e+06 0.0001234 1e-05 1.00000");
    EXPECT_EQ(format("%.2f %.2f %.2f %.0f", 0.006, 0.0006, 0.0951, 0.06), "0.01 0.00 0.10 0");
    EXPECT_EQ(format("%.1e %.0e %E", 9.99, 9.9, 1.5e300), "1.0e+01 1e+01 1.500000E+300");
    EXPECT_EQ(format("%08.2f|%8.2f|%-8.2f|", -1.25, 1.25, 1.25), "-0001.25|    1.25|1.25    |");
    EXPECT_EQ(format("%f %G", INFINITY, NAN), "inf NAN");
    EXPECT_EQ(format("%f", 1e308).size(), 316u);
    EXPECT_EQ(format("%.3f %.17g %.17g", 2251799813685249.5, 0.1, 1.0 / 3),
              "2251799813685249.500 0.10000000000000001 0.33333333333333331");
    EXPECT_EQ(format("%.0f %.0f %.2f %.1e %.0f", 2.5, -0.5, 0.125, 1.25, 2.4999999999999996),
              "3 -1 0.13 1.3e+00 2");
    EXPECT_EQ(format("%.2f %.3g", 1.005, 1.005), "1.00 1"); // a little less than it looks
}

TEST(format, limit) {
    int length = 0;
    const std::string long_text(300, 'a');
    EXPECT_EQ(format_limited(192, &length, "%s", long_text.c_str()), std::string(187, 'a') + "...\n");
    EXPECT_EQ(length, 191);
    EXPECT_EQ(format_limited(192, &length, "%s", std::string(187, 'b').c_str()),
              std::string(187, 'b') + "...\n");
    EXPECT_EQ(format_limited(192, &length, "%s\n", std::string(185, 'b').c_str()),
              std::string(185, 'b') + "\n");
    EXPECT_EQ(format_limited(4, &length, "%s", "no limit"), "no limit");
}

TEST(format, bounded) {
    char buffer[5] = {'x', 'x', 'x', 'x', 'x'};
    EXPECT_EQ(xsnprintf(buffer, 4, "%d", 123456), 6);
    EXPECT_STREQ(buffer, "123");
    EXPECT_EQ(buffer[4], 'x');
    EXPECT_EQ(xsnprintf(nullptr, 0, "%d", 12), 2);
}

} // namespace
