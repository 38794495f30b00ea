#pragma once

// Work that somebody wants done soon: once for all who asked meanwhile, and again later when it failed.

#include "os/clock.h"
#include "os/thread.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <utility>

class soon_task {
  public:
    using duration = std::chrono::milliseconds;
    static constexpr duration DONE = duration::max();

    soon_task() = default;
    ~soon_task() { stop(); }

    // The work runs on a thread of its own. It returns after what time it wants to run again, or DONE. What
    // was asked for before the start is kept.
    bool start(const std::string& name, std::function<duration()> work);
    void stop(); // waits for work that runs; none runs afterwards

    void run_soon() { run_within(duration(0)); }
    void run_within(duration delay); // or earlier, if that is planned
    void run_after(duration delay);  // and not earlier, whatever was planned

  private:
    using time = os_clock::time_point;
    static constexpr time NEVER = time::max();

    void run();

    std::function<duration()> work;
    joined_thread thread;
    std::mutex lock;
    std::condition_variable changed;
    std::atomic<time> next = NEVER;
    bool stopping = false;
};

// The time until the next attempt, twice as long after each failure.
class growing_pause {
  public:
    growing_pause(soon_task::duration first, soon_task::duration longest)
        : first(first), longest(longest), next(first) {}

    soon_task::duration after_failure() { return std::exchange(next, std::min(next * 2, longest)); }
    void reset() { next = first; }

  private:
    soon_task::duration first;
    soon_task::duration longest;
    soon_task::duration next;
};
