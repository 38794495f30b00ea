#pragma once

// The clock chip with its 512 bytes of battery-backed memory, on the I2C bus at 0xD0 and 0xA0. Its state is
// the file "clock" in the data folder: the memory first, then the offset to the host's clock.

#include <string>

inline constexpr int CLOCK_CHIP = 0xD0;
inline constexpr int CLOCK_MEMORY = 0xA0;

bool clock_chip_open(std::string& problem);
bool clock_chip_fresh();    // its memory belongs to a new unit or replaces a damaged one, and is still blank
void clock_chip_prepared(); // not any more
int clock_chip_ms();        // since its second began
