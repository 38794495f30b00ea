#pragma once

// Faults that the unit reports before it restarts itself, and those that restart it at once.

#include <cstdint>

enum exception_bit : uint32_t {
    EXCEPTION_SCSI_DISK = 0x0001,
    EXCEPTION_HEAP_LOW = 0x0008,
    EXCEPTION_CAMERA = 0x0010,
    EXCEPTION_CBUS_FULL = 0x0020,
    EXCEPTION_RECORDING_ALL = 0x0040,
    EXCEPTION_DISK = 0x0080,
    EXCEPTION_ASSERT = 0x0100,
    EXCEPTION_SAFE_MODE_TIMER = 0x0200,
    EXCEPTION_HARDWARE = 0x0400,
    EXCEPTION_CODEC = 0x0800,
    EXCEPTION_RECORDING_SOME = 0x1000,
    EXCEPTION_I2C = 0x2000,
};

// The system event log attaches a deferred handler, takes the pending bits and acts on them.
struct OS_INTERRUPT;
void system_exception(uint32_t bits);
uint32_t get_system_exception();
void system_exception_attach(OS_INTERRUPT* handler);

// Part of the start failed: logged, and the caller carries on. The code is module << 16 plus a number.
void errors_raise(int severity, uint32_t code, int detail);

void exception_report_init();      // a processor fault prints one line and restarts the unit
[[noreturn]] void system_reboot(); // asked for by a user
