#include "os/log.h"
#include "os/os_private.h"
#include "os/timerfn.h"

// Deferred handlers

int OS_INTERRUPT_CREATE(OS_INTERRUPT* record, const char* name, os_handler handler, uintptr_t data) {
    os_set_name(record->name, name, "OS_INTERRUPT_CREATE: Interrupt name");
    record->handler = {handler, data};
    return OS_SUCCESS;
}

int OS_INTERRUPT_DELETE(OS_INTERRUPT* record) {
    kernel::handler_cancel(record->handler);
    return OS_SUCCESS;
}

int OS_INTERRUPT_POST_HISR(OS_INTERRUPT* record) {
    if (!record->handler.function) {
        log_printf(LOG_ERROR, "OS_INTERRUPT_POST_HISR(%s) - NULL DSR!\n", record->name);
        return OS_FAILURE;
    }
    kernel::handler_post(record->handler);
    return OS_SUCCESS;
}

// Timers

static constexpr uint32_t TIMER_MAGIC = 0x31121969;

int OS_TIMER_CREATE(OS_TIMER* timer, const char* name, void (*function)(uintptr_t), uintptr_t argument,
                    int initial_ms, int reload_ms, bool start, int mode) {
    timerfn_init();
    os_set_name(timer->name, name, "OS_TIMER_CREATE: Name");
    timer->magic = TIMER_MAGIC;
    timer->timer = {initial_ms, function, argument, mode == OS_TIMER_IN_INTERRUPT, reload_ms};
    return start ? OS_TIMER_ENABLE(timer) : OS_SUCCESS;
}

int OS_TIMER_RESET(OS_TIMER* timer, void (*function)(uintptr_t), uintptr_t argument, int initial_ms,
                   int reload_ms, bool start, int mode) {
    if (OS_TIMER_DISABLE(timer) != OS_SUCCESS) {
        log_printf(LOG_ERROR, "OS_TIMER_CREATE: Attempting to reset timer that was not previously created\n");
    }
    const std::string name = timer->magic == TIMER_MAGIC ? timer->name : "Unknown";
    return OS_TIMER_CREATE(timer, name.c_str(), function, argument, initial_ms, reload_ms, start, mode);
}

int OS_TIMER_ENABLE(OS_TIMER* timer) {
    if (timer->magic != TIMER_MAGIC) {
        return OS_FAILURE;
    }
    timerfn_start_once(&timer->timer);
    return OS_SUCCESS;
}

int OS_TIMER_DISABLE(OS_TIMER* timer) {
    if (timer->magic != TIMER_MAGIC) {
        return OS_FAILURE;
    }
    timerfn_cancel(&timer->timer);
    return OS_SUCCESS;
}
