#include "peers/pace.h"

#include <algorithm>
#include <chrono>

namespace {

using namespace std::chrono_literals;

constexpr double SLOWEST = 16e3;
constexpr double AT_ONCE = 0.02; // seconds that may leave together,
constexpr double LEAST_AT_ONCE = 3e3;
constexpr double MEASURED = 0.2; // seconds that must be known,
constexpr double LEAST_MEASURED = 50e3;
constexpr double BAD_LINE = 0.06; // loses so much by itself
constexpr double BREAK = 0.5;     // of the line: what it can carry is found anew
constexpr auto SETTLES = 300ms;

} // namespace

double datagram_pace::room(time now, size_t wanted) {
    const double passed = std::chrono::duration<double>(now - last).count();
    last = now;
    credit = std::min(credit + rate * passed, std::max(rate * AT_ONCE, LEAST_AT_ONCE));
    was_short = was_short || credit < double(wanted);
    return credit;
}

void datagram_pace::learn(uint32_t measurement, size_t size, bool has_arrived, time now) {
    if (measurement != count) {
        return;
    }
    known += double(size);
    lost += has_arrived ? 0 : double(size);
    if (known >= std::max(rate * MEASURED, LEAST_MEASURED)) {
        change_rate();
        settled = found_limit ? now + SETTLES : now;
    }
}

void datagram_pace::change_rate() {
    const double share = lost / known;
    if (share > BAD_LINE) {
        rate = std::max(rate * (1 - std::min(share, 0.9)), SLOWEST);
        found_limit = share < BREAK;
    } else if (was_short) {
        rate *= found_limit ? 1.0625 : 1.5;
    }
    known = lost = 0;
    was_short = false;
    ++count;
}
