#pragma once

// Nine serial lines. Each is a pseudo-terminal in raw mode, linked as "serial/com1" to "com9" in the data
// folder, or a port of the host (--serial N=DEVICE), which may be unplugged and come back. "serial N" on
// board.sock tells how a line is set, and sets the signals at its other end.

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

inline constexpr int SERIAL_LINES = 9;

// Opened before the firmware's process starts, the pseudo-terminals outlast its restarts.
bool serial_lines_open(std::string& problem);

// Who uses the lines is asked for bytes to send and given those received, on a thread of the lines. Both
// return how many bytes they gave or took. What nobody reads at the other end is dropped.
struct serial_user {
    size_t (*take)(int line, std::span<uint8_t> buffer);
    size_t (*received)(int line, std::span<const uint8_t> data);
};
void serial_lines_start(const serial_user& user);
void serial_wake(); // there is something to send, or room again for what was received

bool serial_attached(int line); // somebody has the other end open, or the host's port is there

enum class serial_driver : uint8_t { rs232, rs485, rs422 };
enum class serial_sender : uint8_t { automatic, on, off }; // RS485: whether the line driver sends

struct serial_settings {
    uint32_t baud = 115200;
    int data_bits = 8;
    int stop_bits = 1;
    char parity =
        'N'; // 'E' even, 'O' odd, 'M' marks: a byte with a ninth bit is FF 00 byte, a plain FF is FF FF
    bool hardware_handshake = false;
    bool software_handshake = false;
    serial_driver driver = serial_driver::rs232;
    serial_sender sender = serial_sender::automatic;
};
serial_settings serial_get(int line);
bool serial_set(int line, const serial_settings& settings); // false: the host's port can't do it

enum serial_signal : uint32_t {
    SERIAL_DTR = 1, // from the unit
    SERIAL_RTS = 2,
    SERIAL_BREAK = 4,
    SERIAL_CTS = 8, // to the unit
    SERIAL_DSR = 16,
    SERIAL_DCD = 32,
    SERIAL_RI = 64,
};
uint32_t serial_signals(int line);
void serial_drive(int line, serial_signal signal, bool on);
