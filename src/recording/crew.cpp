#include "recording/crew.h"

#include <utility>

replay_crew::replay_crew(int threads) : workers(size_t(threads)) {
    for (worker& each : workers) {
        each.runs = each.thread.start("Replay", [&each] { each.run(); });
    }
}

replay_crew::~replay_crew() {
    for (worker& each : workers) {
        each.add({});
    }
}

void replay_crew::run(int camera, std::function<void()> work) {
    worker& own = workers[size_t(camera) % workers.size()];
    if (own.runs) {
        own.add(std::move(work));
    } else {
        work();
    }
}

void replay_crew::worker::add(std::function<void()> work) {
    std::lock_guard guard(lock);
    waiting.push_back(std::move(work));
    changed.notify_one();
}

void replay_crew::worker::run() {
    for (;;) {
        std::unique_lock guard(lock);
        changed.wait(guard, [this] { return !waiting.empty(); });
        const std::function<void()> work = std::move(waiting.front());
        waiting.pop_front();
        guard.unlock();
        if (!work) {
            return;
        }
        work();
    }
}
