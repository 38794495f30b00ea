#include "os/thread.h"

#include "os/os_private.h"

bool zqthread_create(const std::string& name, std::function<void()> body, int priority) {
    auto record = std::make_shared<OS_THREAD>();
    const auto run = [record, body = std::move(body)] {
        body();
        os_thread_leave();
    };
    return os_thread_start(record.get(), name.c_str(), run, kernel::USUAL_STACK, priority, nullptr) ==
           OS_SUCCESS;
}

bool joined_thread::start(const std::string& name, std::function<void()> body, int priority) {
    join();
    record = std::make_unique<OS_THREAD>();
    const auto run = [body = std::move(body)] {
        body();
        os_thread_leave();
    };
    const bool started = os_thread_start(record.get(), name.c_str(), run, kernel::USUAL_STACK, priority,
                                         &record->handle) == OS_SUCCESS;
    if (!started) {
        record.reset();
    }
    return started; // the thread may have ended by now, and this object with it
}

void joined_thread::join() {
    if (record) {
        pthread_join(record->handle, nullptr);
        record.reset();
    }
}
