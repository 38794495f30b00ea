#pragma once

// What the source files of the operating-system layer share.

#include "os/clock.h"
#include "os/os.h"

#include <chrono>
#include <functional>
#include <string>

// Copies a name of at most 31 characters; a longer one is cut, which one line says, beginning with `what`.
void os_set_name(char (&field)[OS_NAME_SIZE], const char* name, const char* what);

// Waiting calls belong to threads: in the timer interrupt and in handlers they are a fault that is reported.
void os_expect_thread(const char* call);

// Starts a thread that is on the list until it calls os_thread_leave(); then its record may be freed. Without
// a handle nobody can join it.
int os_thread_start(OS_THREAD* thread, const char* name, std::function<void()> body, size_t stack_size,
                    int priority, pthread_t* handle);
void os_thread_leave();

// What a listing shows of a thread: its record's values, or the host's name for those without one.
struct os_thread_row {
    std::string name;
    int priority = 0;
    size_t stack_size = 0;
    const void* stack = nullptr;
};
os_thread_row os_thread_details(const kernel::thread_usage& thread);

inline std::chrono::milliseconds os_duration(int ticks) {
    return std::chrono::milliseconds(int64_t(ticks) * 10);
}

// False when the time has passed first.
template <class Condition>
bool os_wait(std::condition_variable& changed, std::unique_lock<std::mutex>& guard, int ticks,
             Condition condition) {
    if (ticks == OS_WAIT_FOREVER) {
        changed.wait(guard, condition);
        return true;
    }
    return os_wait_for(changed, guard, os_duration(ticks), condition);
}
