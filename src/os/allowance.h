#pragma once

// What can't go on faster than time: who brings more of it is stopped, and what had to wait is let through.

#include "os/clock.h"

#include <algorithm>

class time_allowance {
  public:
    // Uses up so much time, unless more than the other one was already taken ahead.
    bool take(os_clock::duration time, os_clock::duration most_ahead) {
        const auto now = os_clock::now();
        if (taken_until > now + most_ahead) {
            return false;
        }
        taken_until = std::max(taken_until, now) + time;
        return true;
    }

  private:
    os_clock::time_point taken_until = {};
};
