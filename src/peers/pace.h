#pragma once

// How fast datagrams may leave: as fast as they arrive. What the receiver says it misses tells that; the few
// that a bad line loses anyway don't count.

#include "os/clock.h"

#include <cstdint>

class datagram_pace {
  public:
    using time = os_clock::time_point;

    size_t room(time now, size_t wanted); // bytes that may leave now
    void sent(size_t bytes) { credit -= double(bytes); }

    // So many bytes that left at this rate have arrived, and so many not. True when the rate is a new one.
    bool learn(uint64_t arrived, uint64_t missing);

  private:
    double rate = 250e3; // bytes a second
    double credit = 0;
    time last{};
    bool was_short = false;   // more would have left
    bool found_limit = false; // of the line
    uint64_t known = 0;       // bytes that left at this rate,
    uint64_t lost = 0;        // and those of them that didn't arrive
};
