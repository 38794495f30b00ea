#include "os/timerfn.h"

#include "os/clock.h"
#include "os/os.h"
#include "os/thread.h"
#include "os/timerlist.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <initializer_list>
#include <thread>
#include <vector>

namespace {

constexpr int64_t LONGEST_DELAY = 1000; // who is behind by more goes on in the present

std::atomic<int64_t> clock_ahead = 0; // of the unit's clock before timerfn_now64(), in ms; 0: not set yet

// The calls that one thread makes in their order
struct call_queue {
    std::deque<timer_call> waiting;
    timer_call running;
    std::thread::id runner;
};

std::mutex& lock = *new std::mutex; // guards all below; the threads that use it outlive static objects
std::condition_variable& plan_changed = *new std::condition_variable;
std::condition_variable& call_ended = *new std::condition_variable;
timer_list timers;
std::vector<timer_call> tick_hooks;
std::vector<timer_call> interrupt_second_hooks;
std::vector<timer_call> thread_second_hooks;
call_queue interrupt_calls;
call_queue deferred_calls;
call_queue second_calls;
int64_t last_tick = 0;
int64_t last_second = 0;

OS_INTERRUPT timer_handler;
OS_EVENT_FLAG second_flag;

int64_t now() {
    return int64_t(timerfn_now64());
}

void run_calls(std::unique_lock<std::mutex>& guard, call_queue& queue) {
    queue.runner = std::this_thread::get_id();
    while (!queue.waiting.empty()) {
        const timer_call call = queue.waiting.front();
        queue.waiting.pop_front();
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
    for (call_queue* queue : {&interrupt_calls, &deferred_calls, &second_calls}) {
        dropped |= std::erase_if(queue->waiting, match) > 0;
    }
    if (kernel::in_special_thread()) {
        return dropped;
    }
    for (call_queue* queue : {&interrupt_calls, &deferred_calls, &second_calls}) {
        call_ended.wait(
            guard, [&] { return queue->runner == std::this_thread::get_id() || !match(queue->running); });
    }
    return dropped;
}

void add_hook(std::vector<timer_call>& hooks, const timer_call& hook) {
    std::lock_guard guard(lock);
    hooks.push_back(hook);
    plan_changed.notify_one();
}

template <class Match> int remove_hook(std::initializer_list<std::vector<timer_call>*> lists, Match match) {
    std::unique_lock guard(lock);
    size_t removed = 0;
    for (std::vector<timer_call>* hooks : lists) {
        removed += std::erase_if(*hooks, match);
    }
    cancel_calls(guard, match);
    return removed > 0 ? 0 : 1;
}

template <class Match> bool cancel(Match match) {
    std::unique_lock guard(lock);
    const bool removed = timers.remove(match);
    return cancel_calls(guard, match) || removed;
}

void start(const timerfn_timer& timer, const timerfn_timer* identifier) {
    timers.add(timer, identifier, now());
    plan_changed.notify_one();
}

void append(call_queue& queue, const std::vector<timer_call>& hooks) {
    queue.waiting.insert(queue.waiting.end(), hooks.begin(), hooks.end());
}

// The thread that plays the timer interrupt. It sleeps while nothing is due, so an idle unit is idle.

int64_t next_second() {
    const int64_t ahead = clock_ahead;
    if (ahead == 0) {
        return timer_list::NEVER;
    }
    const bool clock_was_set = (ahead + last_tick) / 1000 != last_second;
    return clock_was_set ? last_tick + 1 : (last_second + 1) * 1000 - ahead;
}

int64_t next_event() {
    const int64_t next_hook = tick_hooks.empty() ? timer_list::NEVER : last_tick + 1;
    return std::max(last_tick + 1, std::min({timers.next_due(), next_second(), next_hook}));
}

void count_second(int64_t tick) {
    const int64_t second = (clock_ahead + tick) / 1000;
    if (clock_ahead == 0 || second == last_second) {
        return;
    }
    last_second = second;
    append(interrupt_calls, interrupt_second_hooks);
    if (!thread_second_hooks.empty()) {
        OS_EVENT_FLAG_SET(&second_flag, 1, OS_FLAG_OR);
    }
}

void run_tick(std::unique_lock<std::mutex>& guard, int64_t tick) {
    last_tick = tick;
    append(interrupt_calls, tick_hooks);
    count_second(tick);
    timers.take_due(tick, [](const timer_call& call, bool in_interrupt) {
        (in_interrupt ? interrupt_calls : deferred_calls).waiting.push_back(call);
    });
    if (!deferred_calls.waiting.empty()) {
        OS_INTERRUPT_POST_HISR(&timer_handler);
    }
    run_calls(guard, interrupt_calls);
}

// Whatever is started meanwhile wakes it.
void sleep_until(std::unique_lock<std::mutex>& guard, int64_t tick) {
    if (tick == timer_list::NEVER) {
        plan_changed.wait(guard);
    } else {
        const auto moment = kernel::start_time() + std::chrono::milliseconds(tick - 1);
        plan_changed.wait_until(guard, kernel::next_look(moment));
    }
    last_tick = std::max(last_tick, std::min(now(), tick) - 1);
}

[[noreturn]] void timer_interrupt() {
    kernel::enter_context(kernel::context::interrupt);
    std::unique_lock guard(lock);
    last_tick = now(); // the first ticks are those after its start, however late that was
    for (;;) {
        const int64_t next = next_event();
        const int64_t present = now();
        if (next > present) {
            sleep_until(guard, next);
        } else {
            run_tick(guard, present - next > LONGEST_DELAY ? present : next);
        }
    }
}

[[noreturn]] void second_task() {
    for (;;) {
        OS_EVENT_FLAG_WAIT(&second_flag, 1, OS_FLAG_ANY | OS_FLAG_CLEAR, nullptr);
        std::unique_lock guard(lock);
        append(second_calls, thread_second_hooks);
        run_calls(guard, second_calls);
    }
}

} // namespace

void timer_call::run() const {
    if (tick_hook) {
        tick_hook();
    } else if (second_hook) {
        second_hook(timerfn_seconds(), argument);
    } else {
        callback(argument);
    }
}

uint32_t timerfn_now() {
    return uint32_t(timerfn_now64());
}

uint64_t timerfn_now64() {
    return 1 + kernel::microseconds() / 1000;
}

uint32_t timerfn_deadline(int ms) {
    return timerfn_now() + uint32_t(ms);
}

bool timerfn_expired(uint32_t deadline) {
    return int32_t(deadline - timerfn_now()) <= 0;
}

uint32_t timerfn_elapsed(uint32_t since) {
    return timerfn_now() - since;
}

void timerfn_add_tick_hook(timerfn_tick_hook hook) {
    add_hook(tick_hooks, {.tick_hook = hook});
}

int timerfn_remove_tick_hook(timerfn_tick_hook hook) {
    return remove_hook({&tick_hooks}, [=](const timer_call& call) { return call.tick_hook == hook; });
}

void timerfn_add_second_hook_isr(timerfn_second_hook hook, uintptr_t argument) {
    add_hook(interrupt_second_hooks, {.second_hook = hook, .argument = argument});
}

void timerfn_add_second_hook(timerfn_second_hook hook, uintptr_t argument) {
    add_hook(thread_second_hooks, {.second_hook = hook, .argument = argument});
}

void timerfn_add_moment_hook(int32_t period, int32_t moment, std::function<void(int32_t)> hook) {
    struct moment_hook {
        passed_moments moments;
        std::function<void(int32_t)> call;
    };
    const auto every_second = [](int32_t seconds, uintptr_t argument) {
        auto* kept = reinterpret_cast<moment_hook*>(argument);
        if (kept->moments.passed(seconds)) {
            kept->call(seconds);
        }
    };
    timerfn_add_second_hook(every_second,
                            uintptr_t(new moment_hook{{period, moment, timerfn_seconds()}, std::move(hook)}));
}

int timerfn_remove_second_hook(timerfn_second_hook hook, uintptr_t argument) {
    return remove_hook({&interrupt_second_hooks, &thread_second_hooks}, [=](const timer_call& call) {
        return call.second_hook == hook && call.argument == argument;
    });
}

void timerfn_start(const timerfn_timer* timer) {
    std::lock_guard guard(lock);
    start(*timer, timer);
}

void timerfn_start_once(const timerfn_timer* timer) {
    std::lock_guard guard(lock);
    if (!timers.has(timer)) {
        start(*timer, timer);
    }
}

void timerfn_one_shot(int ms, void (*callback)(uintptr_t), uintptr_t argument) {
    std::lock_guard guard(lock);
    start({ms, callback, argument, false, 0}, nullptr);
}

int timerfn_cancel(const timerfn_timer* timer) {
    return cancel([=](const timer_call& call) { return call.timer == timer; }) ? 0 : -1;
}

int timerfn_cancel_callback(void (*callback)(uintptr_t), uintptr_t argument) {
    const auto match = [=](const timer_call& call) {
        return call.callback == callback && call.argument == argument;
    };
    return cancel(match) ? 0 : 1;
}

int timerfn_suspend(const timerfn_timer* timer) {
    std::lock_guard guard(lock);
    return timers.suspend(timer, now()) ? 0 : -1;
}

int timerfn_resume(const timerfn_timer* timer) {
    std::lock_guard guard(lock);
    const bool resumed = timers.resume(timer, now());
    plan_changed.notify_one();
    return resumed ? 0 : -1;
}

void timerfn_sleep(int ms) {
    os_sleep_for(std::chrono::milliseconds(ms));
}

void timerfn_defer_call(void (*function)(uintptr_t), uintptr_t argument) {
    {
        std::lock_guard guard(lock);
        deferred_calls.waiting.push_back({.callback = function, .argument = argument});
    }
    OS_INTERRUPT_POST_HISR(&timer_handler);
}

void timerfn_init() {
    static std::once_flag once;
    std::call_once(once, [] {
        const auto run_deferred = [](uintptr_t) {
            std::unique_lock guard(lock);
            run_calls(guard, deferred_calls);
        };
        OS_INTERRUPT_CREATE(&timer_handler, "TIMERHISR", run_deferred, 0);
        OS_EVENT_FLAG_CREATE(&second_flag, "SEC_TICK");
        zqthread_create("SEC_TICK", second_task, 8);
        kernel::thread_start("tick", timer_interrupt);
    });
}

int32_t timerfn_seconds() {
    return int32_t(timerfn_clock() / 1000);
}

int64_t timerfn_clock() {
    const int64_t ahead = clock_ahead;
    return ahead ? ahead + now() : 0;
}

void timerfn_set_clock(int64_t milliseconds) {
    std::lock_guard guard(lock);
    clock_ahead = milliseconds - now();
    plan_changed.notify_one();
}
