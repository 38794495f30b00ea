#include "bus/busstation.h"

#include "base/text.h"
#include "drivers/uart.h"
#include "unit/serial.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <mutex>
#include <utility>

namespace {

constexpr int UART = BUS_PORT - 1;
constexpr uint8_t NO_HANDLER = 3; // why a message is refused

std::mutex lock;
std::array<bus_handler, BUS_COMMANDS> handlers;
bus_watcher watcher;

std::atomic<uint8_t> own_address = BUS_NO_ADDRESS;
std::atomic<bool> acknowledges_broadcasts = false;
bus_frame_reader reader; // the bus's thread alone

void show(const bus_message& message, bool sent) {
    std::lock_guard guard(lock);
    if (watcher) {
        watcher(message, sent);
    }
}

bool send(const bus_message& message) {
    const std::vector<uint8_t> frame = bus_frame(message);
    show(message, true);
    return cw_uart_write(UART, frame.size(), frame.data()) == int(frame.size());
}

bus_handler handler_of(int command) {
    std::lock_guard guard(lock);
    return handlers[size_t(command)];
}

void take(const bus_message& message) {
    show(message, false);
    const bool is_for_all = message.destination == BUS_EVERYBODY;
    const bool is_own_echo = message.source == own_address && own_address != BUS_NO_ADDRESS;
    if (is_own_echo || (!is_for_all && message.destination != own_address)) {
        return;
    }
    const bool wants_reply = message.opcode & BUS_REQACK && (!is_for_all || acknowledges_broadcasts);
    const bus_handler handler = handler_of(message.command());
    const bool is_taken = handler && handler(message);
    if (wants_reply && !handler) {
        bus_reply(message, BUS_NEGATIVE_ACK, {NO_HANDLER});
    } else if (wants_reply && is_taken) {
        bus_reply(message, BUS_NULL);
    }
}

// Until a byte has come, or the time.
int next_byte(os_clock::time_point end) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - os_clock::now()).count();
    return cw_uart_getc_timeout(UART, int(left + 9) / 10);
}

} // namespace

const char* bus_command_name(int command) {
    constexpr std::pair<int, const char*> names[] = {
        {BUS_NULL, "NULL"},
        {BUS_NEGATIVE_ACK, "Negative ACK"},
        {BUS_WRITE_OUTPUT, "Write Output"},
        {BUS_REQUEST_IO, "Request I/O"},
        {BUS_IO_PACKET, "I/O Packet"},
        {BUS_INPUT_CHANGE, "Input Change"},
        {BUS_REQUEST_STATUS, "Request Status"},
        {BUS_STATUS_DATA, "Status data"},
        {BUS_DEVICE_MODE, "Device Mode"},
        {9, "Scan type"},
        {BUS_PNP, "PNP command"},
        {BUS_REMOTE_PROCEDURE, "Remote procedure"},
        {BUS_ATTACH_REQUEST, "Attach Req"},
        {BUS_ATTACH_ACCEPT, "Attach accept"},
        {BUS_DETACH_REQUEST, "Detach request"},
        {BUS_INDICATOR_DATA, "Indicator data"},
        {BUS_MCI, "MCI"},
        {BUS_RAW, "RAW"},
        {BUS_LOCAL_TIME, "Time sync (local)"},
        {BUS_UTC_TIME, "Time sync(gmt)"},
    };
    const auto found = std::ranges::find(names, command, &std::pair<int, const char*>::first);
    return found == std::end(names) ? "Undefined" : found->second;
}

bus_handler cbus_register_handler(int command, bus_handler handler) {
    std::lock_guard guard(lock);
    return std::exchange(handlers[size_t(command)], std::move(handler));
}

bool bus_send(uint8_t destination, uint8_t opcode, std::vector<uint8_t> data, uint8_t part) {
    return send({opcode, own_address, 0, destination, part, std::move(data)});
}

bool bus_reply(const bus_message& to, uint8_t command, std::vector<uint8_t> data) {
    const uint8_t opcode = to.opcode & BUS_REQACK ? command | BUS_ACK : command;
    return bus_send(to.source, opcode, std::move(data));
}

void cbus_set_own_address(uint8_t address) {
    own_address = address;
}

uint8_t bus_own_address() {
    return own_address;
}

void cbus_set_broadcast_ack(bool on) {
    acknowledges_broadcasts = on;
}

void bus_watch(bus_watcher new_watcher) {
    std::lock_guard guard(lock);
    watcher = std::move(new_watcher);
}

// New units have all ports behind the fourth set to the general purpose.
bool bus_port_is_free() {
    serial_data settings;
    int usage = SERIAL_DISABLED;
    return ser_set_get_port(BUS_PORT, &settings, &usage) == 0 &&
           (usage == SERIAL_DISABLED || usage == SERIAL_GENERAL);
}

bool bus_open() {
    serial_data settings;
    int usage = SERIAL_DISABLED;
    if (ser_set_get_port(BUS_PORT, &settings, &usage) != 0 || cw_uart_open_index(UART) == 0) {
        return false;
    }
    str_ncopy(settings.parity, "marked", sizeof settings.parity - 1);
    str_ncopy(settings.handshake, "none", sizeof settings.handshake - 1);
    cw_uart_set_line(UART, &settings);
    cw_uart_set_driver_mode(UART, 1);
    cw_uart_set_txen_mode(UART, 0); // sends only while it has something to say
    reader = {};
    return true;
}

void bus_close() {
    cw_uart_close(UART);
}

void bus_serve(os_clock::duration time, const std::function<bool()>& done) {
    const auto end = os_clock::now() + time;
    while (os_clock::now() < end && !(done && done())) {
        const int byte = next_byte(end);
        const auto message = byte >= 0 ? reader.take(uint8_t(byte)) : std::nullopt;
        if (message) {
            take(*message);
        }
    }
}
