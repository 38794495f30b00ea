#include "startup/wdogservice.h"

#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "unit/events.h"
#include "unit/restart.h"
#include "unit/watchdog.h"

namespace {

[[noreturn]] void main_wdog_service() {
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
    if (!zqthread_create("WDOG_SVC", main_wdog_service)) {
        fatal_exit(103);
    }
}
