#pragma once

// What a camera elsewhere brings to be recorded. More than its port can carry comes from a false or faulty
// one, and would soon have written over everything else.

#include "os/allowance.h"

class camera_flow {
  public:
    bool admits(size_t size) {
        using namespace std::chrono_literals;
        constexpr int64_t MOST = 16 << 20;    // bytes a second: ports of network cameras carry 12 MB
        constexpr int64_t LEAST = MOST / 250; // that each picture counts: no camera gives as many in a second
        constexpr auto WAITED = 2s;           // of them, for a broken line
        return allowance.take(os_clock::duration(1s) * std::max(int64_t(size), LEAST) / MOST, WAITED);
    }

  private:
    time_allowance allowance;
};
