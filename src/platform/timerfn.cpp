/*
 * Keeps the millisecond count and the unit's clock, and calls hooks and timers through three
 * queues. timerfn_tick() advances the count, queues what is due under the lock and makes the
 * interrupt calls itself; deferred calls run in the HISR, and the thread's second hooks in the
 * SEC_TICK task. No lock is held during a call, so a callback may start, cancel or add others.
 * Cancelling removes the source first, then the queued calls, and then waits for one in progress.
 * timerfn_init() must come before anything that posts to the HISR.
 */
#include "platform/timerfn.h"

#include "platform/os.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <thread>
#include <vector>

namespace {

constexpr size_t MAX_TIMERS = 200;
constexpr size_t MAX_HOOKS = 30;

std::atomic<uint64_t> now = 1;
std::atomic<int64_t> clock_ahead = 0; // of the unit's clock before the tick, in ms; 0: not set yet

// A call of a hook or a timer that is due. Exactly one of the three functions is set.
struct due_call {
    const timerfn_timer* timer = nullptr; // who may cancel it
    void (*callback)(uintptr_t) = nullptr;
    timerfn_tick_hook tick_hook = nullptr;
    timerfn_second_hook second_hook = nullptr;
    uintptr_t argument = 0;

    void run() const {
        if (tick_hook) {
            tick_hook();
        } else if (second_hook) {
            second_hook(timerfn_seconds(), argument);
        } else {
            callback(argument);
        }
    }
};

// The calls that one thread makes in their order.
struct call_queue {
    std::deque<due_call> waiting;
    // Empty between calls. cancel_calls() compares it to learn whether a matching call is in
    // progress.
    due_call running;
    std::thread::id runner;
};

// The settings are a copy made at the start; the caller's address serves only as the key for
// cancelling and suspending. Later changes to the caller's structure don't reach a running timer.
struct running_timer {
    timerfn_timer settings;
    const timerfn_timer* identifier;
    int64_t counter;
    bool suspended;
};

std::mutex& lock = *new std::mutex; // guards all below; the threads that use it outlive static objects
std::condition_variable& call_ended = *new std::condition_variable;
std::vector<running_timer> timers;
std::vector<due_call> tick_hooks;
std::vector<due_call> interrupt_second_hooks;
std::vector<due_call> thread_second_hooks;
call_queue interrupt_calls;
call_queue deferred_calls;
call_queue second_calls;
int32_t last_second = 0;

OS_INTERRUPT timer_handler;
OS_EVENT_FLAG second_flag;
OS_THREAD second_thread;

void run_calls(call_queue& queue) {
    std::unique_lock guard(lock);
    queue.runner = std::this_thread::get_id();
    while (!queue.waiting.empty()) {
        const due_call call = queue.waiting.front();
        queue.waiting.pop_front();
        // Set before the lock is released, so that a call taken from the queue stays visible to
        // cancel_calls() until it has returned.
        queue.running = call;
        guard.unlock();
        call.run();
        guard.lock();
        queue.running = {};
        call_ended.notify_all();
    }
}

// Drops the calls that match and waits until none is running, but never for the caller's own.
template <class Match> bool cancel_calls(std::unique_lock<std::mutex>& guard, Match match) {
    bool dropped = false;
    // The caller must have removed the hook or timer already: the wait below releases the lock,
    // and a tick could otherwise queue the same call again.
    for (call_queue* queue : {&interrupt_calls, &deferred_calls, &second_calls}) {
        dropped |= std::erase_if(queue->waiting, match) > 0;
    }
    // A special thread doesn't wait, so for such a caller a matching call may still be running on
    // return.
    if (kernel::in_special_thread()) {
        return dropped;
    }
    for (call_queue* queue : {&interrupt_calls, &deferred_calls, &second_calls}) {
        call_ended.wait(
            guard, [&] { return queue->runner == std::this_thread::get_id() || !match(queue->running); });
    }
    return dropped;
}

int add_hook(std::vector<due_call>& hooks, const due_call& hook) {
    std::lock_guard guard(lock);
    if (hooks.size() == MAX_HOOKS) {
        return 1;
    }
    hooks.push_back(hook);
    return 0;
}

template <class Match> int remove_hook(std::initializer_list<std::vector<due_call>*> lists, Match match) {
    std::unique_lock guard(lock);
    size_t removed = 0;
    for (std::vector<due_call>* hooks : lists) {
        removed += std::erase_if(*hooks, match);
    }
    // The result depends on the lists alone; a queued call that is dropped here doesn't count.
    cancel_calls(guard, match);
    return removed > 0 ? 0 : 1;
}

// The caller holds the lock. Nothing stops the same address from being entered twice;
// timerfn_start_once() checks for that.
int start(const timerfn_timer& timer, const timerfn_timer* identifier) {
    if (timers.size() == MAX_TIMERS) {
        return -1;
    }
    timers.push_back({timer, identifier, timer.counter, false});
    return 0;
}

template <class Match> bool cancel(Match match) {
    std::unique_lock guard(lock);
    // Each timer is put in the form of the call it would make, so that one match serves for timers
    // and queued calls alike.
    const bool removed = std::erase_if(timers, [&](const running_timer& timer) {
                             return match(due_call{timer.identifier, timer.settings.callback, nullptr,
                                                   nullptr, timer.settings.argument});
                         }) > 0;
    return cancel_calls(guard, match) || removed;
}

int set_suspended(const timerfn_timer* identifier, bool suspended) {
    std::lock_guard guard(lock);
    for (running_timer& timer : timers) {
        // Only the first entry whose state differs is changed, and -1 means there was none. The
        // counter keeps its value, so a resumed timer goes on with what was left. A call already
        // queued is still made.
        if (timer.identifier == identifier && timer.suspended != suspended) {
            timer.suspended = suspended;
            return 0;
        }
    }
    return -1;
}

void count_down_timers() {
    std::erase_if(timers, [](running_timer& timer) {
        // A counter of 2 lets two ticks pass and falls due on the third; 0 falls due on the next
        // one. The reload value counts in the same way, and a reload of 0 removes the timer after
        // its one call.
        if (timer.suspended || timer.counter-- > 0) {
            return false;
        }
        if (timer.settings.callback) {
            call_queue& queue = timer.settings.in_interrupt ? interrupt_calls : deferred_calls;
            queue.waiting.push_back(
                {timer.identifier, timer.settings.callback, nullptr, nullptr, timer.settings.argument});
        }
        timer.counter = timer.settings.reload;
        return timer.settings.reload == 0;
    });
}

void append(call_queue& queue, const std::vector<due_call>& hooks) {
    queue.waiting.insert(queue.waiting.end(), hooks.begin(), hooks.end());
}

void second_task(uintptr_t, uintptr_t) {
    for (;;) {
        OS_EVENT_FLAG_WAIT(&second_flag, 1, OS_FLAG_ANY | OS_FLAG_CLEAR, nullptr);
        {
            // The hooks are copied when the task wakes, not at the tick. Seconds that pass while
            // the hooks run set the same flag again and lead to a single further round.
            std::lock_guard guard(lock);
            append(second_calls, thread_second_hooks);
        }
        run_calls(second_calls);
    }
}

} // namespace

uint32_t timerfn_now() {
    return uint32_t(now);
}

uint64_t timerfn_now64() {
    return now;
}

uint32_t timerfn_deadline(int ms) {
    return timerfn_now() + uint32_t(ms);
}

bool timerfn_expired(uint32_t deadline) {
    // The signed difference survives the wrap of the 32-bit count: deadline 5 at time 0xFFFFFFFE
    // is still 7 ms ahead. This holds for deadlines less than 2^31 ms away.
    return int32_t(deadline - timerfn_now()) <= 0;
}

uint32_t timerfn_elapsed(uint32_t since) {
    // Unsigned, so it is right across one wrap: from 0xFFFFFFF0 to 0x10 are 32 ms.
    return timerfn_now() - since;
}

int timerfn_add_tick_hook(timerfn_tick_hook hook) {
    return add_hook(tick_hooks, {.tick_hook = hook});
}

int timerfn_remove_tick_hook(timerfn_tick_hook hook) {
    return remove_hook({&tick_hooks}, [=](const due_call& call) { return call.tick_hook == hook; });
}

int timerfn_add_second_hook_isr(timerfn_second_hook hook, uintptr_t argument) {
    return add_hook(interrupt_second_hooks, {.second_hook = hook, .argument = argument});
}

int timerfn_add_second_hook(timerfn_second_hook hook, uintptr_t argument) {
    return add_hook(thread_second_hooks, {.second_hook = hook, .argument = argument});
}

int timerfn_remove_second_hook(timerfn_second_hook hook, uintptr_t argument) {
    return remove_hook({&interrupt_second_hooks, &thread_second_hooks}, [=](const due_call& call) {
        return call.second_hook == hook && call.argument == argument;
    });
}

int timerfn_start(const timerfn_timer* timer) {
    std::lock_guard guard(lock);
    return start(*timer, timer);
}

int timerfn_start_once(const timerfn_timer* timer) {
    // The check and the start share one hold of the lock, so two threads can't both start the
    // timer. One that already runs counts as success and keeps its counter.
    std::lock_guard guard(lock);
    const bool running = std::any_of(timers.begin(), timers.end(),
                                     [&](const running_timer& other) { return other.identifier == timer; });
    return running ? 0 : start(*timer, timer);
}

int timerfn_one_shot(int ms, void (*callback)(uintptr_t), uintptr_t argument) {
    std::lock_guard guard(lock);
    // There is no timer address to cancel it by; timerfn_cancel_callback() with the same function
    // and argument does that.
    return start({ms, callback, argument, false, 0}, nullptr);
}

int timerfn_cancel(const timerfn_timer* timer) {
    return cancel([=](const due_call& call) { return call.timer == timer; }) ? 0 : -1;
}

int timerfn_cancel_callback(void (*callback)(uintptr_t), uintptr_t argument) {
    return cancel(
               [=](const due_call& call) { return call.callback == callback && call.argument == argument; })
               ? 0
               : 1;
}

int timerfn_suspend(const timerfn_timer* timer) {
    return set_suspended(timer, true);
}

int timerfn_resume(const timerfn_timer* timer) {
    return set_suspended(timer, false);
}

void timerfn_sleep(int ms) {
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

int timerfn_defer_call(void (*function)(uintptr_t), uintptr_t argument) {
    {
        std::lock_guard guard(lock);
        deferred_calls.waiting.push_back({.callback = function, .argument = argument});
    }
    // If the post fails, the call stays queued, and the next timerfn_tick() posts for it again.
    return OS_INTERRUPT_POST_HISR(&timer_handler) == OS_SUCCESS ? 0 : 1;
}

void timerfn_init() {
    static std::once_flag once;
    std::call_once(once, [] {
        OS_INTERRUPT_CREATE(
            &timer_handler, "TIMERHISR", [](uintptr_t) { run_calls(deferred_calls); }, 0);
        OS_EVENT_FLAG_CREATE(&second_flag, "SEC_TICK");
        OS_THREAD_CREATE(&second_thread, "SEC_TICK", second_task, 0, 0, 8192, 8);
        // The ticks start last, because a tick may use the HISR and the flag at once.
        kernel::tick_start(timerfn_tick);
    });
}

void timerfn_tick(uint64_t milliseconds) {
    now += milliseconds;
    bool deferred = false;
    {
        std::lock_guard guard(lock);
        append(interrupt_calls, tick_hooks);
        // No second hooks run until the clock is set. A clock that jumps over several seconds,
        // forwards or backwards, runs them once.
        if (const int32_t seconds = timerfn_seconds(); seconds != last_second && seconds != 0) {
            last_second = seconds;
            append(interrupt_calls, interrupt_second_hooks);
            if (!thread_second_hooks.empty()) {
                OS_EVENT_FLAG_SET(&second_flag, 1, OS_FLAG_OR);
            }
        }
        // After the hooks, so within a tick the timers' interrupt calls follow the hooks' calls.
        count_down_timers();
        deferred = !deferred_calls.waiting.empty();
    }
    run_calls(interrupt_calls);
    if (deferred) {
        OS_INTERRUPT_POST_HISR(&timer_handler);
    }
}

int32_t timerfn_seconds() {
    return int32_t(timerfn_clock() / 1000);
}

int64_t timerfn_clock() {
    const int64_t ahead = clock_ahead;
    return ahead ? ahead + int64_t(now) : 0;
}

void timerfn_set_clock(int64_t milliseconds) {
    // Only the distance to the tick count is stored: setting 1000005000 at count 5000 keeps
    // 1000000000, and the clock then moves on with each tick.
    clock_ahead = milliseconds - int64_t(now);
}
