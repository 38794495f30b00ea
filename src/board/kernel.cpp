#include "board/kernel.h"

#include "board/hostfile.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <cstdio>
#include <deque>
#include <fstream>
#include <memory>
#include <thread>
#include <unistd.h>

namespace kernel {

recursive_lock interrupts;
recursive_lock scheduler;

namespace {

using std::chrono::steady_clock;

constexpr size_t SMALLEST_STACK = 256 * 1024;
// While time is moved again and again its threads follow at once; at other times a hundred of them would keep
// the host busy.
constexpr std::chrono::milliseconds LOOK_AGAIN(2), LOOK_IN_PEACE(50);
constexpr std::chrono::seconds PEACE(1);

std::atomic<bool> time_movable = false;
std::atomic<clock::duration> time_moved = clock::duration::zero();
std::atomic<steady_clock::time_point> last_move;

thread_local context this_context = context::thread;
thread_local char this_thread_mark; // its address tells threads apart

struct start_record {
    std::string name;
    std::function<void()> body;
};

void* thread_main(void* data) {
    const std::unique_ptr<start_record> start(static_cast<start_record*>(data));
    pthread_setname_np(pthread_self(), start->name.substr(0, 15).c_str());
    start->body();
    return nullptr;
}

// Signals that the thread itself causes stay open, all others belong to the process.
sigset_t signals_of_others() {
    sigset_t set;
    sigfillset(&set);
    for (int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP}) {
        sigdelset(&set, signal);
    }
    return set;
}

std::string first_line(const std::string& path) {
    std::string line;
    std::getline(std::ifstream(path), line);
    return line;
}

struct handler_queue {
    std::mutex lock;
    std::condition_variable posted;
    std::condition_variable finished;
    std::deque<deferred_handler*> waiting;
    deferred_handler* running = nullptr;
    bool started = false;
};

handler_queue& handlers() {
    static handler_queue* queue = new handler_queue; // its thread outlives static objects
    return *queue;
}

[[noreturn]] void run_handlers() {
    this_context = context::handlers;
    handler_queue& queue = handlers();
    std::unique_lock guard(queue.lock);
    for (;;) {
        queue.posted.wait(guard, [&] { return !queue.waiting.empty(); });
        queue.running = queue.waiting.front();
        queue.waiting.pop_front();
        queue.running->posted = false;
        const deferred_handler handler = *queue.running;
        guard.unlock();
        handler.function(handler.data);
        guard.lock();
        queue.running = nullptr;
        queue.finished.notify_all();
    }
}

} // namespace

void recursive_lock::lock() {
    if (!held()) {
        mutex.lock();
        owner.store(&this_thread_mark, std::memory_order_relaxed);
    }
    ++depth;
}

bool recursive_lock::unlock() {
    if (!held()) {
        return false;
    }
    if (--depth == 0) {
        owner.store(nullptr, std::memory_order_relaxed);
        mutex.unlock();
    }
    return true;
}

bool recursive_lock::held() const {
    return owner.load(std::memory_order_relaxed) == &this_thread_mark;
}

bool thread_start(const std::string& name, std::function<void()> body, size_t stack_hint, pthread_t* handle) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, (std::max(stack_hint, SMALLEST_STACK) + 4095) / 4096 * 4096);
    pthread_attr_setdetachstate(&attributes, handle ? PTHREAD_CREATE_JOINABLE : PTHREAD_CREATE_DETACHED);
    const sigset_t blocked = signals_of_others();
    pthread_attr_setsigmask_np(&attributes, &blocked);
    auto start = std::make_unique<start_record>(start_record{name, std::move(body)});
    pthread_t unused;
    const int result = pthread_create(handle ? handle : &unused, &attributes, thread_main, start.get());
    pthread_attr_destroy(&attributes);
    if (result != 0) {
        return false;
    }
    start.release(); // the thread's now
    return true;
}

int thread_id() {
    thread_local const int id = gettid();
    return id;
}

std::vector<thread_usage> threads() {
    std::vector<thread_usage> found;
    for (const std::string& number : host_list("/proc/self/task")) {
        const std::string folder = "/proc/self/task/" + number;
        thread_usage thread = {};
        char name[64] = "";
        unsigned long long nanoseconds = 0;
        const std::string status = first_line(folder + "/stat");
        if (sscanf(status.c_str(), "%d (%63[^)]) %c", &thread.id, name, &thread.state) != 3) {
            continue; // it has just ended
        }
        sscanf(first_line(folder + "/schedstat").c_str(), "%llu", &nanoseconds);
        thread.cpu_us = nanoseconds / 1000;
        thread.name = name;
        found.push_back(thread);
    }
    return found;
}

context current_context() {
    return this_context;
}

void enter_context(context entered) {
    this_context = entered;
}

clock::time_point clock::now() {
    return time_point(steady_clock::now().time_since_epoch() + time_moved.load());
}

clock::time_point start_time() {
    static const clock::time_point first_call = clock::now();
    return first_call;
}

uint64_t microseconds() {
    return std::chrono::duration_cast<std::chrono::microseconds>(clock::now() - start_time()).count();
}

void make_time_movable() {
    time_movable = true;
}

bool move_time(std::chrono::milliseconds forward) {
    if (!time_movable || forward.count() < 0) {
        return false;
    }
    last_move = steady_clock::now();
    time_moved.store(time_moved.load() + forward);
    return true;
}

steady_clock::time_point next_look(clock::time_point awaited) {
    const steady_clock::time_point unmoved(awaited.time_since_epoch());
    const steady_clock::time_point now = steady_clock::now();
    return time_movable
               ? std::min(unmoved, now + (now - last_move.load() > PEACE ? LOOK_IN_PEACE : LOOK_AGAIN))
               : unmoved;
}

void handler_post(deferred_handler& handler) {
    handler_queue& queue = handlers();
    std::lock_guard guard(queue.lock);
    if (!queue.started) {
        queue.started = thread_start("handlers", run_handlers);
    }
    if (!handler.posted) {
        handler.posted = true;
        queue.waiting.push_back(&handler);
        queue.posted.notify_one();
    }
}

void handler_cancel(deferred_handler& handler) {
    handler_queue& queue = handlers();
    std::unique_lock guard(queue.lock);
    if (handler.posted) {
        std::erase(queue.waiting, &handler);
        handler.posted = false;
    }
    if (!in_special_thread()) {
        queue.finished.wait(guard, [&] { return queue.running != &handler; });
    }
}

} // namespace kernel
