#include "logs/errlog.h"

#include "base/files.h"
#include "base/format.h"
#include "fs/wholefile.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "logs/logwriter.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "sysvars/clock.h"
#include "unit/eventlog.h"
#include "unit/events.h"
#include "unit/exceptions.h"
#include "unit/restart.h"
#include "unit/rtcvar.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

namespace {

constexpr char EVENT_FILE[] = "/logdrive/logs/log.txt";
constexpr char PREVIOUS_FILE[] = "/logdrive/logs/bak.txt";
constexpr char REPORT_FILE[] = "/logdrive/logs/arc_log.txt"; // of the current run
constexpr int64_t LARGEST_SIZE = 20480;
constexpr char DUMPS_FILE[] = "/logdrive/logs/DBGLOG.TXT"; // when the debug log was written to files
constexpr char OLDER_DUMPS_FILE[] = "/logdrive/logs/DBGLOG_BAK.TXT";
constexpr int64_t LARGEST_DUMPS_FILE = 102400;
constexpr int RESTART_WAIT_MS = 60000;
constexpr unsigned LAST_VARIABLE = 255;

std::atomic<uint32_t> restart_var;
sv_text<128> restart_string;
sv_text<64> last_critical_warning;
sv_text<128> operator_name;
sv_text<32> operator_code;
sv_text<1024> operator_comment;

void keep_within_size() {
    sys::file_status status;
    if (sys::stat(EVENT_FILE, &status) == 0 && status.size > LARGEST_SIZE) {
        sys::unlink(PREVIOUS_FILE);
        sys::rename(EVENT_FILE, PREVIOUS_FILE);
    }
}

// How the last run ended

std::string restart_report(int32_t now, int32_t code) {
    const auto moment = [](const char* what, int32_t time) {
        return strprintf("%s : %s %s\r\n", what, errlog_time_string(time).c_str(),
                         utc_offset_text(time).c_str());
    };
    std::string report =
        moment("System-Start", now) + moment("System-Halt", rtcvar_get_run_time().last_alive) +
        strprintf("Restart code : %d\r\nRestart reason : %s\r\n", code, restart_reason_of(code).text);
    if (code == RESTART_INTERRUPT) {
        const uint32_t number = rtcvar_get(RTC_ERROR_DETAIL);
        report += strprintf("System-Error : LISR %u/0x%x\r\n", number, number);
    }
    if (code == RESTART_ASSERT || code == RESTART_POINTER) {
        std::string file;
        const int line = rtcvar_get_assert_location(file);
        report += strprintf("System-Error : %s:%d\r\n", file.c_str(), line);
    }
    return report + strprintf("System-Status : System Startup%s \r\n", errlog_time_string(now).c_str());
}

// Three words name ranges of variables that a fault left behind.
std::vector<rtc_slot> error_variables() {
    std::vector<rtc_slot> slots;
    for (unsigned range = RTC_ERROR_RANGES; range < RTC_ERROR_RANGES + 3; range++) {
        const uint32_t word = rtcvar_get(rtc_slot(range));
        const unsigned first = word >> 16;
        const unsigned end = std::min(first + (word & 0xFFFF), LAST_VARIABLE + 1);
        for (unsigned slot = first; slot < end; slot++) {
            slots.push_back(rtc_slot(slot));
        }
    }
    return slots;
}

void clear_reported(const std::vector<rtc_slot>& variables) {
    for (const rtc_slot slot : variables) {
        if (!rtcvar_is_own(slot)) { // programs can name any
            rtcvar_set(slot, 0);
        }
    }
    for (unsigned range = RTC_ERROR_RANGES; range < RTC_ERROR_RANGES + 3; range++) {
        rtcvar_set(rtc_slot(range), 0);
    }
}

// A new unit has not run before.
void tell_event_database(int32_t code) {
    if (rtcvar_get(RTC_TOTAL_SECONDS) == 0) {
        return;
    }
    const int32_t halt = rtcvar_get_run_time().last_alive;
    event_line_write(halt, 0, strprintf("System Halt (%s)", restart_reason_of(code).verdict),
                     utc_time_text(halt, "(%H:%M:%S %d/%b/%Y)"));
}

// Taken at the start, before the words that it tells of are used again.
struct last_run {
    int32_t halted;
    std::string report;
    std::vector<rtc_slot> variables;
} last;

void read_last_run() {
    const auto code = int32_t(rtcvar_get(RTC_RESTART_CODE));
    // What a power cut leaves, however long the log waits for its drive
    rtcvar_set(RTC_RESTART_CODE, RESTART_NONE);
    const int32_t now = time_current_secs();
    tell_event_database(code);
    restart_var = uint32_t(code);
    restart_string.set(restart_reason_of(code).text);
    last.halted = rtcvar_get_run_time().last_alive;
    clock_check_last_run(last.halted);
    last.report = restart_report(now, code);
    last.variables = error_variables();
    for (const rtc_slot slot : last.variables) {
        last.report += strprintf("System-Error : Variable %d, value 0x%X\r\n", slot, rtcvar_get(slot));
    }
}

bool write_text(std::string& text) {
    static bool works = true;
    const bool written = log_append(EVENT_FILE, text);
    if (std::exchange(works, written) && !written) {
        log_printf(LOG_DEBUG, "ERRLOG: Couldn't open %s\n", EVENT_FILE);
    }
    return written;
}

// The only writer of the log's files
[[noreturn]] void errlog_task() {
    keep_within_size();
    log_write_patiently(errlog_lines, "#\r\n#-------------------------------\r\n#\r\n" + last.report,
                        write_text);
    log_append(REPORT_FILE, last.report, sys::open_truncate);
    clear_reported(last.variables);
    for (;;) {
        std::string text = errlog_lines.take();
        keep_within_size();
        log_write_patiently(errlog_lines, std::move(text), write_text);
    }
}

void pipe_task(int pipe) {
    char buffer[4096];
    for (ssize_t length; (length = sys::read(pipe, buffer, sizeof buffer)) > 0;) {
        errlog_lines.put({buffer, size_t(length)});
    }
}

// System exceptions

struct reaction {
    uint32_t bit;
    const char* event;
    const char* warning;
    int32_t restart; // the code, or 0: the unit goes on
};

constexpr reaction reactions[] = {
    {EXCEPTION_HEAP_LOW, "System-Exception : Heap Warning", "Memory critically low: safe system restart",
     RESTART_HEAP},
    {EXCEPTION_CAMERA, "System-Exception : Camera failed", "Camera failed: safe system restart",
     RESTART_NONE},
    {EXCEPTION_CBUS_FULL, "System-Exception : C-Bus transmit queue full",
     "C-Bus queue full: safe system restart", RESTART_CBUS},
    {EXCEPTION_DISK, "System-Exception : ", "Disk failure: safe system restart", RESTART_DISK},
    {EXCEPTION_SCSI_DISK, "System-Exception : SCSI disk fail", "SCSI Disk failure: safe system restart",
     RESTART_SCSI_DISK},
    {EXCEPTION_RECORDING_ALL, "Recording halted (all cameras)",
     "Recording halted on all cameras: safe system restart", RESTART_NOT_RECORDING},
    {EXCEPTION_RECORDING_SOME, "Recording halted (some cameras)",
     "Recording halted on some cameras: safe system restart", RESTART_CAMERA_NOT_RECORDING},
    {EXCEPTION_ASSERT, "Program ASSERT fail", "Assert failed: safe system restart", RESTART_ASSERT},
    {EXCEPTION_SAFE_MODE_TIMER, "SAFE mode timer expired", "Safe mode timed out: safe system restart",
     RESTART_SAFE_MODE_TIMER},
    {EXCEPTION_HARDWARE, "Hardware error detected", "Hardware error detected: safe system restart",
     RESTART_HARDWARE},
    {EXCEPTION_CODEC, "Codec halted error detected", "Codec error detected: safe system restart",
     RESTART_CODEC},
    {EXCEPTION_I2C, "I2C timeout error detected", "I2C error detected: safe system restart", RESTART_I2C},
};

int32_t react(uint32_t bits) {
    int32_t restart = RESTART_NONE;
    for (const reaction& row : reactions) {
        if (!(bits & row.bit)) {
            continue;
        }
        bits &= ~row.bit;
        errlog_printf("%s%s", row.event, row.bit == EXCEPTION_DISK ? disk_failure_text.get().c_str() : "");
        set_last_critical_warning(row.warning);
        restart = row.restart ? row.restart : restart;
    }
    if (bits) {
        errlog_printf("System-Exception : Unknown System-Exception bit mask %08X", bits);
    }
    return restart;
}

void exception_task(OS_SEM& raised) {
    int32_t restart = RESTART_NONE;
    while (restart == RESTART_NONE) {
        OS_SEM_WAIT(&raised);
        restart = react(get_system_exception());
        log_printf(LOG_DEBUG, "ERRLOG: ex_task - reset request %d\n", restart);
    }
    const bool written = errlog_lines.flush(RESTART_WAIT_MS);
    log_printf(LOG_ERROR, "ERRLOG: SYSTEM EXCEPTION %d CAUSED RESET%s\n", restart,
               written ? "" : " (REQUEST TIMEOUT!)");
    errlog_debug_to_file(local_time_text(time_current_secs(), "%Y-%m-%d_%H%M%S.txt"));
    system_fault_restart(restart);
}

void start_exception_task() {
    static OS_SEM raised;
    static OS_INTERRUPT handler;
    OS_SEM_CREATE(&raised, "EXC_EV", 0);
    OS_INTERRUPT_CREATE(
        &handler, "ex_hisr", [](uintptr_t sem) { OS_SEM_POST(reinterpret_cast<OS_SEM*>(sem)); },
        uintptr_t(&raised));
    zqthread_create("EXCEPTION_TASK", [] { exception_task(raised); });
    system_exception_attach(&handler);
}

// An operator answers a script's question through three variables; setting the comment sends the reply.
void operator_reply(int) {
    errlog_printf("System-Status: Reply received from operator %s, cause code %s, ",
                  operator_name.get().c_str(), operator_code.get().c_str());
}

void register_variables() {
    create_sysvars<SV_SYSTEM>({
        {"restart_var", restart_var, SV_READ_ONLY},
        {"restart_string", restart_string, SV_NO_STORE},
        {"last_critical_warning", last_critical_warning, SV_READ_ONLY | SV_NO_STORE},
        {"opname$", operator_name},
        {"code$", operator_code},
        {"comment$", operator_comment, SV_NO_STORE, operator_reply},
    });
}

} // namespace

void errlog_init() {
    static std::atomic<bool> started = false;
    if (started.exchange(true)) {
        return;
    }
    register_variables();
    read_last_run();
    zqthread_create("ERRLOG", errlog_task);
    const int pipe = sys::open("/tool/spipe/errlog", sys::open_read);
    zqthread_create("ERRPIPE", [pipe] { pipe_task(pipe); });
    start_exception_task();
    stop_hook_add("event log", [] { errlog_lines.flush(LOG_STOP_MS); });
}

int32_t last_halt_time() {
    return last.halted;
}

void set_last_critical_warning(const char* text) {
    static std::atomic<int> number = 0;
    last_critical_warning.set(strprintf("%d: %s", ++number, text));
    sysvar_changed("last_critical_warning");
}

std::string recent_debug_log() {
    std::string text;
    char buffer[4096];
    if (logger_pipe* log = logger_attach(LOG_ERROR | LOG_DEBUG)) {
        while (const size_t length = logger_read_nowait(log, buffer, sizeof buffer)) {
            text.append(buffer, length);
        }
        logger_detach(log);
    }
    return text;
}

std::string errlog_debug_to_file(const std::string& name, const std::string& drive) {
    const std::string path = '/' + drive + "/logs/" + name;
    const int file = sys::open(path.c_str(), sys::open_write | sys::open_create | sys::open_append);
    if (file < 0) {
        log_printf(LOG_DEBUG, "ERRLOG: Couldn't open %s\n", path.c_str());
        return "Couldn't open " + path + " for debug data";
    }
    log_printf(LOG_DEBUG, "ERRLOG: log debug to file %s\n", path.c_str());
    const std::string log = recent_debug_log();
    const std::string text =
        "Debug log @ " + utc_time_text(time_current_secs(), "%c") + " (GMT)\n" + log + "\n\n";
    const bool written = sys::write(file, text.data(), text.size()) == ssize_t(text.size());
    if (sys::close(file) != 0 || !written) {
        log_printf(LOG_DEBUG, "ERRLOG: Failed to write to %s\n", path.c_str());
        return "Failed to write to " + path;
    }
    append_to_log(DUMPS_FILE, OLDER_DUMPS_FILE, LARGEST_DUMPS_FILE,
                  "\nDebug log @ " + local_time_text(time_current_secs(), "%c") + '\n');
    return strprintf("Debug (%zu kBytes) written to file %s", log.size() / 1024, path.c_str());
}
