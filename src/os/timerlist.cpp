#include "os/timerlist.h"

#include <algorithm>

timer_list::running_timer* timer_list::find(const timerfn_timer* identifier) {
    const auto found = std::find_if(timers.begin(), timers.end(), [&](const running_timer& timer) {
        return timer.call.timer == identifier;
    });
    return found == timers.end() ? nullptr : &*found;
}

void timer_list::add(const timerfn_timer& settings, const timerfn_timer* identifier, int64_t now) {
    const timer_call call = {
        .timer = identifier, .callback = settings.callback, .argument = settings.argument};
    timers.push_back({call, settings.in_interrupt, settings.reload, now + settings.counter + 1});
}

bool timer_list::has(const timerfn_timer* identifier) const {
    return const_cast<timer_list*>(this)->find(identifier);
}

bool timer_list::suspend(const timerfn_timer* identifier, int64_t now) {
    running_timer* timer = find(identifier);
    if (!timer || timer->due == NEVER) {
        return false;
    }
    timer->remaining = timer->due - now;
    timer->due = NEVER;
    return true;
}

bool timer_list::resume(const timerfn_timer* identifier, int64_t now) {
    running_timer* timer = find(identifier);
    if (!timer || timer->due != NEVER) {
        return false;
    }
    timer->due = now + timer->remaining;
    return true;
}

int64_t timer_list::next_due() const {
    int64_t next = NEVER;
    for (const running_timer& timer : timers) {
        next = std::min(next, timer.due);
    }
    return next;
}
