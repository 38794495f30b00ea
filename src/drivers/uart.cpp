#include "drivers/uart.h"

#include "base/errors.h"
#include "base/text.h"
#include "board/chips/gpio.h"
#include "board/chips/serial.h"
#include "hub/config.h"
#include "hub/tool.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/timerfn.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr size_t RING_SIZE = 31744;
constexpr size_t OUTPUT_ROOM = RING_SIZE - 2;
constexpr size_t REPEAT_SIZE = 2048;
constexpr uint32_t FOREVER = 0xFFFF;
constexpr uint8_t MODE_DISCARD = 2; // in the high half of the mode: what is received is thrown away

struct repeat_request {
    uint32_t length;
    uint32_t count;
    uint32_t interval;
};

struct uart_port {
    std::mutex lock;
    std::condition_variable changed;
    std::atomic<int> opened = 0;
    std::deque<uint8_t> input;
    std::deque<uint8_t> output;
    bool blocking = false;
    bool cancelled = false;
    bool wait_ended = false;
    bool cr_lf = false;
    uint8_t mode = 0;

    std::mutex repeat_lock; // one repeat block replaces the other; taken before lock
    std::vector<uint8_t> repeated;
    uint32_t repeats_left = 0;
    timerfn_timer repeat_timer;
    repeat_request requested = {};
};

std::array<uart_port, SERIAL_LINES> ports;

uart_port* find_port(int number) {
    if (number < 0 || number >= SERIAL_LINES || ports[size_t(number)].opened == 0) {
        sys::set_error(sys::ebadf);
        return nullptr;
    }
    return &ports[size_t(number)];
}

size_t move_out(std::deque<uint8_t>& ring, std::span<uint8_t> buffer) {
    const size_t count = std::min(ring.size(), buffer.size());
    std::copy_n(ring.begin(), count, buffer.begin());
    ring.erase(ring.begin(), ring.begin() + ptrdiff_t(count));
    return count;
}

size_t lines_take(int line, std::span<uint8_t> buffer) {
    uart_port& port = ports[size_t(line)];
    std::lock_guard guard(port.lock);
    const size_t count = move_out(port.output, buffer);
    if (count > 0) {
        port.changed.notify_all();
    }
    return count;
}

size_t lines_received(int line, std::span<const uint8_t> data) {
    uart_port& port = ports[size_t(line)];
    std::lock_guard guard(port.lock);
    if (port.opened == 0 || port.mode >> 4 == MODE_DISCARD) {
        return data.size();
    }
    const size_t count = std::min(data.size(), RING_SIZE - port.input.size());
    port.input.insert(port.input.end(), data.begin(), data.begin() + ptrdiff_t(count));
    port.changed.notify_all();
    return count;
}

int queue_output(uart_port& port, std::span<const uint8_t> data, bool cr_lf) {
    {
        std::lock_guard guard(port.lock);
        size_t taken = 0;
        for (; taken < data.size() && port.output.size() < OUTPUT_ROOM; ++taken) {
            if (cr_lf && data[taken] == '\n') {
                port.output.push_back('\r');
            }
            port.output.push_back(data[taken]);
        }
        data = data.first(taken);
    }
    serial_wake();
    return int(data.size());
}

void repeat(uintptr_t number) {
    uart_port& port = ports[number];
    std::vector<uint8_t> data;
    bool last = false;
    {
        std::lock_guard guard(port.lock);
        if (port.repeats_left == 0) {
            return;
        }
        port.repeats_left -= port.repeats_left != FOREVER;
        last = port.repeats_left == 0;
        data = port.repeated;
    }
    queue_output(port, data, false);
    if (last) {
        timerfn_cancel(&port.repeat_timer);
    }
}

int wait_for_output(uart_port& port, const std::atomic<bool>* closed = nullptr) {
    std::unique_lock guard(port.lock);
    port.changed.wait(guard, [&] { return port.output.empty() || port.opened == 0 || (closed && *closed); });
    return 0;
}

int request_repeat(uart_port& port, const repeat_request& request) {
    std::lock_guard guard(port.lock);
    port.requested = request;
    return 0;
}

int flush_input(uart_port& port) {
    std::lock_guard guard(port.lock);
    const int count = int(port.input.size());
    port.input.clear();
    serial_wake();
    return count;
}

uart_status status_of(uart_port& port) {
    std::lock_guard guard(port.lock);
    return {RING_SIZE, uint32_t(port.input.size()), RING_SIZE, uint32_t(port.output.size())};
}

template <class T, class V> int set_value(uart_port& port, T& setting, V value) {
    std::lock_guard guard(port.lock);
    setting = value;
    port.changed.notify_all();
    return 0;
}

int cancel_read(uart_port& port) {
    std::lock_guard guard(port.lock);
    port.cancelled = port.blocking;
    port.changed.notify_all();
    return 0;
}

uint32_t word_of(const void* argument) {
    uint32_t word;
    memcpy(&word, argument, sizeof word);
    return word;
}

// Some commands have a second code.
uint32_t plain_command(uint32_t command) {
    constexpr uint32_t second_codes[][2] = {
        {0x80044064, UART_LINE1}, {0x8004406C, UART_LINE2},   {0x80044068, UART_LINE3},
        {0x8004406B, UART_LINE4}, {0x40044069, UART_SET_DTR},
    };
    for (const auto& [second, first] : second_codes) {
        if (command == second) {
            return first;
        }
    }
    return command;
}

int read_signal(int number, serial_signal signal, void* argument) {
    const uint32_t level = (serial_signals(number) & signal) != 0;
    memcpy(argument, &level, sizeof level);
    return 0;
}

int drive_signal(int number, serial_signal signal, bool on) {
    serial_drive(number, signal, on);
    return 0;
}

int set_format(int number, const serial_data& wanted) {
    serial_settings settings = serial_get(number);
    settings.baud = wanted.baud;
    settings.data_bits = wanted.data_bits == 7 ? 7 : 8;
    settings.stop_bits = wanted.stop_bits == 2 ? 2 : 1;
    const std::string_view parity(wanted.parity, strnlen(wanted.parity, sizeof wanted.parity));
    settings.parity = parity == "even" ? 'E' : parity == "odd" ? 'O' : parity == "marked" ? 'M' : 'N';
    settings.hardware_handshake = strncmp(wanted.handshake, "hware", 5) == 0;
    settings.software_handshake = strncmp(wanted.handshake, "sware", 5) == 0;
    if (serial_set(number, settings)) {
        return 0;
    }
    log_printf(LOG_ERROR, "CW_UART_DRV: COM%d can't be set to %u baud\n", number + 1, wanted.baud);
    return sys::fail(sys::einval);
}

int set_driver(int number, serial_driver driver) {
    serial_settings settings = serial_get(number);
    settings.driver = driver;
    serial_set(number, settings);
    return 0;
}

int set_mode(int number, uart_port& port, uint8_t mode) {
    serial_settings settings = serial_get(number);
    const int sender = mode & 15;
    settings.sender = sender == 0   ? serial_sender::automatic
                      : sender == 1 ? serial_sender::on
                                    : serial_sender::off;
    serial_set(number, settings);
    return set_value(port, port.mode, mode);
}

// With blocking on it waits until it has all, somebody cancels it, or its port is closed.
int read_port(int number, std::span<uint8_t> wanted, const std::atomic<bool>* closed = nullptr) {
    uart_port* port = find_port(number);
    if (!port) {
        return -1;
    }
    size_t count = 0;
    std::unique_lock guard(port->lock);
    for (;;) {
        if (port->input.size() == RING_SIZE) {
            serial_wake(); // more waits for the room
        }
        count += move_out(port->input, wanted.subspan(count));
        const bool cancelled = std::exchange(port->cancelled, false);
        if (count == wanted.size() || !port->blocking || cancelled || port->opened == 0 ||
            (closed && *closed)) {
            return int(count);
        }
        port->changed.wait(guard);
    }
}

class com_device : public tool_device {
  public:
    explicit com_device(int opened) : port(opened) {}
    ~com_device() override { cw_uart_close(port); }
    void closing() override { set_value(ports[size_t(port)], closed, true); }
    ssize_t read(void* buffer, size_t size) override {
        return read_port(port, {static_cast<uint8_t*>(buffer), size}, &closed);
    }
    ssize_t write(const void* data, size_t size) override { return cw_uart_dev_write(port, data, size); }
    int ioctl(uint32_t command, void* argument) override {
        return command == UART_DRAIN ? wait_for_output(ports[size_t(port)], &closed)
                                     : cw_uart_ioctl(port, command, argument);
    }

  private:
    int port;
    std::atomic<bool> closed = false;
};

std::unique_ptr<tool_device> open_device(const char* name, uint32_t) {
    const int port = cw_uart_open(name);
    return port < 0 ? nullptr : std::make_unique<com_device>(port);
}

// The driver behind the camera's first port works only with these.
void enable_line_driver() {
    for (const auto& [pin, level] : {std::pair(2074, 1), {2076, 1}, {2073, 0}, {2075, 0}}) {
        gpio_write_pin(pin, level);
        gpio_set_direction(pin, true);
    }
}

int port_of(std::string_view name) {
    if (name.starts_with('/')) {
        name.remove_prefix(1);
    }
    const auto begins = [&](const char* word) { return strncasecmp(name.data(), word, 3) == 0; };
    if (name.size() >= 3 && (begins("TTY") || begins("DBG"))) {
        return 0;
    }
    if (name.size() >= 4 && begins("COM") && name[3] >= '1' && name[3] <= '9') {
        return name[3] - '1';
    }
    return -1;
}

} // namespace

void cw_uart_init() {
    serial_lines_start({lines_take, lines_received});
    for (const char* name : {"com", "tty", "dbg"}) {
        tool_register(name, open_device);
    }
}

int cw_uart_open(const char* name) {
    const int number = port_of(name);
    if (number < 0 || !(config.serial_ports >> number & 1)) {
        return sys::fail(sys::enodev);
    }
    uart_port& port = ports[size_t(number)];
    std::lock_guard guard(port.lock);
    if (port.opened++ == 0) {
        if (number == 0 && !config.recorder) {
            enable_line_driver();
        }
        port.input.clear();
        port.blocking = port.cancelled = port.cr_lf = false;
        port.mode = 0;
        port.requested = {};
        serial_set(number, {});
        drive_signal(number, SERIAL_DTR, true);
        drive_signal(number, SERIAL_RTS, true);
    }
    return number;
}

int cw_uart_close(int number) {
    uart_port* port = find_port(number);
    if (!port) {
        return -1;
    }
    bool last = false;
    {
        std::lock_guard guard(port->lock);
        last = --port->opened == 0;
        port->changed.notify_all();
    }
    if (last) {
        timerfn_cancel(&port->repeat_timer);
    }
    return 0;
}

bool cw_uart_is_open(int number) {
    return number >= 0 && number < SERIAL_LINES && ports[size_t(number)].opened != 0;
}

int cw_uart_read(int number, void* buffer, size_t size) {
    return read_port(number, {static_cast<uint8_t*>(buffer), size});
}

int cw_uart_dev_write(int number, const void* data, size_t size) {
    uart_port* port = find_port(number);
    if (!port) {
        return -1;
    }
    repeat_request request;
    bool cr_lf;
    {
        std::lock_guard guard(port->lock);
        request = std::exchange(port->requested, {});
        cr_lf = port->cr_lf;
    }
    if (request.length == 0) {
        return queue_output(*port, {static_cast<const uint8_t*>(data), size}, cr_lf);
    }
    if (request.length != size) {
        log_printf(LOG_DEBUG, "CW_UART_DRV: Received unexpected repeat data length (%zu vs %u)\n", size,
                   request.length);
        return -1;
    }
    return cw_uart_write_repeat(number, size, data, request.count, int(request.interval));
}

int cw_uart_ioctl(int number, uint32_t command, void* argument) {
    uart_port* port = find_port(number);
    if (!port) {
        return -1;
    }
    switch (plain_command(command)) {
    case UART_FLUSH_INPUT:
        return flush_input(*port);
    case UART_OUTPUT_SIZE:
        return int(RING_SIZE);
    case UART_LINE1:
        return read_signal(number, SERIAL_CTS, argument);
    case UART_LINE2:
        return read_signal(number, SERIAL_DSR, argument);
    case UART_LINE3:
        return read_signal(number, SERIAL_DCD, argument);
    case UART_LINE4:
        return read_signal(number, SERIAL_RI, argument);
    case UART_DRAIN:
        return wait_for_output(*port);
    case UART_CANCEL_READ:
        return cancel_read(*port);
    case UART_NO_BLOCKING:
        return set_value(*port, port->blocking, word_of(argument) == 0);
    case UART_CR_LF:
        return set_value(*port, port->cr_lf, *static_cast<const uint8_t*>(argument) != 0);
    case UART_TXEN_MODE:
        return set_mode(number, *port, *static_cast<const uint8_t*>(argument));
    case UART_RS232:
        return set_driver(number, serial_driver::rs232);
    case UART_RS485:
        return set_driver(number, word_of(argument) ? serial_driver::rs485 : serial_driver::rs232);
    case UART_RS422:
        return set_driver(number, word_of(argument) ? serial_driver::rs422 : serial_driver::rs232);
    case UART_SET_DTR:
        return drive_signal(number, SERIAL_DTR, word_of(argument));
    case UART_SET_RTS:
        return drive_signal(number, SERIAL_RTS, word_of(argument));
    case UART_SET_BREAK:
        return drive_signal(number, SERIAL_BREAK, word_of(argument));
    case UART_SET_LINE:
        return set_format(number, *static_cast<const serial_data*>(argument));
    case UART_REPEAT:
        return request_repeat(*port, *static_cast<const repeat_request*>(argument));
    case UART_STATUS:
        *static_cast<uart_status*>(argument) = status_of(*port);
        return 0;
    }
    log_printf(LOG_DEBUG, "CW_UART_DRV: unknown IOCTL command %d\n", int(command));
    return sys::fail(sys::enotsup);
}

int cw_uart_rx_count(int port) {
    uart_status status;
    return cw_uart_ioctl(port, UART_STATUS, &status) == 0 ? int(status.input_count) : 0;
}

int cw_uart_flush_input(int port) {
    return cw_uart_ioctl(port, UART_FLUSH_INPUT, nullptr);
}

int cw_uart_set_txen_mode(int port, int mode) {
    return cw_uart_ioctl(port, UART_TXEN_MODE, &mode) == 0;
}

int cw_uart_set_driver_mode(int port, int value) {
    uint32_t on = value == 1;
    return cw_uart_ioctl(port, UART_RS485, &on) == 0;
}

int cw_uart_set_line(int port, const serial_data* settings) {
    serial_data copy = *settings;
    return cw_uart_ioctl(port, UART_SET_LINE, &copy);
}

int cw_uart_read_bytes(int port, size_t size, void* buffer) {
    return cw_uart_read(port, buffer, size);
}

int cw_uart_getc(int port) {
    uint8_t byte;
    return cw_uart_read(port, &byte, 1) == 1 ? byte : -1;
}

int cw_uart_getc_timeout(int number, int ticks) {
    uart_port* port = find_port(number);
    if (!port) {
        return -1;
    }
    std::unique_lock guard(port->lock);
    os_wait_for(port->changed, guard, std::chrono::milliseconds(10 * ticks),
                [&] { return !port->input.empty() || port->wait_ended; });
    if (port->input.empty()) {
        port->wait_ended = false;
        return -2;
    }
    const uint8_t byte = port->input.front();
    port->input.pop_front();
    return byte;
}

int cw_uart_end_wait(int number) {
    uart_port* port = find_port(number);
    return port ? set_value(*port, port->wait_ended, true) : -1;
}

int cw_uart_putc(int port, int byte) {
    const uint8_t data = uint8_t(byte);
    return cw_uart_write(port, 1, &data) == 1 ? byte : -1;
}

int cw_uart_write(int number, size_t size, const void* data) {
    uart_port* port = find_port(number);
    return port ? queue_output(*port, {static_cast<const uint8_t*>(data), size}, false) : -1;
}

int cw_uart_write_repeat(int number, size_t size, const void* data, uint32_t count, int interval_ms) {
    uart_port* port = find_port(number);
    if (!port) {
        return -1;
    }
    const std::span block(static_cast<const uint8_t*>(data), std::min(size, REPEAT_SIZE));
    std::lock_guard replacing(port->repeat_lock);
    timerfn_cancel(&port->repeat_timer);
    {
        std::lock_guard guard(port->lock);
        port->repeated.assign(block.begin(), block.end());
        port->repeats_left = std::min(count, FOREVER);
        port->repeats_left -= port->repeats_left != 0 && port->repeats_left != FOREVER;
    }
    queue_output(*port, block, false);
    if (port->repeats_left != 0) {
        const int last = std::max(interval_ms, 1) - 1; // a counter of N fires at the millisecond N + 1
        port->repeat_timer = {last, repeat, uintptr_t(number), false, std::max(last, 1)};
        timerfn_start(&port->repeat_timer);
    }
    return int(block.size());
}

int cw_uart_open_index(int index) {
    return cw_uart_open(("COM" + std::to_string(index + 1)).c_str()) >= 0;
}

void cw_uart_poll_putc(int port, int character) {
    const uint8_t byte = uint8_t(character);
    queue_output(ports[size_t(port)], {&byte, 1}, true);
}
