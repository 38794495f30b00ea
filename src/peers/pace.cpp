#include "peers/pace.h"

#include <algorithm>
#include <chrono>

namespace {

constexpr double SLOWEST = 16e3;
constexpr double AT_ONCE = 0.02;  // seconds that may leave together
constexpr double MEASURED = 0.2;  // seconds that must be known,
constexpr double LEAST = 50e3;    // and bytes
constexpr double BAD_LINE = 0.06; // loses so much by itself

} // namespace

size_t datagram_pace::room(time now, size_t wanted) {
    const double passed = std::chrono::duration<double>(now - last).count();
    last = now;
    credit = std::min(credit + rate * passed, std::max(rate * AT_ONCE, 3000.0));
    was_short = was_short || credit < double(wanted);
    return size_t(std::max(credit, 0.0));
}

bool datagram_pace::learn(uint64_t arrived, uint64_t missing) {
    known += arrived + missing;
    lost += missing;
    if (double(known) < std::max(rate * MEASURED, LEAST)) {
        return false;
    }
    const double share = double(lost) / double(known);
    if (share > BAD_LINE) {
        rate = std::max(rate * (1 - std::min(share, 0.9)), SLOWEST);
        found_limit = true;
    } else if (was_short) {
        rate *= found_limit ? 1.0625 : 1.5;
    }
    known = lost = 0;
    was_short = false;
    return true;
}
