#include "unit/exceptions.h"

#include "board/process.h"
#include "os/log.h"
#include "os/os.h"
#include "unit/restart.h"
#include "unit/rtcvar.h"

#include <atomic>

namespace {

std::atomic<uint32_t> pending_bits = 0;
std::atomic<OS_INTERRUPT*> exception_handler = nullptr;

const char* thread_name() {
    const char* name = OS_THREAD_NAME(OS_THREAD_CURRENT_POINTER());
    return name ? name : "No thread";
}

} // namespace

void system_exception(uint32_t bits) {
    log_printf(LOG_DEBUG, "NUKESTUB: system_exception(%u)\n", bits);
    pending_bits |= bits;
    if (OS_INTERRUPT* handler = exception_handler) {
        OS_INTERRUPT_POST_HISR(handler);
    }
}

uint32_t get_system_exception() {
    const uint32_t bits = pending_bits.exchange(0);
    log_printf(LOG_DEBUG, "NUKESTUB: get_system_exception(%u)\n", bits);
    return bits;
}

void system_exception_attach(OS_INTERRUPT* handler) {
    exception_handler = handler;
    if (pending_bits != 0) {
        OS_INTERRUPT_POST_HISR(handler);
    }
}

void assert_fail(const char* file, int line) {
    log_printf(LOG_ERROR, "NUKESTUB: assert fail, log file = %s & line = %d to RTC memory\n", file, line);
    if (OS_CURRENT_CONTEXT() == OS_CONTEXT_THREAD) {
        rtcvar_set_assert_location(file, line);
    }
    system_exception(EXCEPTION_ASSERT);
}

void errors_raise(int severity, uint32_t code, int detail) {
    log_printf(LOG_ERROR, "ERRORS: severity %d, module %u, error %u, detail %d\n", severity, code >> 16,
               code & 0xFFFF, detail);
}

void exception_report_init() {
    on_fault(thread_name);
}

void system_reboot() {
    system_restart(RESTART_BY_USER);
}
