#pragma once

// The older kernel interface, over the operating-system layer. Waiting calls take a suspend value: 0 does not
// wait, -1 waits without limit, anything else is a number of ticks.

#include "os/os.h"

enum nuke_status : int {
    NUKE_SUCCESS = 0,
    NUKE_FAILURE = -1,
    NUKE_EVENT_FAILED = -8,
    NUKE_MAILBOX_FAILED = -10,
    NUKE_BAD_OPERATION = -13,
    NUKE_RELEASE_FAILED = -21,
    NUKE_RECEIVE_FAILED = -29,
    NUKE_SEND_FAILED = -30,
    NUKE_NO_MEMORY = -32,
    NUKE_TIMED_OUT = -50,
    NUKE_NOT_OBTAINED = -51,
};

int nuke_task_create(OS_THREAD* task, const char* name, os_thread_entry entry, uintptr_t argument1,
                     uintptr_t argument2, size_t stack_size, int priority);
int nuke_task_delete(OS_THREAD* task);
OS_THREAD* nuke_task_current();
int nuke_task_change_priority(OS_THREAD* task, int priority);
void nuke_task_relinquish();
void nuke_task_sleep(int ticks);

enum : int { NUKE_NO_PREEMPT = 8, NUKE_PREEMPT = 10 };
int nuke_task_change_preemption(int option); // the option before; 255: a bad one

int nuke_memory_allocate(void** memory, size_t size);
int nuke_memory_deallocate(void* memory);

uint64_t nuke_clock_retrieve();
int nuke_ms_per_tick();
int nuke_ticks_per_second();

// Messages are counted in words that can hold a pointer.
int nuke_queue_create(OS_QUEUE* queue, const char* name, void* buffer, int messages, int words);
int nuke_queue_send(OS_QUEUE* queue, const uintptr_t* message, int words, int suspend);
int nuke_queue_receive(OS_QUEUE* queue, uintptr_t* message, int words, int* received, int suspend);

int nuke_mailbox_create(OS_MAILBOX* mailbox, const char* name);
int nuke_mailbox_delete(OS_MAILBOX* mailbox);
int nuke_mailbox_send(OS_MAILBOX* mailbox, const uintptr_t message[4], int suspend);
int nuke_mailbox_receive(OS_MAILBOX* mailbox, uintptr_t message[4], int suspend);

enum : int { NUKE_OR = 0, NUKE_OR_CONSUME = 1, NUKE_AND = 2, NUKE_AND_CONSUME = 3 };
int nuke_event_group_create(OS_EVENT_FLAG* group, const char* name);
int nuke_event_group_delete(OS_EVENT_FLAG* group);
int nuke_event_group_set(OS_EVENT_FLAG* group, uint32_t bits, int operation); // NUKE_OR or NUKE_AND
int nuke_event_group_retrieve(OS_EVENT_FLAG* group, uint32_t bits, int operation, uint32_t* found,
                              int suspend);

int nuke_semaphore_create(OS_SEM* sem, const char* name, int count);
int nuke_semaphore_delete(OS_SEM* sem);
int nuke_semaphore_obtain(OS_SEM* sem, int suspend);
int nuke_semaphore_release(OS_SEM* sem);
