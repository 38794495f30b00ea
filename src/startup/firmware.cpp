#include "startup/firmware.h"

#include "board/chips/clock.h"
#include "board/chips/flash.h"
#include "board/control.h"
#include "board/memory.h"
#include "board/options.h"
#include "board/process.h"
#include "hub/hooks.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "startup/products.h"
#include "startup/steps.h"
#include "unit/restart.h"

namespace {

void start_machine() {
    using machine_part = bool (*)(std::string & problem);
    for (const machine_part start : {clock_chip_open, flash_open, control_start}) {
        std::string problem;
        if (!start(problem)) {
            board_fail(problem);
        }
    }
}

// A service that waits for its port would look like a unit that is broken. After a restart it does wait.
void check_ports() {
    if (options.restarted) {
        return;
    }
    for (const uint16_t port : {80, 23, 443, 5201, 5202}) {
        const int listener = socket_listen(port, 1);
        if (listener < 0) {
            board_fail("The unit can't be reached: " + socket_listen_problem(port) +
                       ". Choose others with --port-offset or --bind.");
        }
        socket_close(listener);
    }
}

// Ctrl-C, SIGTERM: as controlled as a restart from the console.
void stop_unit() {
    log_printf(LOG_DEBUG, "MAIN: stopped by the host\n");
    system_close(RESTART_BY_HOST);
}

void main_thread() {
    logger_init("/tool/nil"); // until the output is chosen
    log_printf(LOG_DEBUG, "Starting Application_Initialize\n");
    take_steps(initialisation);
    log_printf(LOG_DEBUG, "OS Started (DSP speed = 0)\n");
    take_steps(main_task_steps);
    for (;;) {
        OS_THREAD_SLEEP(8 * OS_TICKS_PER_SECOND());
    }
}

} // namespace

int run_firmware() {
    if (options.movable_time) {
        kernel::make_time_movable();
    }
    if (!memory_map_fixed()) {
        board_fail(
            "The addresses that pictures need are taken in this process: start it without a debugger's "
            "or tool's own memory layout.");
    }
    config = product_record(options.product);
    start_machine();
    check_ports();
    on_stop_request(stop_unit);
    zqthread_create("MainThread", main_thread);
    for (;;) {
        OS_NANOSLEEP(3600, 0);
    }
}
