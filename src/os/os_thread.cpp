#include "base/files.h"
#include "os/log.h"
#include "os/os_private.h"

#include <algorithm>
#include <map>
#include <thread>
#include <utility>

namespace {

constexpr uint32_t THREAD_MAGIC = 0x16101953;
constexpr std::chrono::seconds DELETER_PATIENCE(60);

thread_local OS_THREAD* this_thread = nullptr;

struct tracked_thread {
    OS_THREAD* record;
    const void* stack;
};

std::mutex table_lock;
std::map<int, tracked_thread>& table = *new std::map<int, tracked_thread>; // by the host's thread number

void track(OS_THREAD* thread, const void* stack) {
    std::lock_guard guard(table_lock);
    table[kernel::thread_id()] = {thread, stack};
}

void run_entry(OS_THREAD* thread) {
    thread->entry(thread->argument1, thread->argument2);
    os_thread_leave();
    pthread_detach(pthread_self());
}

const char* state_text(char state) {
    switch (state) {
    case 'R':
        return "RUN";
    case 'S':
    case 'D':
        return "SLEEP";
    case 'T':
    case 't':
        return "SUSP";
    case 'Z':
    case 'X':
        return "EXIT";
    }
    return "????";
}

// What a thread that has no stream of its own reads and writes. The device is there once the serial ports
// are.
FILE* debug_stream(bool input) {
    static std::mutex lock;
    static FILE* streams[2] = {};
    std::lock_guard guard(lock);
    FILE*& stream = streams[input];
    if (!stream && (stream = sys::fopen("/tool/dbg", input ? "r" : "w"))) {
        std::setvbuf(stream, nullptr, _IOLBF, 0);
    }
    return stream;
}

FILE* stream_of_this_thread(FILE* OS_THREAD::*stream, const char* call) {
    if (!this_thread) {
        log_printf(LOG_ERROR, "%s: Couldn't get the current thread pointer\n", call);
        return nullptr;
    }
    FILE* own = this_thread->*stream;
    return own ? own : debug_stream(stream == &OS_THREAD::standard_input);
}

int set_stream_of_this_thread(FILE* OS_THREAD::*stream, FILE* value, const char* call) {
    if (!this_thread) {
        log_printf(LOG_ERROR, "%s: Couldn't get the current thread pointer\n", call);
        return 0;
    }
    this_thread->*stream = value;
    return 1;
}

} // namespace

void os_thread_leave() {
    std::lock_guard guard(table_lock);
    table.erase(kernel::thread_id());
    this_thread = nullptr;
}

int os_thread_start(OS_THREAD* thread, const char* name, std::function<void()> body, size_t stack_size,
                    int priority, pthread_t* handle) {
    os_set_name(thread->name, name, "OS_THREAD_CREATE: Threadname");
    thread->magic = THREAD_MAGIC;
    thread->priority = priority;
    thread->stack_size = stack_size;
    thread->deletion = os_deletion::none;
    thread->standard_input = thread->standard_output = thread->standard_error = nullptr;
    thread->script_context = 0;
    thread->file_caller = 0;
    OS_SEM_CREATE(&thread->suspend, "", 0);
    const auto run = [thread, body = std::move(body)] {
        this_thread = thread;
        track(thread, &thread);
        body();
    };
    if (!kernel::thread_start(thread->name, run, stack_size, handle)) {
        log_printf(LOG_ERROR, "OS_THREAD_CREATE: Failed to create task %s\n", thread->name);
        return OS_FAILURE;
    }
    return OS_SUCCESS;
}

int OS_THREAD_CREATE(OS_THREAD* thread, const char* name, os_thread_entry entry, uintptr_t argument1,
                     uintptr_t argument2, size_t stack_size, int priority) {
    thread->entry = entry;
    thread->argument1 = argument1;
    thread->argument2 = argument2;
    return os_thread_start(
        thread, name, [thread] { run_entry(thread); }, stack_size, priority, &thread->handle);
}

void OS_THREAD_CLEANEXIT(int exit_value) {
    os_thread_leave();
    pthread_detach(pthread_self());
    pthread_exit(reinterpret_cast<void*>(intptr_t(exit_value)));
}

void OS_THREAD_AWAIT_DELETION() {
    OS_THREAD* thread = this_thread;
    os_thread_leave();
    std::unique_lock guard(thread->deletion_lock);
    thread->deletion = os_deletion::awaited;
    thread->deletion_changed.notify_all();
    if (os_wait_for(thread->deletion_changed, guard, DELETER_PATIENCE,
                    [&] { return thread->deletion == os_deletion::deleter_came; })) {
        guard.unlock();
        pthread_exit(nullptr); // the deleter joins it
    }
    thread->deletion = os_deletion::too_late; // nobody joins it any more
    log_printf(LOG_ERROR,
               "OS_THREAD_AWAIT_DELETION: thread %s was not cancelled after %d seconds, ending anyway\n",
               thread->name, int(DELETER_PATIENCE.count()));
}

void OS_THREAD_DELETE_WAIT(OS_THREAD* thread) {
    std::unique_lock guard(thread->deletion_lock);
    thread->deletion_changed.wait(guard, [&] { return thread->deletion != os_deletion::none; });
    if (thread->deletion == os_deletion::awaited) {
        const pthread_t handle = thread->handle; // the record may go with the thread
        thread->deletion = os_deletion::deleter_came;
        thread->deletion_changed.notify_all();
        guard.unlock();
        pthread_join(handle, nullptr);
    }
}

// A thread can only end itself: this succeeds when it waits for its deletion.
int OS_THREAD_DELETE(OS_THREAD* thread) {
    {
        std::lock_guard guard(thread->deletion_lock);
        if (thread->deletion != os_deletion::awaited) {
            log_printf(LOG_ERROR, "Failed to delete thread %s\n", thread->name);
            return OS_FAILURE;
        }
    }
    OS_THREAD_DELETE_WAIT(thread);
    return OS_SUCCESS;
}

void OS_THREAD_SUSPEND(OS_THREAD* thread) {
    OS_SEM_WAIT(&thread->suspend);
}

void OS_THREAD_RESUME(OS_THREAD* thread) {
    OS_SEM_POST(&thread->suspend);
}

void OS_THREAD_YIELD() {
    std::this_thread::yield();
}

void OS_THREAD_SLEEP(int ticks) {
    os_sleep_for(os_duration(ticks));
}

int OS_NANOSLEEP(int64_t seconds, int64_t nanoseconds) {
    os_sleep_for(std::chrono::seconds(seconds) + std::chrono::nanoseconds(nanoseconds));
    return OS_SUCCESS;
}

int OS_THREAD_CHANGE_PRIORITY(OS_THREAD* thread, int priority) {
    std::lock_guard guard(table_lock);
    return priority > 0 ? std::exchange(thread->priority, priority) : thread->priority;
}

OS_THREAD* OS_THREAD_CURRENT_POINTER() {
    return this_thread;
}

const char* OS_THREAD_NAME(const OS_THREAD* thread) {
    return thread && thread->magic == THREAD_MAGIC ? thread->name : nullptr;
}

FILE* OS_THREAD_STDIN_GET() {
    return stream_of_this_thread(&OS_THREAD::standard_input, __func__);
}

FILE* OS_THREAD_STDOUT_GET() {
    return stream_of_this_thread(&OS_THREAD::standard_output, __func__);
}

FILE* OS_THREAD_STDERR_GET() {
    return stream_of_this_thread(&OS_THREAD::standard_error, __func__);
}

int OS_THREAD_STDIN_SET(FILE* stream) {
    return set_stream_of_this_thread(&OS_THREAD::standard_input, stream, __func__);
}

int OS_THREAD_STDOUT_SET(FILE* stream) {
    return set_stream_of_this_thread(&OS_THREAD::standard_output, stream, __func__);
}

os_thread_row os_thread_details(const kernel::thread_usage& thread) {
    std::lock_guard guard(table_lock);
    const auto found = table.find(thread.id);
    if (found == table.end()) {
        return {thread.name};
    }
    const OS_THREAD& record = *found->second.record;
    return {record.name, record.priority, record.stack_size, found->second.stack};
}

void OS_THREAD_LIST_PRINT(FILE* stream) {
    uint64_t total_us = 0;
    for (const kernel::thread_usage& thread : kernel::threads()) {
        total_us += thread.cpu_us;
        const os_thread_row row = os_thread_details(thread);
        fprintf(stream,
                "<Thread: %s (%04x) / ExecMS: %lu / State: %s / Pri: %d / CurPri: %d / StackBase: %08lx / "
                "StackSize: %d>\r\n",
                row.name.c_str(), thread.id, thread.cpu_us / 1000, state_text(thread.state), row.priority,
                row.priority, reinterpret_cast<uintptr_t>(row.stack), int(row.stack_size));
    }
    fprintf(stream, "Total Time (All threads) :%lu mS\n", total_us / 1000);
}
