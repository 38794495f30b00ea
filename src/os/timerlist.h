#pragma once

// The software timers and hooks of timerfn.h as plain data: what is due at a given millisecond, and when the
// next thing is.

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

using timerfn_tick_hook = void (*)();
using timerfn_second_hook = void (*)(int32_t seconds, uintptr_t argument);

struct timerfn_timer {
    int counter = 0; // fires at the (counter + 1)th millisecond
    void (*callback)(uintptr_t) = nullptr;
    uintptr_t argument = 0;
    bool in_interrupt = false;
    int reload = 0; // 0: once
};

// A call that is due. Exactly one of the three functions is set.
struct timer_call {
    const timerfn_timer* timer = nullptr; // who may cancel it
    void (*callback)(uintptr_t) = nullptr;
    timerfn_tick_hook tick_hook = nullptr;
    timerfn_second_hook second_hook = nullptr;
    uintptr_t argument = 0;

    void run() const;
};

class timer_list {
  public:
    static constexpr int64_t NEVER = INT64_MAX;

    void add(const timerfn_timer& settings, const timerfn_timer* identifier, int64_t now);
    bool has(const timerfn_timer* identifier) const;
    bool suspend(const timerfn_timer* identifier, int64_t now);
    bool resume(const timerfn_timer* identifier, int64_t now);

    template <class Match> bool remove(Match match) {
        return std::erase_if(timers, [&](const running_timer& timer) { return match(timer.call); }) > 0;
    }

    int64_t next_due() const;

    // Hands out what is due: take(call, in_interrupt). However late it is, each timer is due once.
    template <class Take> void take_due(int64_t now, Take take) {
        std::erase_if(timers, [&](running_timer& timer) {
            if (timer.due > now) {
                return false;
            }
            if (timer.call.callback) {
                take(timer.call, timer.in_interrupt);
            }
            timer.due += timer.reload + 1;
            if (timer.due <= now) {
                timer.due = now + timer.reload + 1;
            }
            return timer.reload == 0;
        });
    }

  private:
    struct running_timer {
        timer_call call;
        bool in_interrupt;
        int reload;
        int64_t due;           // NEVER while suspended
        int64_t remaining = 0; // of a suspended one
    };
    running_timer* find(const timerfn_timer* identifier);

    std::vector<running_timer> timers;
};

// Tells whether a certain moment of each period has passed since it was last asked.
class passed_moments {
  public:
    passed_moments(int32_t period, int32_t moment, int32_t now)
        : period(period), moment(moment), last(periods_begun(now)) {}

    bool passed(int32_t now) {
        const int64_t begun = periods_begun(now);
        return std::exchange(last, begun) < begun;
    }

  private:
    int64_t periods_begun(int32_t now) const { return (int64_t(now) - moment) / period; } // since 1970

    int32_t period;
    int32_t moment;
    int64_t last;
};
