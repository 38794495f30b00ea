#include "sound/blocktime.h"

#include <cstdint>
#include <functional>
#include <gtest/gtest.h>

namespace {

constexpr int64_t BLOCK = 50'000, BEGIN = 1'800'000'000'000'000;

// How far the time of the last of so many blocks is from the truth, where each is noticed so much later
int64_t error_after(int blocks, const std::function<int64_t(int number)>& delay) {
    block_time time;
    int64_t error = 0;
    for (int number = 0; number < blocks; ++number) {
        const int64_t begun = BEGIN + number * BLOCK;
        error = time.next(begun + delay(number), BLOCK) - begun;
    }
    return error;
}

TEST(blocktime, follows_the_earliest_blocks) {
    EXPECT_EQ(error_after(2, [](int number) { return number == 0 ? 125'000 : 0; }), 0);
    EXPECT_EQ(error_after(200, [](int number) { return number % 3 * 60'000; }), 0);
    EXPECT_EQ(error_after(30, [](int number) { return number < 10 ? 0 : 150'000; }), 0); // a busy moment
    // A sound card that is slow by one in a thousand, and a clock that is set in both directions
    EXPECT_NEAR(double(error_after(4000, [](int number) { return number * 50; })), 4000 * 50, 20000);
    EXPECT_EQ(error_after(50, [](int number) { return number < 20 ? 0 : 3'600'000'000; }), 3'600'000'000);
    EXPECT_EQ(error_after(50, [](int number) { return number < 20 ? 0 : -3'600'000'000; }), -3'600'000'000);
}

} // namespace
