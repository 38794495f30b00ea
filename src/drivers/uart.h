#pragma once

// The serial driver. Ports count from 0; they open by name as "COM1" to "COM9", "TTY" and "DBG", also as
// files: "/tool/com1".

#include <cstddef>
#include <cstdint>
#include <sys/types.h>

struct serial_data {
    uint32_t baud;
    uint32_t data_bits;
    uint32_t stop_bits;
    char parity[8];    // "none", "odd", "even"; "marked": a ninth bit marks bytes (board/chips/serial.h)
    char handshake[8]; // "none", "hware", "sware"
};

void cw_uart_init(); // the lines are served and the "/tool" names exist

int cw_uart_open(const char* name); // the port, or -1 with sys::error()
int cw_uart_close(int port);
bool cw_uart_is_open(int port); // somebody has it
int cw_uart_read(int port, void* buffer, size_t size);
int cw_uart_dev_write(int port, const void* data, size_t size); // how many were queued; never waits
int cw_uart_ioctl(int port, uint32_t command, void* argument);

enum uart_command : uint32_t {
    UART_FLUSH_INPUT = 0x20004010,
    UART_OUTPUT_SIZE = 0x20004002,
    UART_LINE1 = 0x20004005, // input lines 1 to 4: CTS, DSR, DCD, RI
    UART_LINE2 = 0x20004006,
    UART_LINE3 = 0x20004007,
    UART_LINE4 = 0x20004008,
    UART_RS232 = 0x20004012,
    UART_RS485 = 0x4004400C,
    UART_RS422 = 0x40044011,
    UART_DRAIN = 0x20004067,
    UART_CANCEL_READ = 0x2000406A,
    UART_NO_BLOCKING = 0x4004400F, // 0: a read waits until it has all
    UART_CR_LF = 0x40014066,
    UART_TXEN_MODE = 0x4004400E,
    UART_SET_DTR = 0x40044009,
    UART_SET_RTS = 0x4004400A,
    UART_SET_BREAK = 0x4004400B,
    UART_SET_LINE = 0x401C4004, // serial_data
    UART_REPEAT = 0x8004406D,   // three words: length, count, interval in ms
    UART_STATUS = 0x80104065,   // uart_status
};

enum uart_format : uint32_t {
    UART_SEVEN_BITS = 0x1,
    UART_PARITY = 0x10,
    UART_EVEN = 0x20,
    UART_TWO_STOP_BITS = 0x100,
};

struct uart_status {
    uint32_t input_size;
    uint32_t input_count;
    uint32_t output_size;
    uint32_t output_count;
};

// The same by thin calls for telemetry and site devices.
int cw_uart_rx_count(int port);
int cw_uart_flush_input(int port);
int cw_uart_set_txen_mode(int port, int mode);
int cw_uart_set_driver_mode(int port, int value);
int cw_uart_set_line(int port, const serial_data* settings);
int cw_uart_read_bytes(int port, size_t size, void* buffer);
int cw_uart_getc(int port);                    // -1: none
int cw_uart_getc_timeout(int port, int ticks); // -2: none came, or somebody ended the wait
int cw_uart_end_wait(int port);                // this one, or the next
int cw_uart_putc(int port, int byte);
int cw_uart_write(int port, size_t size, const void* data);
int cw_uart_write_repeat(int port, size_t size, const void* data, uint32_t count, int interval_ms);
int cw_uart_open_index(int index);

// Text for the diagnostic console, from the first instruction on.
void cw_uart_poll_putc(int port, int character);
