#include "gps/receiverport.h"

#include "base/files.h"
#include "base/number.h"
#include "board/chips/serial.h"
#include "bus/busstation.h"
#include "drivers/uart.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"
#include "unit/serial.h"

#include <algorithm>
#include <chrono>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr size_t LONGEST_LINE = 127;
constexpr auto END_OF_LINE = 100ms; // of silence

// Others have the bus's port and the modem's.
bool may_have_receiver(int port) {
    serial_data settings;
    int usage = SERIAL_DISABLED;
    std::string modem;
    find_sysvar_value("sms_port", modem);
    return ser_set_get_port(port, &settings, &usage) == 0 && usage == SERIAL_GENERAL && port != BUS_PORT &&
           port != leading_number(modem);
}

int find_port() {
    int found = 0;
    for (int port = 1; port <= SERIAL_PORTS; ++port) {
        const bool is_better = found == 0 || serial_attached(port - 1) || !serial_attached(found - 1);
        found = may_have_receiver(port) && is_better ? port : found;
    }
    return found;
}

// Until another port is the better one
void copy_from(int port, int pipe) {
    constexpr int SECOND = 100, SILENCE = 10; // ticks
    const int uart = port - 1;
    log_printf(LOG_DEBUG, "GPS: the receiver is looked for on COM%d\n", port);
    cw_uart_open_index(uart);
    ser_set_apply_port(port);
    while ((serial_attached(uart) && may_have_receiver(port)) || find_port() == port) {
        std::string text;
        for (int byte; (byte = cw_uart_getc_timeout(uart, text.empty() ? SECOND : SILENCE)) >= 0;) {
            text += char(byte);
            if (byte == '\n' || text.size() == LONGEST_LINE) {
                break;
            }
        }
        if (!text.empty()) {
            sys::write(pipe, text.data(), text.size());
        }
    }
    cw_uart_close(uart);
}

void copy_sentences() {
    const int pipe = sys::open("/tool/spipe/GPS", sys::open_write);
    for (;; os_sleep_for(1s)) {
        if (const int port = find_port()) {
            copy_from(port, pipe);
        }
    }
}

} // namespace

void receiver_port_start() {
    zqthread_create("GPS_PATH", copy_sentences);
}

gps_line_reader::gps_line_reader()
    : waiting(sys::open("/tool/spipe/GPS", sys::open_read)),
      passing(sys::open("/tool/pipe/GPS", sys::open_read)) {}

std::string gps_line_reader::next() {
    for (;;) {
        const size_t end = text.find('\n');
        if (end != text.npos && end <= LONGEST_LINE) {
            return take(end, 1);
        }
        if (text.size() > LONGEST_LINE) {
            return take(LONGEST_LINE, 0);
        }
        const bool has_begun = !text.empty();
        if (has_begun) {
            os_sleep_for(END_OF_LINE);
        }
        char piece[512];
        const ssize_t count = sys::read(has_begun ? passing : waiting, piece, sizeof piece);
        if (count > 0) {
            text.append(piece, size_t(count));
        } else if (has_begun) {
            return take(text.size(), 0);
        }
    }
}

std::string gps_line_reader::take(size_t length, size_t end_length) {
    std::string line = text.substr(0, length);
    text.erase(0, length + end_length);
    if (line.ends_with('\r')) {
        line.pop_back();
    }
    return line;
}
