#include "unit/watchdog.h"

#include "board/process.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "os/timerfn.h"
#include "unit/restart.h"

#include <atomic>

namespace {

constexpr int STEP_MS = 100;
constexpr int START_MS = 300000;
constexpr int RENEWED_MS = 15000;
constexpr int LONG_MS = 900000;

std::atomic<int> countdown = START_MS;
std::atomic<int> expiry_reason = 0;
std::atomic<bool> enabled = false;

OS_SEM expired;

int restart_code() {
    switch (const int reason = expiry_reason) {
    case 0:
        return RESTART_WATCHDOG;
    case 1:
        return RESTART_BY_SCRIPT;
    default:
        return 102 + reason;
    }
}

void count_down(uintptr_t) {
    if (enabled) {
        heartbeat();
    }
    if (countdown > 0 && (countdown -= STEP_MS) <= 0) {
        OS_SEM_POST(&expired);
    }
}

const timerfn_timer step = {STEP_MS - 1, count_down, 0, true, STEP_MS - 1};

void wait_for_expiry() {
    OS_SEM_WAIT(&expired);
    log_printf(LOG_ERROR, "WDOG: watchdog error handler\n");
    system_fault_restart(restart_code());
}

} // namespace

void wdog_init() {
    static std::atomic<bool> started = false;
    if (started.exchange(true)) {
        return;
    }
    OS_SEM_CREATE(&expired, "wdog", 0);
    zqthread_create("wdog", wait_for_expiry, 2);
    timerfn_start(&step);
    wdog_enable();
}

void wdog_renew() {
    countdown = RENEWED_MS;
}

void wdog_renew_long() {
    countdown = LONG_MS;
}

void wdog_expire(int reason) {
    expiry_reason = reason;
    countdown = STEP_MS; // the next step
}

int wdog_enable() {
    heartbeat();
    heartbeat_watch(true);
    return enabled.exchange(true);
}

int wdog_disable() {
    heartbeat_watch(false);
    return enabled.exchange(false);
}
