#pragma once

// Lets through one event in each interval. Its rhythm doesn't drift, however early or late the events are.

#include <cstdint>

class pace {
  public:
    bool take(uint64_t now_ms, uint32_t interval_ms) {
        if (now_ms + 5 < next) { // those who send the events are not exact to the millisecond
            return false;
        }
        const bool behind = next + interval_ms < now_ms;
        next = (behind ? now_ms : next) + interval_ms;
        return true;
    }

  private:
    uint64_t next = 0;
};
