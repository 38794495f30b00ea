/*
 * Runs a callback on its own thread at the earliest time that expect() or the callback's last
 * result asked for. The lock guards changes of that time and is released during a pass, so
 * expect() needn't wait for one.
 */
#include "fs/fat/keeper.h"

#include <algorithm>

namespace fat {

void keeper::start(const std::string& name, std::function<time()> pass) {
    work = std::move(pass);
    OS_THREAD_CREATE(
        &thread, name.c_str(), [](uintptr_t self, uintptr_t) { reinterpret_cast<keeper*>(self)->run(); },
        uintptr_t(this), 0, 0, 20);
}

void keeper::stop() {
    {
        std::lock_guard guard(lock);
        stopping = true;
        wanted.notify_all();
    }
    OS_THREAD_DELETE_WAIT(&thread);
}

void keeper::expect(std::chrono::milliseconds delay) {
    time when = std::chrono::steady_clock::now() + delay;
    // Skips the lock when an early enough pass is already planned.
    if (next.load() <= when)
        return;
    std::lock_guard guard(lock);
    if (next.load() > when) {
        next = when;
        wanted.notify_all();
    }
}

void keeper::run() {
    std::unique_lock guard(lock);
    // A stop ends the loop even if a pass is due.
    while (!stopping) {
        time when = next;
        if (when == NEVER) {
            wanted.wait(guard);
        } else if (std::chrono::steady_clock::now() < when) {
            wanted.wait_until(guard, when);
        } else {
            // Reset before the pass, so that an expect() during it survives the minimum below.
            next = NEVER;
            guard.unlock();
            when = work();
            guard.lock();
            next = std::min(next.load(), when);
        }
    }
    guard.unlock();
    OS_THREAD_AWAIT_DELETION();
}

} // namespace fat
