#pragma once

// How fast datagrams may leave: as fast as they arrive. What the receiver misses tells that, and how long all
// takes; the few that a bad line loses anyway don't count.

#include "os/clock.h"

#include <cstdint>

class datagram_pace {
  public:
    using time = os_clock::time_point;

    datagram_pace();
    double room(time now); // bytes that may leave now
    void sent(size_t bytes);

    // Which measurement something belongs to that leaves now; 0: to none, while what left before still fills
    // the line.
    uint32_t measurement(time now) const { return now < settled ? 0 : count; }
    void learn(uint32_t measurement, size_t size, bool has_arrived, time now);
    void learn_delay(time::duration round_trip, time now);

  private:
    void change_rate(time now);
    void slow_down(double factor, time::duration pause, time now);
    void begin_measurement(time now);

    double rate;   // bytes a second,
    double growth; // and by how much it rises next
    double credit = 0;
    time last{};

    uint32_t count = 1;
    time begun{};
    time settled{};
    double left = 0;  // bytes since it began
    double known = 0; // of what belongs to it,
    double lost = 0;  // and that of these didn't arrive
    bool was_break = false;

    time::duration shortest = time::duration::max(); // round trip
    int made_room = 0;
};
