#include "recording/eventpictures.h"

#include <gtest/gtest.h>

namespace {

constexpr int32_t TEN = 1330941600; // o'clock
constexpr int32_t MINUTE = 60;
using spans = std::vector<time_span>;

TEST(event_pictures, tells_for_which_times_nothing_is_recorded) {
    std::vector<stored_partition> recordings(4);
    const auto record = [&](size_t number, int32_t from, int32_t to) {
        recordings[number].record.start_time = TEN + from * MINUTE;
        recordings[number].record.end_time = TEN + to * MINUTE - 1;
    };
    record(0, 0, 60);
    record(1, 10, 20);  // of the other domain
    record(2, 63, 70);  // a gap that doesn't count
    record(3, 80, 120); // one that does
    EXPECT_EQ(uncovered_times(recordings, {0, TEN + 80 * MINUTE}),
              (spans{{0, TEN}, {TEN + 70 * MINUTE, TEN + 80 * MINUTE}}));
    EXPECT_EQ(uncovered_times(recordings, {TEN - 60 * MINUTE, TEN}), (spans{{TEN - 60 * MINUTE, TEN}}));
    EXPECT_EQ(uncovered_times(recordings, {TEN + 30 * MINUTE, TEN + 40 * MINUTE}), spans());
    EXPECT_EQ(uncovered_times({}, {TEN, TEN + 1}), (spans{{TEN, TEN + 1}}));
}

} // namespace
