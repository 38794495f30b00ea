#pragma once

// How fast datagrams may leave: as fast as they arrive. What the receiver says it misses tells that; the few
// that a bad line loses anyway don't count.

#include "os/clock.h"

#include <cstdint>

class datagram_pace {
  public:
    using time = os_clock::time_point;

    double room(time now, size_t wanted); // bytes that may leave now
    void sent(size_t bytes) { credit -= double(bytes); }

    // Which measurement something belongs to that leaves now; 0: to none, since what left before it still
    // waits on the way.
    uint32_t measurement(time now) const { return now < settled ? 0 : count; }
    void learn(uint32_t measurement, size_t size, bool has_arrived, time now);

  private:
    void change_rate();

    double rate = 64e3; // bytes a second
    double credit = 0;
    time last{};
    bool was_short = false;   // more would have left
    bool found_limit = false; // of the line

    uint32_t count = 1;
    time settled{};
    double known = 0; // bytes of this measurement,
    double lost = 0;  // and those of them that didn't arrive
};
