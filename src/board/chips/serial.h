#pragma once

// Nine serial lines as pseudo-terminals in raw mode, linked as "serial/com1" to "com9" in the data folder.

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

inline constexpr int SERIAL_LINES = 9;

// Opened before the firmware's process starts, the lines outlast its restarts.
bool serial_lines_open(std::string& problem);

// Who uses the lines is asked for bytes to send and given those received, on a thread of the lines. Both
// return how many bytes they gave or took. What nobody reads at the other end is dropped.
struct serial_user {
    size_t (*take)(int line, std::span<uint8_t> buffer);
    size_t (*received)(int line, std::span<const uint8_t> data);
};
void serial_lines_start(const serial_user& user);
void serial_wake(); // there is something to send, or room again for what was received

bool serial_attached(int line); // somebody has the other end open
