#pragma once

// For threads that somebody must be able to end soon, whatever their sockets wait for. It stands below the
// socket calls, so that each of them ends as if its time had run out.

#include <atomic>

// While it exists, the calling thread waits for no socket any more as soon as "over" is true.
class host_waits_until {
  public:
    explicit host_waits_until(const std::atomic<bool>& over);
    ~host_waits_until();
    host_waits_until(const host_waits_until&) = delete;
    host_waits_until& operator=(const host_waits_until&) = delete;

    static bool are_limited(); // the calling thread's
    static bool are_over();

  private:
    const std::atomic<bool>& over;
    const host_waits_until* const outer;
};
