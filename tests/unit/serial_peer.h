#pragma once

// The unit's serial lines, and a device at the other end of one.

#include "../data_folder.h"
#include "../patience.h"
#include "board/chips/serial.h"
#include "board/kernel.h"
#include "drivers/uart.h"
#include "os/timerfn.h"
#include "unit/records.h"
#include "unit/serial.h"

#include <algorithm>
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

inline void start_serial_lines() {
    kernel::make_time_movable();
    make_data_folder();
    std::string problem;
    ASSERT_TRUE(flash_open(problem)) << problem;
    ASSERT_TRUE(clock_chip_open(problem)) << problem;
    ASSERT_TRUE(serial_lines_open(problem)) << problem;
    records_load();
    ser_set_init();
    timerfn_init();
    cw_uart_init();
}

inline bool serial_port_opened(int port) { // by the unit; what comes before is lost
    return cw_uart_write(port - 1, 0, nullptr) >= 0;
}

class serial_peer {
  public:
    explicit serial_peer(int port) {
        const std::string link = options.data + "/serial/com" + std::to_string(port);
        file = open(link.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
        EXPECT_GE(file, 0);
        EXPECT_TRUE(becomes_true([&] { return serial_attached(port - 1); }));
    }
    ~serial_peer() { close(file); }
    serial_peer(const serial_peer&) = delete;
    serial_peer& operator=(const serial_peer&) = delete;

    void write(std::string text) const { // waits until the unit has read enough of what came before
        EXPECT_TRUE(becomes_true([&] {
            const ssize_t count = ::write(file, text.data(), text.size());
            text.erase(0, size_t(std::max<ssize_t>(count, 0)));
            return text.empty();
        }));
    }

    // What has come within the time; nothing is an empty text.
    std::string read(int wait_ms) const {
        pollfd waiting = {file, POLLIN, 0};
        char buffer[4096];
        const ssize_t count = poll(&waiting, 1, wait_ms) > 0 ? ::read(file, buffer, sizeof buffer) : 0;
        return {buffer, size_t(count > 0 ? count : 0)};
    }

    const int& descriptor() const { return file; }

  private:
    int file;
};
