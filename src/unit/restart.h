#pragma once

// How the unit restarts itself, and how it says why. The code is kept in the battery-backed store and
// reported at the next start.

#include <cstdint>

enum restart_code : int32_t {
    RESTART_NONE = 0, // what a power cut leaves
    RESTART_BY_USER = 100,
    RESTART_BY_SCRIPT = 101,
    RESTART_BY_HOST = 103, // as by the unit's key switch
    RESTART_CBUS = 122,
    RESTART_DISK = 123,
    RESTART_SCSI_DISK = 124,
    RESTART_NOT_RECORDING = 121,
    RESTART_ASSERT = 126,
    RESTART_MAINTENANCE = 127,
    RESTART_HARDWARE = 128,
    RESTART_CODEC = 130,
    RESTART_CAMERA_NOT_RECORDING = 131,
    RESTART_I2C = 132,
    RESTART_WATCHDOG = 203,
    RESTART_SAFE_MODE_TIMER = 205,
    RESTART_INTERRUPT = 303,
    RESTART_NO_MEMORY = 304,
    RESTART_NO_TASK = 305,
    RESTART_UNKNOWN = 309,
    RESTART_POINTER = 313,
    RESTART_HEAP = 400,
};

struct restart_reason {
    int32_t code;
    const char* text;
    const char* verdict; // "GOOD" or "BAD"
};
const restart_reason& restart_reason_of(int32_t code);

// Settings are written and disks flushed first. A controlled restart also clears the count of rapid restarts;
// one after a fault counts.
[[noreturn]] void system_restart(int32_t code);
[[noreturn]] void system_fault_restart(int32_t code);

void system_close(int32_t code);             // all that comes before the end
[[noreturn]] void system_halt(int32_t code); // and the unit stays off

// Once at the start: whoever crashed or hung could not leave a code.
void restart_report_fault();

[[noreturn]] void fatal_exit(int code); // a start that can't go on: logged, then a restart that counts
