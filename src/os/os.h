#pragma once

// The operating-system layer: named threads, semaphores, mutexes, event flags, mailboxes, byte pipes, message
// queues, timers and deferred handlers. Time-outs are in ticks of 10 ms (OS_TIMER_* counts milliseconds).
// Unless stated otherwise a call returns OS_SUCCESS or one of the codes below.

#include "board/kernel.h"
#include "os/timerlist.h"

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <deque>
#include <mutex>

enum : int {
    OS_SUCCESS = 0,
    OS_FAILURE = -1,
    OS_TIMED_OUT = -2,
    OS_NOT_CREATED = -3, // a queue that was never created
};

enum os_context : int {
    OS_CONTEXT_SYSTEM_INIT = 0,
    OS_CONTEXT_INTERRUPT = 1, // the thread that plays the 1 ms timer interrupt
    OS_CONTEXT_HISR = 2,      // the thread that runs deferred handlers
    OS_CONTEXT_THREAD = 3,
};

inline constexpr int OS_WAIT_FOREVER = -1;
inline constexpr int OS_OVERWRITE = -2; // a pipe send that drops the oldest bytes instead of waiting
inline constexpr size_t OS_NAME_SIZE = 32;

int OS_CURRENT_CONTEXT();
int OS_TICKS_PER_SECOND();
int OS_MS_PER_TICK();
uint64_t OS_CURRENT_TIME(); // ticks since the start
[[noreturn]] void OS_SYSTEM_RESET();

// "Interrupts disabled" and "scheduler locked": two process-wide recursive locks for a few lines that change
// memory which several modules share. Nobody waits, allocates or touches a file under them.
void OS_INTERRUPTS_DISABLE();
void OS_INTERRUPTS_ENABLE();
int OS_SCHEDULER_LOCK();
int OS_SCHEDULER_UNLOCK();

struct interrupts_off {
    interrupts_off() { OS_INTERRUPTS_DISABLE(); }
    ~interrupts_off() { OS_INTERRUPTS_ENABLE(); }
    interrupts_off(const interrupts_off&) = delete;
    interrupts_off& operator=(const interrupts_off&) = delete;
};

struct scheduler_locked {
    scheduler_locked() { OS_SCHEDULER_LOCK(); }
    ~scheduler_locked() { OS_SCHEDULER_UNLOCK(); }
    scheduler_locked(const scheduler_locked&) = delete;
    scheduler_locked& operator=(const scheduler_locked&) = delete;
};

// Semaphores

struct OS_SEM {
    std::mutex lock;
    std::condition_variable changed;
    int count = 0;
    char name[OS_NAME_SIZE] = "";
};

int OS_SEM_CREATE(OS_SEM* sem, const char* name, int initial_count);
int OS_SEM_DELETE(OS_SEM* sem);
int OS_SEM_POST(OS_SEM* sem);
int OS_SEM_WAIT(OS_SEM* sem);
int OS_SEM_TIMEDWAIT(OS_SEM* sem, int ticks);
int OS_SEM_TRYWAIT(OS_SEM* sem);
int OS_SEM_PEEK(OS_SEM* sem, int* count);

// Recursive mutexes

struct OS_MUTEX {
    kernel::recursive_lock lock;
    char name[OS_NAME_SIZE] = "";
};

int OS_MUTEX_CREATE(OS_MUTEX* mutex, const char* name);
int OS_MUTEX_DELETE(OS_MUTEX* mutex);
int OS_MUTEX_OBTAIN(OS_MUTEX* mutex);
int OS_MUTEX_RELEASE(OS_MUTEX* mutex);

struct os_mutex_guard {
    explicit os_mutex_guard(OS_MUTEX& held) : mutex(held) { OS_MUTEX_OBTAIN(&mutex); }
    ~os_mutex_guard() { OS_MUTEX_RELEASE(&mutex); }
    os_mutex_guard(const os_mutex_guard&) = delete;
    os_mutex_guard& operator=(const os_mutex_guard&) = delete;

  private:
    OS_MUTEX& mutex;
};

// Event flags

struct OS_EVENT_FLAG {
    std::mutex lock;
    std::condition_variable changed;
    uint32_t value = 0;
    char name[OS_NAME_SIZE] = "";
};

enum : int { OS_FLAG_ANY = 1, OS_FLAG_ALL = 2, OS_FLAG_CLEAR = 4 }; // wait options
enum : int { OS_FLAG_OR = 1, OS_FLAG_AND = 2 };                     // set operations

int OS_EVENT_FLAG_CREATE(OS_EVENT_FLAG* flag, const char* name);
int OS_EVENT_FLAG_DELETE(OS_EVENT_FLAG* flag);
int OS_EVENT_FLAG_SET(OS_EVENT_FLAG* flag, uint32_t bits, int operation);
int OS_EVENT_FLAG_WAIT(OS_EVENT_FLAG* flag, uint32_t pattern, int options, uint32_t* value);
int OS_EVENT_FLAG_TIMEDWAIT(OS_EVENT_FLAG* flag, uint32_t pattern, int options, uint32_t* value, int ticks);
uint32_t OS_EVENT_FLAG_TRYWAIT(OS_EVENT_FLAG* flag, uint32_t pattern, int options, uint32_t* value);

// Mailboxes: at most one message of four words

struct OS_MAILBOX {
    OS_SEM full;
    OS_SEM empty;
    uintptr_t message[4] = {};
    char name[OS_NAME_SIZE] = "";
};

int OS_MAILBOX_CREATE(OS_MAILBOX* mailbox, const char* name);
int OS_MAILBOX_DELETE(OS_MAILBOX* mailbox);
int OS_MAILBOX_SEND_TRYWAIT(OS_MAILBOX* mailbox, const uintptr_t message[4]);
int OS_MAILBOX_SEND_WAIT(OS_MAILBOX* mailbox, const uintptr_t message[4]);
int OS_MAILBOX_SEND_TIMEDWAIT(OS_MAILBOX* mailbox, const uintptr_t message[4], int ticks);
int OS_MAILBOX_RECV_TRYWAIT(OS_MAILBOX* mailbox, uintptr_t message[4]);
int OS_MAILBOX_RECV_WAIT(OS_MAILBOX* mailbox, uintptr_t message[4]);
int OS_MAILBOX_RECV_TIMEDWAIT(OS_MAILBOX* mailbox, uintptr_t message[4], int ticks);

// Threads. The record belongs to the caller and stays until the thread has ended.

using os_thread_entry = void (*)(uintptr_t argument1, uintptr_t argument2);

enum class os_deletion { none, awaited, deleter_came, too_late };

struct OS_THREAD {
    uint32_t magic = 0;
    pthread_t handle = {};
    os_thread_entry entry = nullptr;
    uintptr_t argument1 = 0;
    uintptr_t argument2 = 0;
    int priority = 0; // 0 the most urgent, 31 the least: kept and shown, nothing depends on it
    size_t stack_size = 0;
    FILE* standard_input = nullptr;
    FILE* standard_output = nullptr;
    FILE* standard_error = nullptr;
    char name[OS_NAME_SIZE] = "";
    OS_SEM suspend;
    std::mutex deletion_lock;
    std::condition_variable deletion_changed;
    os_deletion deletion = os_deletion::none;
    uintptr_t script_context = 0;
    uintptr_t file_caller = 0;
};

int OS_THREAD_CREATE(OS_THREAD* thread, const char* name, os_thread_entry entry, uintptr_t argument1,
                     uintptr_t argument2, size_t stack_size, int priority);
[[noreturn]] void OS_THREAD_CLEANEXIT(int exit_value);
void OS_THREAD_AWAIT_DELETION();
void OS_THREAD_DELETE_WAIT(OS_THREAD* thread);
int OS_THREAD_DELETE(OS_THREAD* thread);
void OS_THREAD_SUSPEND(OS_THREAD* thread);
void OS_THREAD_RESUME(OS_THREAD* thread);
void OS_THREAD_YIELD();
void OS_THREAD_SLEEP(int ticks);
int OS_NANOSLEEP(int64_t seconds, int64_t nanoseconds);
int OS_THREAD_CHANGE_PRIORITY(OS_THREAD* thread, int priority); // returns the previous one
OS_THREAD* OS_THREAD_CURRENT_POINTER();
const char* OS_THREAD_NAME(const OS_THREAD* thread);
FILE* OS_THREAD_STDIN_GET();
FILE* OS_THREAD_STDOUT_GET();
FILE* OS_THREAD_STDERR_GET();
int OS_THREAD_STDIN_SET(FILE* stream);
int OS_THREAD_STDOUT_SET(FILE* stream);
void OS_THREAD_LIST_PRINT(FILE* stream);

// Byte pipes. The receive and send forms set the calling thread's sys::error().

struct pipe_line { // those who wait for one end of a pipe, the first of them longest
    std::deque<const void*> waiting;
    std::condition_variable changed;
};

struct OS_PIPE {
    std::mutex lock;
    pipe_line senders;
    pipe_line receivers;
    uint8_t* buffer = nullptr;
    size_t size = 0;
    size_t read_offset = 0;
    size_t stored = 0;
    bool closing = false;
    char name[OS_NAME_SIZE] = "";
};

int OS_PIPE_CREATE(OS_PIPE* pipe, const char* name, void* buffer, size_t size);
int OS_PIPE_DELETE(OS_PIPE* pipe); // whoever waits returns with a failure first

// A wait can have a flag that ends it with a failure once OS_PIPE_END_WAITS has set it.
void OS_PIPE_END_WAITS(OS_PIPE* pipe, std::atomic<bool>& ended);
int OS_PIPE_RECV_WAIT(OS_PIPE* pipe, void* buffer, size_t max, int ticks,
                      const std::atomic<bool>* ended = nullptr);
int OS_PIPE_SEND_TIMEDWAIT(OS_PIPE* pipe, const void* data, size_t size, int ticks,
                           const std::atomic<bool>* ended = nullptr);
int OS_PIPE_RECV_WAIT_FOREVER(OS_PIPE* pipe, void* buffer, size_t max);
int OS_PIPE_RECV_TRYWAIT(OS_PIPE* pipe, void* buffer, size_t max);
int OS_PIPE_SEND_WAIT_FOREVER(OS_PIPE* pipe, const void* data, size_t size);
int OS_PIPE_SEND_OVERWRITE(OS_PIPE* pipe, const void* data, size_t size);
int OS_PIPE_SEND_TRYWAIT(OS_PIPE* pipe, const void* data, size_t size);

// Message queues: pipes in which every transfer is one message. The buffer holds count x message_size bytes.

struct OS_QUEUE {
    bool created = false;
    size_t message_size = 0;
    OS_PIPE pipe;
};

int OS_QUEUE_CREATE(OS_QUEUE* queue, const char* name, void* buffer, int count, size_t message_size);
int OS_QUEUE_DELETE(OS_QUEUE* queue);
int OS_QUEUE_FREE_COUNT(OS_QUEUE* queue);
int OS_QUEUE_SEND_TRYWAIT(OS_QUEUE* queue, const void* message, size_t size);
int OS_QUEUE_SEND_WAIT(OS_QUEUE* queue, const void* message, size_t size);
int OS_QUEUE_SEND_TIMEDWAIT(OS_QUEUE* queue, const void* message, size_t size, int ticks);
int OS_QUEUE_SEND_OVERWRITE(OS_QUEUE* queue, const void* message, size_t size);
int OS_QUEUE_RECV_TRYWAIT(OS_QUEUE* queue, void* buffer, size_t size);
int OS_QUEUE_RECV_WAIT(OS_QUEUE* queue, void* buffer, size_t size);
int OS_QUEUE_RECV_TIMEDWAIT(OS_QUEUE* queue, void* buffer, size_t size,
                            int ticks); // OS_TIMED_OUT after ticks

// Deferred handlers. One posted again before it ran runs once, so it empties whatever it serves.

using os_handler = void (*)(uintptr_t data);

struct OS_INTERRUPT {
    kernel::deferred_handler handler;
    char name[OS_NAME_SIZE] = "";
};

int OS_INTERRUPT_CREATE(OS_INTERRUPT* record, const char* name, os_handler handler, uintptr_t data);
int OS_INTERRUPT_DELETE(OS_INTERRUPT* record);
int OS_INTERRUPT_POST_HISR(OS_INTERRUPT* record);

// Timers in milliseconds, over the software timers of timerfn.h

enum os_timer_mode : int { OS_TIMER_IN_INTERRUPT = 1, OS_TIMER_DEFERRED = 2 };

struct OS_TIMER {
    uint32_t magic = 0;
    timerfn_timer timer;
    char name[OS_NAME_SIZE] = "";
};

int OS_TIMER_CREATE(OS_TIMER* timer, const char* name, void (*function)(uintptr_t), uintptr_t argument,
                    int initial_ms, int reload_ms, bool start, int mode);
int OS_TIMER_RESET(OS_TIMER* timer, void (*function)(uintptr_t), uintptr_t argument, int initial_ms,
                   int reload_ms, bool start, int mode);
int OS_TIMER_ENABLE(OS_TIMER* timer);
int OS_TIMER_DISABLE(OS_TIMER* timer);

void assert_fail(const char* file, int line); // logs it and restarts the unit
