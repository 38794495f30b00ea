#include "startup/wdogservice.h"

#include "base/files.h"
#include "os/log.h"
#include "os/os.h"
#include "unit/eventlog.h"
#include "unit/restart.h"
#include "unit/unitclock.h"
#include "unit/watchdog.h"

namespace {

OS_THREAD thread;

void report_start() {
    FILE* database = sys::fopen("/tool/spipe/dbase", "w");
    if (!database) {
        log_printf(LOG_ERROR, "MAIN: failed to open database pipe\n");
        return;
    }
    fprintf(database, "%d,%d,0,\"System Startup\",\" \"\r\n", time_current_secs(), utc_offset.load());
    fclose(database);
}

void main_wdog_service(uintptr_t, uintptr_t) {
    report_start();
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
