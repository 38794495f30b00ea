#include "os/hwtimer.h"

#include "os/clock.h"
#include "os/timerfn.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>

namespace {

constexpr uint32_t SHORTEST_TICKS = 50;
constexpr int MAX_FAST = 16;
constexpr int MAX_QUEUED = 100;

struct due_call {
    interrupt_call function;
    uintptr_t argument;
    int* count; // of the calls of its kind
};

// One thread makes all calls, the earliest first and those of one moment in their order.
class interrupt_thread {
  public:
    bool add(os_clock::duration delay, interrupt_call function, uintptr_t argument, int& count, int limit) {
        std::lock_guard guard(lock);
        if (count == limit) {
            return false;
        }
        if (!started) {
            started = kernel::thread_start("interrupts", [this] { make_calls(); });
        }
        ++count;
        calls.emplace(os_clock::now() + delay, due_call{function, argument, &count});
        changed.notify_one();
        return true;
    }

    int fast = 0;
    int queued = 0;

  private:
    [[noreturn]] void make_calls() {
        kernel::enter_context(kernel::context::interrupt);
        std::unique_lock guard(lock);
        for (;;) {
            if (calls.empty()) {
                changed.wait(guard);
            } else if (const auto due = calls.begin()->first; due > os_clock::now()) {
                changed.wait_until(guard, kernel::next_look(due));
            } else {
                const due_call call = calls.extract(calls.begin()).mapped();
                --*call.count;
                guard.unlock();
                call.function(call.argument);
                guard.lock();
            }
        }
    }

    std::mutex lock;
    std::condition_variable changed;
    std::multimap<os_clock::time_point, due_call> calls;
    bool started = false;
};

interrupt_thread& interrupts = *new interrupt_thread;

} // namespace

uint32_t timer_now() {
    const auto nanoseconds = std::chrono::nanoseconds(os_clock::now().time_since_epoch()).count();
    return uint32_t(uint64_t(nanoseconds) * TIMER_TICKS_PER_US / 1000);
}

uint32_t timer_deadline(uint32_t ticks) {
    return timer_now() + ticks;
}

bool timer_expired(uint32_t deadline) {
    return int32_t(timer_now() - deadline) >= 0;
}

void timer_delay_us(uint32_t us) {
    os_sleep_for(std::chrono::microseconds(us));
}

uint32_t ints_ms_count() {
    return uint32_t(ints_ms_count64() % 4294967000);
}

uint64_t ints_ms_count64() {
    return timerfn_now64();
}

int fast_clk_add(uint32_t ticks, interrupt_call function, uintptr_t argument) {
    const uint32_t used = std::max(ticks, SHORTEST_TICKS);
    const auto delay = std::chrono::nanoseconds(uint64_t(used) * 1000 / TIMER_TICKS_PER_US);
    return interrupts.add(delay, function, argument, interrupts.fast, MAX_FAST) ? 0 : -1;
}

int iproc_call(interrupt_call function, uintptr_t argument) {
    if (!function) {
        return 2;
    }
    return interrupts.add({}, function, argument, interrupts.queued, MAX_QUEUED) ? 0 : 1;
}
