#pragma once

// The clock chip with its 2 KiB of battery-backed memory, on the I2C bus at 0xD0 and 0xA0. Its state is
// the file "clock" in the data folder: the memory first, then the offset to the host's clock.

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <string>

inline constexpr int CLOCK_CHIP = 0xD0;
inline constexpr int CLOCK_MEMORY = 0xA0;

// Registers of the chip. Seven from CLOCK_SECONDS on hold second, minute, hour, weekday, day, month and year
// in BCD; they are frozen while one of the latch bits is set.
inline constexpr size_t CLOCK_MEMORY_SIZE = 2048;

enum clock_register : uint8_t {
    CLOCK_CONTROL = 0,
    CLOCK_OSCILLATOR = 1,
    CLOCK_SECONDS = 2,
    CLOCK_STATUS = 9,
    CLOCK_PRESENT = 10,
    CLOCK_OPTIONS = 11,
    CLOCK_REGISTERS = 12,
};
enum clock_latch : uint8_t { CLOCK_LATCH_READ = 1, CLOCK_LATCH_WRITE = 2 };

constexpr uint8_t to_bcd(int value) {
    return uint8_t(value / 10 << 4 | value % 10);
}
constexpr int from_bcd(uint8_t value) {
    return (value >> 4) * 10 + (value & 15);
}

bool clock_chip_open(std::string& problem);
bool clock_chip_fresh();    // its memory belongs to a new unit or replaces a damaged one, and is still blank
void clock_chip_prepared(); // not any more
int clock_chip_ms();        // since its second began

// Lets the time pass for the chip and for everything that waits. False unless the time is movable (kernel.h).
bool time_pass(std::chrono::milliseconds time);
