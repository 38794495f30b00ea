#include "unit/restart.h"

#include "board/process.h"
#include "hub/hooks.h"
#include "os/log.h"
#include "os/os.h"
#include "os/timerfn.h"
#include "unit/rtcvar.h"

#include <atomic>
#include <cstring>

namespace {

constexpr int STOP_LIMIT_MS = 5000;

constexpr restart_reason reasons[] = {
    {0, "No recorded code, typically power down", "BAD"},
    {100, "Controlled user RESET from Telnet or the webpages", "GOOD"},
    {101, "Reset from script SYSBOOT command", "GOOD"},
    {102, "Power management hardware detected loss of power and low battery power", "GOOD"},
    {103, "Power management hardware keyswitch controlled shutdown", "GOOD"},
    {104, "Reset from script SYSBOOT 2 command", "GOOD"},
    {105, "Reset from script SYSBOOT 3 command or failed to open a script device", "GOOD"},
    {119, "Power management hardware detected disk caddy removal", "GOOD"},
    {121, "No images recorded for >1 minute", "BAD"},
    {122, "485 bus failure detected", "BAD"},
    {123, "IDE disk failure detected", "BAD"},
    {124, "SCSI disk failure detected", "BAD"},
    {125, "Video standard updated automatically", "BAD"},
    {126, "Programmed assert failure", "BAD"},
    {127, "Automatic maintenance restart", "BAD"},
    {128, "Hardware fault detected", "BAD"},
    {130, "Codec error", "BAD"},
    {131, "No images recorded for >1 minute from one or more cameras", "BAD"},
    {132, "I2C bus timeout detected", "BAD"},
    {133, "Power Manager failed to switch off.", "BAD"},
    {201, "Watchdog memory integrity error", "BAD"},
    {202, "Illegal watchdog value", "BAD"},
    {203, "The system watchdog expired", "BAD"},
    {204, "A script error occurred but the script was re-loaded without a reset", "BAD"},
    {205, "The system watchdog expired IN SAFE MODE", "GOOD"},
    {300, "Timer HISR error", "BAD"},
    {301, "Timer task error", "BAD"},
    {302, "Stack overflow", "BAD"},
    {303, "Unhandled LISR", "BAD"},
    {304, "Out of System Memory", "BAD"},
    {305, "Failed to create task", "BAD"},
    {306, "Network error", "BAD"},
    {307, "Failed to terminate task", "BAD"},
    {308, "Failed to reset/resume task", "BAD"},
    {309, "Default error code", "BAD"},
    {310, "Memory corruption detected in System Memory", "BAD"},
    {311, "Invalid semaphore", "BAD"},
    {312, "No network packets", "BAD"},
    {313, "Pointer warning", "BAD"},
    {400, "Out of HEAP memory", "BAD"},
    {600, "Recording media removed.", "GOOD"},
    {-1, "Default error code", "BAD"}, // every other code
};

[[noreturn]] void reset(uintptr_t argument) {
    const auto& why = *reinterpret_cast<const restart_reason*>(argument);
    board_reset(why.text, std::strcmp(why.verdict, "GOOD") == 0 ? END_RESTART : END_FAULT);
}

} // namespace

const restart_reason& restart_reason_of(int32_t code) {
    const restart_reason* reason = reasons;
    while (reason->code != code && reason->code != -1) {
        reason++;
    }
    return *reason;
}

void system_restart(int32_t code) {
    rtcvar_clear_reboot_count();
    system_fault_restart(code);
}

void system_fault_restart(int32_t code) {
    static std::atomic<bool> restarting = false;
    while (restarting.exchange(true)) {
        OS_THREAD_SLEEP(OS_TICKS_PER_SECOND()); // until the first caller's restart ends this thread too
    }
    rtcvar_set(RTC_RESTART_CODE, uint32_t(code));
    const auto why = uintptr_t(&restart_reason_of(code));
    timerfn_one_shot(STOP_LIMIT_MS, reset, why); // a hook that hangs does not keep the unit up
    stop_hooks_run();
    reset(why);
}

void system_close(int32_t code) {
    rtcvar_clear_reboot_count();
    rtcvar_set(RTC_RESTART_CODE, uint32_t(code));
    stop_hooks_run();
}

void system_halt(int32_t code) {
    system_close(code);
    board_halt();
}

void restart_report_fault() {
    const process_fault fault = last_process_fault();
    if (fault == process_fault::none) {
        return;
    }
    rtcvar_set_assert_location(last_process_fault_thread(), 0);
    rtcvar_set(RTC_RESTART_CODE, fault == process_fault::crashed   ? RESTART_POINTER
                                 : fault == process_fault::aborted ? RESTART_ASSERT
                                 : fault == process_fault::hung    ? RESTART_WATCHDOG
                                                                   : RESTART_UNKNOWN);
}

void fatal_exit(int code) {
    constexpr int OUT_OF_MEMORY = 102;
    constexpr int NO_TASK = 103;
    log_printf(LOG_ERROR, "MAIN: stopped with code %d\n", code);
    system_fault_restart(code == OUT_OF_MEMORY ? RESTART_NO_MEMORY
                         : code == NO_TASK     ? RESTART_NO_TASK
                                               : RESTART_UNKNOWN);
}
