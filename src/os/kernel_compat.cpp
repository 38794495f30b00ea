#include "os/kernel_compat.h"

#include "os/heap.h"
#include "os/log.h"

#include <iterator>

namespace {

// The layer's status in this interface's codes
int translate(int status, int failure) {
    return status == OS_TIMED_OUT ? NUKE_TIMED_OUT : status == OS_SUCCESS ? NUKE_SUCCESS : failure;
}

} // namespace

int nuke_task_create(OS_THREAD* task, const char* name, os_thread_entry entry, uintptr_t argument1,
                     uintptr_t argument2, size_t stack_size, int priority) {
    return OS_THREAD_CREATE(task, name, entry, argument1, argument2, stack_size, priority);
}

int nuke_task_delete(OS_THREAD* task) {
    return OS_THREAD_DELETE(task);
}

OS_THREAD* nuke_task_current() {
    return OS_THREAD_CURRENT_POINTER();
}

int nuke_task_change_priority(OS_THREAD* task, int priority) {
    return OS_THREAD_CHANGE_PRIORITY(task, priority);
}

void nuke_task_relinquish() {
    OS_THREAD_YIELD();
}

void nuke_task_sleep(int ticks) {
    OS_THREAD_SLEEP(ticks);
}

int nuke_task_change_preemption(int option) {
    switch (option) {
    case NUKE_NO_PREEMPT:
        OS_SCHEDULER_LOCK();
        return NUKE_PREEMPT;
    case NUKE_PREEMPT:
        OS_SCHEDULER_UNLOCK(); // nothing happens unless the caller holds it
        return NUKE_NO_PREEMPT;
    }
    log_printf(LOG_ERROR, "ERROR: Bad preemption option passed\n");
    return 255;
}

int nuke_memory_allocate(void** memory, size_t size) {
    *memory = OS_MEM_ALLOC(size);
    return *memory ? NUKE_SUCCESS : NUKE_NO_MEMORY;
}

int nuke_memory_deallocate(void* memory) {
    OS_MEM_FREE(memory);
    return NUKE_SUCCESS;
}

uint64_t nuke_clock_retrieve() {
    return OS_CURRENT_TIME();
}

int nuke_ms_per_tick() {
    return OS_MS_PER_TICK();
}

int nuke_ticks_per_second() {
    return OS_TICKS_PER_SECOND();
}

int nuke_queue_create(OS_QUEUE* queue, const char* name, void* buffer, int messages, int words) {
    return OS_QUEUE_CREATE(queue, name, buffer, messages, size_t(words) * sizeof(uintptr_t));
}

int nuke_queue_send(OS_QUEUE* queue, const uintptr_t* message, int words, int suspend) {
    const size_t size = size_t(words) * sizeof(uintptr_t);
    const int status = suspend == 0 ? OS_QUEUE_SEND_TRYWAIT(queue, message, size)
                                    : OS_QUEUE_SEND_TIMEDWAIT(queue, message, size, suspend);
    return translate(status, NUKE_FAILURE);
}

int nuke_queue_receive(OS_QUEUE* queue, uintptr_t* message, int words, int* received, int suspend) {
    constexpr int LOWERED_TRY = 43, LOWERED_WAIT = 48; // what this interface takes off the layer's codes
    const size_t size = size_t(words) * sizeof(uintptr_t);
    const int status = suspend == 0 ? OS_QUEUE_RECV_TRYWAIT(queue, message, size)
                                    : OS_QUEUE_RECV_TIMEDWAIT(queue, message, size, suspend);
    if (status < 0) {
        return status - (suspend == 0 ? LOWERED_TRY : LOWERED_WAIT);
    }
    *received = status / int(sizeof(uintptr_t));
    return NUKE_SUCCESS;
}

int nuke_mailbox_create(OS_MAILBOX* mailbox, const char* name) {
    return translate(OS_MAILBOX_CREATE(mailbox, name), NUKE_MAILBOX_FAILED);
}

int nuke_mailbox_delete(OS_MAILBOX* mailbox) {
    return translate(OS_MAILBOX_DELETE(mailbox), NUKE_MAILBOX_FAILED);
}

int nuke_mailbox_send(OS_MAILBOX* mailbox, const uintptr_t message[4], int suspend) {
    const int status = suspend == 0 ? OS_MAILBOX_SEND_TRYWAIT(mailbox, message)
                                    : OS_MAILBOX_SEND_TIMEDWAIT(mailbox, message, suspend);
    return translate(status, NUKE_SEND_FAILED);
}

int nuke_mailbox_receive(OS_MAILBOX* mailbox, uintptr_t message[4], int suspend) {
    const int status = suspend == 0 ? OS_MAILBOX_RECV_TRYWAIT(mailbox, message)
                                    : OS_MAILBOX_RECV_TIMEDWAIT(mailbox, message, suspend);
    return translate(status, NUKE_RECEIVE_FAILED);
}

int nuke_event_group_create(OS_EVENT_FLAG* group, const char* name) {
    return OS_EVENT_FLAG_CREATE(group, name);
}

int nuke_event_group_delete(OS_EVENT_FLAG* group) {
    return OS_EVENT_FLAG_DELETE(group);
}

int nuke_event_group_set(OS_EVENT_FLAG* group, uint32_t bits, int operation) {
    if (operation != NUKE_OR && operation != NUKE_AND) {
        return NUKE_BAD_OPERATION;
    }
    const int status = OS_EVENT_FLAG_SET(group, bits, operation == NUKE_OR ? OS_FLAG_OR : OS_FLAG_AND);
    return translate(status, NUKE_EVENT_FAILED);
}

int nuke_event_group_retrieve(OS_EVENT_FLAG* group, uint32_t bits, int operation, uint32_t* found,
                              int suspend) {
    constexpr int options[] = {OS_FLAG_ANY, OS_FLAG_ANY | OS_FLAG_CLEAR, OS_FLAG_ALL,
                               OS_FLAG_ALL | OS_FLAG_CLEAR};
    if (operation < 0 || operation >= int(std::size(options))) {
        return NUKE_BAD_OPERATION;
    }
    return translate(OS_EVENT_FLAG_TIMEDWAIT(group, bits, options[operation], found, suspend), NUKE_FAILURE);
}

int nuke_semaphore_create(OS_SEM* sem, const char* name, int count) {
    return OS_SEM_CREATE(sem, name, count);
}

int nuke_semaphore_delete(OS_SEM* sem) {
    return OS_SEM_DELETE(sem);
}

int nuke_semaphore_obtain(OS_SEM* sem, int suspend) {
    return OS_SEM_TIMEDWAIT(sem, suspend) == OS_SUCCESS ? NUKE_SUCCESS : NUKE_NOT_OBTAINED;
}

int nuke_semaphore_release(OS_SEM* sem) {
    return OS_SEM_POST(sem) == OS_SUCCESS ? NUKE_SUCCESS : NUKE_RELEASE_FAILED;
}
