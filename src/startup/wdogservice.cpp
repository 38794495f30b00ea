#include "startup/wdogservice.h"

#include "os/log.h"
#include "os/os.h"
#include "unit/events.h"
#include "unit/restart.h"
#include "unit/watchdog.h"

namespace {

OS_THREAD thread;

void main_wdog_service(uintptr_t, uintptr_t) {
    database_write("System Startup");
    log_printf(LOG_DEBUG, "MAIN: starting wdog service\n");
    for (;;) {
        OS_THREAD_SLEEP(OS_TICKS_PER_SECOND());
        wdog_renew();
    }
}

} // namespace

void wdog_service_start() {
    log_printf(LOG_DEBUG, "MAIN: run watchdog\n");
    if (OS_THREAD_CREATE(&thread, "WDOG_SVC", main_wdog_service, 0, 0, 16384, 10) != OS_SUCCESS) {
        fatal_exit(103);
    }
}
