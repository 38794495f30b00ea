#include "peers/turns.h"

bool watched_turns::take(stream from, bool is_key, size_t waiting, os_clock::time_point now) {
    std::lock_guard guard(lock);
    if (waiting > MOST_AHEAD && now - last < WATCHED_PAUSE) {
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
