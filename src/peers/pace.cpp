#include "peers/pace.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace {

using namespace std::chrono_literals;

constexpr double FIRST = 64e3, SLOWEST = 16e3; // bytes a second
constexpr double AT_ONCE = 0.02;               // seconds that may leave together,
constexpr double LEAST_AT_ONCE = 3e3;          // and bytes
constexpr double MEASURED = 0.2;               // seconds that must be known,
constexpr double LEAST_MEASURED = 30e3;        // and bytes

constexpr double BAD_LINE = 0.06; // loses so much by itself,
constexpr double CHANCE = 3e3;    // and bytes more in a single measurement
constexpr double BREAK = 0.5;     // more is lost when it is broken for a moment
constexpr auto QUEUE = 150ms;     // waits on the way when it is full, before anything is lost

// The longer nothing is lost the faster it grows.
constexpr double CAREFUL = 1.02, BOLD = 1.25, BOLDEST = 1.5;
constexpr double USED = 0.6, UNUSED = 0.2; // of what might have left

constexpr double FREED = 0.9; // of a full line, until what waits on the way has left
constexpr auto SETTLES = 300ms;
constexpr int MOST_ROOM = 3;

} // namespace

datagram_pace::datagram_pace() : rate(FIRST), growth(BOLDEST) {}

double datagram_pace::room(time now) {
    const double passed = std::chrono::duration<double>(now - last).count();
    begun = last == time() ? now : begun;
    last = now;
    credit = std::min(credit + rate * passed, std::max(rate * AT_ONCE, LEAST_AT_ONCE));
    return credit;
}

void datagram_pace::sent(size_t bytes) {
    credit -= double(bytes);
    left += double(bytes);
}

void datagram_pace::learn(uint32_t measurement, size_t size, bool has_arrived, time now) {
    if (measurement != count) {
        return;
    }
    known += double(size);
    lost += has_arrived ? 0 : double(size);
    if (known >= std::max(rate * MEASURED, LEAST_MEASURED)) {
        change_rate(now);
    }
}

void datagram_pace::change_rate(time now) {
    const double share = std::max(lost - CHANCE, 0.0) / known;
    const bool is_break = share > BREAK && !was_break;
    was_break = is_break;
    if (share > BAD_LINE && !is_break) {
        slow_down(1 - share, SETTLES, now);
        return;
    }
    const double used = left / (rate * std::chrono::duration<double>(now - begun).count());
    if (used > USED && !is_break) {
        rate *= growth;
        growth = std::min(1 + (growth - 1) * BOLD, BOLDEST);
    } else if (used < UNUSED) { // nobody knows any more whether the line has room for it
        rate = std::max(rate * FREED, FIRST);
        growth = BOLDEST;
    }
    begin_measurement(now);
}

// Where others keep the line full it makes room only a few times, until the line was free again.
void datagram_pace::learn_delay(time::duration round_trip, time now) {
    shortest = std::min(shortest, round_trip);
    const auto queue = round_trip - shortest;
    if (queue <= QUEUE) {
        made_room = 0;
    } else if (now >= settled && made_room < MOST_ROOM) {
        ++made_room;
        slow_down(growth > BOLD ? 1 / growth : 1, std::max<time::duration>(SETTLES, 4 * queue), now);
    }
}

void datagram_pace::slow_down(double factor, time::duration pause, time now) {
    rate = std::max(rate * factor * FREED, SLOWEST);
    growth = CAREFUL;
    settled = now + pause;
    begin_measurement(now);
}

void datagram_pace::begin_measurement(time now) {
    begun = now;
    left = known = lost = 0;
    ++count;
}
