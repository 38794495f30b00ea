#include "board/process.h"
#include "os/log.h"
#include "os/os_private.h"

#include <algorithm>
#include <cstring>

void os_set_name(char (&field)[OS_NAME_SIZE], const char* name, const char* what) {
    const size_t length = std::strlen(name);
    const size_t kept = std::min(length, OS_NAME_SIZE - 1);
    std::memcpy(field, name, kept);
    field[kept] = 0;
    if (kept < length) {
        log_printf(LOG_ERROR, "%s (%s) longer than %d characters.. truncating\n", what, name, int(kept));
    }
}

void os_expect_thread(const char* call) {
    if (kernel::in_special_thread()) [[unlikely]] {
        log_printf(LOG_ERROR, "User assertion failed: \"%s\" (%d), at %s:%d\n", call, OS_CURRENT_CONTEXT(),
                   "os.c", __LINE__);
        assert_fail("os.c", __LINE__);
    }
}

// Contexts, time and the two locks

int OS_CURRENT_CONTEXT() {
    return int(kernel::current_context());
}

int OS_TICKS_PER_SECOND() {
    return 100;
}

int OS_MS_PER_TICK() {
    return 10;
}

uint64_t OS_CURRENT_TIME() {
    return kernel::microseconds() / 10000;
}

void OS_SYSTEM_RESET() {
    board_reset("system reset");
}

void OS_INTERRUPTS_DISABLE() {
    kernel::interrupts.lock();
}

void OS_INTERRUPTS_ENABLE() {
    kernel::interrupts.unlock();
}

int OS_SCHEDULER_LOCK() {
    kernel::scheduler.lock();
    return OS_SUCCESS;
}

int OS_SCHEDULER_UNLOCK() {
    kernel::scheduler.unlock();
    return OS_SUCCESS;
}

// Semaphores

int OS_SEM_CREATE(OS_SEM* sem, const char* name, int initial_count) {
    os_set_name(sem->name, name, "OS_SEM_CREATE: Semaphore name");
    std::lock_guard guard(sem->lock);
    sem->count = initial_count;
    return OS_SUCCESS;
}

int OS_SEM_DELETE(OS_SEM*) {
    return OS_SUCCESS;
}

int OS_SEM_POST(OS_SEM* sem) {
    std::lock_guard guard(sem->lock);
    ++sem->count;
    sem->changed.notify_one(); // before unlocking: the woken thread may delete the semaphore at once
    return OS_SUCCESS;
}

static int obtain(OS_SEM* sem, int ticks) {
    std::unique_lock guard(sem->lock);
    if (!os_wait(sem->changed, guard, ticks, [&] { return sem->count > 0; })) {
        return OS_TIMED_OUT;
    }
    --sem->count;
    return OS_SUCCESS;
}

int OS_SEM_WAIT(OS_SEM* sem) {
    os_expect_thread("OS_SEM_WAIT");
    return obtain(sem, OS_WAIT_FOREVER);
}

int OS_SEM_TIMEDWAIT(OS_SEM* sem, int ticks) {
    os_expect_thread("OS_SEM_TIMEDWAIT");
    return obtain(sem, ticks);
}

int OS_SEM_TRYWAIT(OS_SEM* sem) {
    return obtain(sem, 0) == OS_SUCCESS ? OS_SUCCESS : OS_FAILURE;
}

int OS_SEM_PEEK(OS_SEM* sem, int* count) {
    std::lock_guard guard(sem->lock);
    *count = sem->count;
    return OS_SUCCESS;
}

// Mutexes

int OS_MUTEX_CREATE(OS_MUTEX* mutex, const char* name) {
    os_set_name(mutex->name, name, "OS_SEM_CREATE: Semaphore name");
    return OS_SUCCESS;
}

int OS_MUTEX_DELETE(OS_MUTEX*) {
    return OS_SUCCESS;
}

int OS_MUTEX_OBTAIN(OS_MUTEX* mutex) {
    mutex->lock.lock();
    return OS_SUCCESS;
}

int OS_MUTEX_RELEASE(OS_MUTEX* mutex) {
    return mutex->lock.unlock() ? OS_SUCCESS : OS_FAILURE;
}

// Event flags

int OS_EVENT_FLAG_CREATE(OS_EVENT_FLAG* flag, const char* name) {
    os_set_name(flag->name, name, "OS_EVENT_FLAG_CREATE: Event flag name");
    std::lock_guard guard(flag->lock);
    flag->value = 0;
    return OS_SUCCESS;
}

int OS_EVENT_FLAG_DELETE(OS_EVENT_FLAG*) {
    return OS_SUCCESS;
}

int OS_EVENT_FLAG_SET(OS_EVENT_FLAG* flag, uint32_t bits, int operation) {
    std::lock_guard guard(flag->lock);
    if (operation == OS_FLAG_OR) {
        flag->value |= bits;
        flag->changed.notify_all();
    } else if (operation == OS_FLAG_AND) {
        flag->value &= bits;
    }
    return OS_SUCCESS;
}

static int retrieve(OS_EVENT_FLAG* flag, uint32_t pattern, int options, uint32_t* value, int ticks) {
    const auto matches = [&] {
        const uint32_t set = flag->value & pattern;
        return options & OS_FLAG_ANY ? set != 0 : set == pattern;
    };
    std::unique_lock guard(flag->lock);
    if (!os_wait(flag->changed, guard, ticks, matches)) {
        return OS_TIMED_OUT;
    }
    if (value) {
        *value = flag->value;
    }
    if (options & OS_FLAG_CLEAR) {
        flag->value &= ~pattern;
    }
    return OS_SUCCESS;
}

int OS_EVENT_FLAG_WAIT(OS_EVENT_FLAG* flag, uint32_t pattern, int options, uint32_t* value) {
    os_expect_thread("OS_EVENT_FLAG_WAIT");
    return retrieve(flag, pattern, options, value, OS_WAIT_FOREVER);
}

int OS_EVENT_FLAG_TIMEDWAIT(OS_EVENT_FLAG* flag, uint32_t pattern, int options, uint32_t* value, int ticks) {
    os_expect_thread("OS_EVENT_FLAG_TIMEDWAIT");
    return retrieve(flag, pattern, options, value, ticks);
}

uint32_t OS_EVENT_FLAG_TRYWAIT(OS_EVENT_FLAG* flag, uint32_t pattern, int options, uint32_t* value) {
    uint32_t found = 0;
    retrieve(flag, pattern, options, &found, 0);
    if (value) {
        *value = found;
    }
    return found;
}

// Mailboxes

int OS_MAILBOX_CREATE(OS_MAILBOX* mailbox, const char* name) {
    os_set_name(mailbox->name, name, "OS_SEM_CREATE: Mailbox name");
    OS_SEM_CREATE(&mailbox->full, mailbox->name, 0);
    return OS_SEM_CREATE(&mailbox->empty, mailbox->name, 1);
}

int OS_MAILBOX_DELETE(OS_MAILBOX*) {
    return OS_SUCCESS;
}

static int send(OS_MAILBOX* mailbox, const uintptr_t message[4], int obtained) {
    if (obtained == OS_SUCCESS) {
        std::copy_n(message, 4, mailbox->message);
        OS_SEM_POST(&mailbox->full);
    }
    return obtained;
}

static int receive(OS_MAILBOX* mailbox, uintptr_t message[4], int obtained) {
    if (obtained == OS_SUCCESS) {
        std::copy_n(mailbox->message, 4, message);
        OS_SEM_POST(&mailbox->empty);
    }
    return obtained;
}

int OS_MAILBOX_SEND_TRYWAIT(OS_MAILBOX* mailbox, const uintptr_t message[4]) {
    return send(mailbox, message, OS_SEM_TRYWAIT(&mailbox->empty));
}

int OS_MAILBOX_SEND_WAIT(OS_MAILBOX* mailbox, const uintptr_t message[4]) {
    return send(mailbox, message, OS_SEM_WAIT(&mailbox->empty));
}

int OS_MAILBOX_SEND_TIMEDWAIT(OS_MAILBOX* mailbox, const uintptr_t message[4], int ticks) {
    return send(mailbox, message, OS_SEM_TIMEDWAIT(&mailbox->empty, ticks));
}

int OS_MAILBOX_RECV_TRYWAIT(OS_MAILBOX* mailbox, uintptr_t message[4]) {
    return receive(mailbox, message, OS_SEM_TRYWAIT(&mailbox->full));
}

int OS_MAILBOX_RECV_WAIT(OS_MAILBOX* mailbox, uintptr_t message[4]) {
    return receive(mailbox, message, OS_SEM_WAIT(&mailbox->full));
}

int OS_MAILBOX_RECV_TIMEDWAIT(OS_MAILBOX* mailbox, uintptr_t message[4], int ticks) {
    return receive(mailbox, message, OS_SEM_TIMEDWAIT(&mailbox->full, ticks));
}
