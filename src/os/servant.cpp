#include "os/servant.h"

#include "os/log.h"
#include "os/thread.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace {

constexpr size_t QUEUE_SIZE = 32;

std::mutex& jobs_lock = *new std::mutex;
std::condition_variable& jobs_changed = *new std::condition_variable;
std::deque<std::function<void()>> jobs;

void servant_task() {
    std::unique_lock guard(jobs_lock);
    for (;;) {
        jobs_changed.wait(guard, [] { return !jobs.empty(); });
        std::function<void()> job = std::move(jobs.front());
        jobs.pop_front();
        jobs_changed.notify_all();
        guard.unlock();
        job();
        job = nullptr; // what it held goes outside the lock too
        guard.lock();
    }
}

} // namespace

int servant_init() {
    static const bool started = zqthread_create("Servant", servant_task, 3);
    return started ? OS_SUCCESS : OS_FAILURE;
}

int servant_request(std::function<void()> job, servant_mode mode) {
    if (servant_init() != OS_SUCCESS) {
        log_printf(LOG_ERROR, "SERVANT: There was a problem initialising the Servant\n");
        return OS_FAILURE;
    }
    std::unique_lock guard(jobs_lock);
    const auto has_room = [] { return jobs.size() < QUEUE_SIZE; };
    if (mode == servant_mode::wait) {
        jobs_changed.wait(guard, has_room);
    } else if (!has_room()) {
        return OS_FAILURE;
    }
    jobs.push_back(std::move(job));
    jobs_changed.notify_all();
    return OS_SUCCESS;
}

int vector_drv_call(const vector_request& request) {
    static std::mutex one_at_a_time;
    std::lock_guard guard(one_at_a_time);
    if (request.work) {
        request.work(request.work_argument, 0);
    }
    if (request.done) {
        request.done(request.done_argument);
    }
    return OS_SUCCESS;
}
