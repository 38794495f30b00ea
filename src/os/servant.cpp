#include "os/servant.h"

#include "os/log.h"
#include "os/os_private.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace {

constexpr size_t QUEUE_SIZE = 32;

struct wrapped_thread {
    OS_THREAD record;
    os_thread_entry entry;
    uintptr_t argument1;
    uintptr_t argument2;
};

void thread_shell(uintptr_t data, uintptr_t) {
    const std::unique_ptr<wrapped_thread> thread(reinterpret_cast<wrapped_thread*>(data));
    thread->entry(thread->argument1, thread->argument2);
    os_thread_leave(); // before the record goes
}

std::mutex& jobs_lock = *new std::mutex;
std::condition_variable& jobs_changed = *new std::condition_variable;
std::deque<std::function<void()>> jobs;

void servant_task(uintptr_t, uintptr_t) {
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

OS_THREAD* zqthread_create(const char* name, os_thread_entry entry, uintptr_t argument1, uintptr_t argument2,
                           size_t stack_size, int priority) {
    auto* thread = new wrapped_thread{{}, entry, argument1, argument2};
    OS_THREAD* record = &thread->record;
    if (OS_THREAD_CREATE(record, name, thread_shell, uintptr_t(thread), 0, stack_size, priority) !=
        OS_SUCCESS) {
        log_printf(LOG_DEBUG, "ZQTHREAD: Unable to create task %s\r\n", name);
        delete thread;
        return nullptr;
    }
    return record;
}

int servant_init() {
    static OS_THREAD thread;
    static const int result = OS_THREAD_CREATE(&thread, "Servant", servant_task, 0, 0, 16384, 3);
    return result;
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
