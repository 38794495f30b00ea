#pragma once

// What the operating-system layer stands on: the host's threads, the thread that plays the 1 ms timer
// interrupt, the thread that runs deferred handlers, and the two process-wide locks.

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <pthread.h>
#include <string>
#include <vector>

namespace kernel {

// A recursive lock that knows its owner.
class recursive_lock {
  public:
    void lock();
    bool unlock(); // false, and nothing changes, when the caller does not hold it
    bool held() const;

  private:
    std::mutex mutex;
    std::atomic<const void*> owner = nullptr;
    int depth = 0;
};

extern recursive_lock interrupts; // held: "interrupts disabled"
extern recursive_lock scheduler;  // held: "scheduler locked"

// Threads

inline constexpr size_t USUAL_STACK = 8 << 20; // of which only what is used costs memory

// Without a handle nobody can wait for its end.
bool thread_start(const std::string& name, std::function<void()> body, size_t stack_hint = USUAL_STACK,
                  pthread_t* handle = nullptr);
int thread_id(); // the host's number of the calling thread

struct thread_usage {
    int id;
    std::string name;
    char state; // as the host names it: R running, S sleeping, D waiting for a disk, T stopped, Z ended
    uint64_t cpu_us;
};
std::vector<thread_usage> threads(); // every thread of this process

// The two threads that nobody may keep waiting

enum class context { system_init, interrupt, handlers, thread };
context current_context();
void enter_context(context entered); // by a thread that plays one of the others for good
inline bool in_special_thread() {
    return current_context() != context::thread;
}

// The time in which everything waits. It runs evenly, whatever the unit's clock is set to.
struct clock {
    using duration = std::chrono::nanoseconds;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<clock>;
    static constexpr bool is_steady = true;
    static time_point now();
};

// The unit's start: the first call sets it, so that each restart counts anew.
clock::time_point start_time();
uint64_t microseconds(); // since the start

// For tests that can't wait for days: once the time is movable, whoever waits for a moment looks at the clock
// again and again, and moving it on lets everything happen that was due meanwhile.
void make_time_movable(); // before anybody waits
bool move_time(std::chrono::milliseconds forward);
std::chrono::steady_clock::time_point next_look(clock::time_point awaited); // the host's time to wait for

// One posted again before it ran runs once.
struct deferred_handler {
    void (*function)(uintptr_t) = nullptr;
    uintptr_t data = 0;
    bool posted = false;
};
void handler_post(deferred_handler& handler);
void handler_cancel(deferred_handler& handler); // it does not run any more on return

} // namespace kernel
