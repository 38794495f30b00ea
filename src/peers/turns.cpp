#include "peers/turns.h"

#include <algorithm>

namespace {

using namespace std::chrono_literals;

constexpr auto MOMENT = 200ms;           // so long a picture may wait,
constexpr size_t LEAST_AHEAD = 64 << 10; // or behind so many bytes

} // namespace

bool watched_turns::has_room(const line_load& line, time now) {
    std::lock_guard guard(lock);
    return is_free(line, now);
}

bool watched_turns::take(stream from, bool is_key, const line_load& line, time now) {
    std::lock_guard guard(lock);
    if (!is_free(line, now) && now - last < WATCHED_PAUSE) {
        next = next.value_or(from);
        return false;
    }
    if (is_key && next.value_or(from) != from && behind.insert(from).second) {
        return false; // only once, since the other one may have gone
    }
    next.reset();
    behind.clear();
    last = now;
    return true;
}

// What the line carries is known only while it always has something to do. Else it carries at least as much
// as in any moment lately.
bool watched_turns::is_free(const line_load& line, time now) {
    least_waiting = std::min(least_waiting, line.waiting);
    if (const auto passed = now - moment; passed >= MOMENT) {
        const double share = std::chrono::duration<double>(MOMENT) / passed;
        const auto measured = size_t(double(line.left - std::min(left, line.left)) * share);
        carried = least_waiting > 0 ? measured : std::max(measured, carried - carried / 64);
        least_waiting = line.waiting;
        moment = now;
        left = line.left;
    }
    return line.waiting <= std::max(carried, LEAST_AHEAD);
}
