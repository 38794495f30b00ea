#include "sound/blocktime.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int64_t MOST_DELAY = 200'000; // more: the clock was set, or nothing was heard meanwhile
constexpr int WATCHED = 100;            // blocks

} // namespace

int64_t block_time::next(int64_t latest, int64_t length) {
    const int64_t delay = latest - time;
    least_delay = std::min(least_delay, delay);
    if (delay < 0 || delay > MOST_DELAY) {
        begin_at(latest);
    } else if (++blocks == WATCHED) { // clocks differ; half of it, since the machine may have been busy
        begin_at(time + least_delay / 2);
    }
    return std::exchange(time, time + length);
}

void block_time::begin_at(int64_t when) {
    time = when;
    least_delay = INT64_MAX;
    blocks = 0;
}
