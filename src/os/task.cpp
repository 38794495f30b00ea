#include "os/task.h"

bool soon_task::start(const std::string& name, std::function<duration()> does) {
    work = std::move(does);
    stopping = false;
    return thread.start(name, [this] { run(); });
}

void soon_task::stop() {
    {
        std::lock_guard guard(lock);
        stopping = true;
        changed.notify_all();
    }
    thread.join();
}

void soon_task::run_within(duration delay) {
    const time when = os_clock::now() + delay;
    if (next.load() <= when) {
        return;
    }
    std::lock_guard guard(lock);
    next = std::min(next.load(), when);
    changed.notify_all();
}

void soon_task::run_after(duration delay) {
    std::lock_guard guard(lock);
    next = os_clock::now() + delay;
    changed.notify_all();
}

void soon_task::run() {
    std::unique_lock guard(lock);
    while (!stopping) {
        const time when = next;
        if (when == NEVER) {
            changed.wait(guard);
        } else if (os_clock::now() < when) {
            changed.wait_until(guard, kernel::next_look(when));
        } else {
            next = NEVER;
            guard.unlock();
            const time begun = os_clock::now();
            const auto host_begun = std::chrono::steady_clock::now();
            const duration pause = work();
            const time ended = begun + (std::chrono::steady_clock::now() - host_begun);
            guard.lock();
            if (pause != DONE) {
                next = std::min(next.load(), ended + pause); // in which time may have been moved on
            }
        }
    }
}
