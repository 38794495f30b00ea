#include "alarms/baxnet.h"

#include "alarms/alarmio.h"
#include "drivers/uart.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"

#include <algorithm>

namespace {

constexpr uint8_t TO_ALL = 255;
constexpr uint8_t ALARM_INPUTS = 10;
constexpr int CONTACTS = 1; // of alarms/alarmio.h

std::atomic<int32_t> baxnet_unit_addr;

// The line's own signs lie below 9.
void add_stuffed(std::string& frame, uint8_t byte) {
    constexpr uint8_t ESCAPE = 8;
    if (byte <= ESCAPE) {
        frame += char(ESCAPE);
        byte += 9;
    }
    frame += char(byte);
}

void tell_inputs() {
    const auto inputs = uint32_t(std::max(cbus_read_inputs(CONTACTS), 0));
    const uint8_t data[] = {
        0x92, 0x80, uint8_t(inputs), uint8_t(inputs >> 8), uint8_t(inputs >> 16), uint8_t(inputs >> 24)};
    const std::string frame = baxnet_frame(uint8_t(baxnet_unit_addr), TO_ALL, ALARM_INPUTS, data);
    cw_uart_write(config.baxnet_port - 1, frame.size(), frame.data());
}

} // namespace

std::string baxnet_frame(uint8_t source, uint8_t destination, uint8_t command,
                         std::span<const uint8_t> data) {
    constexpr size_t MOST = 24;
    if (data.size() > MOST) {
        log_printf(LOG_DEBUG, "BAXHAND: Error - Attempt to send %d bytes of data over baxnet (command=%d)\n",
                   int(data.size()), command);
        return "";
    }
    source |= 0x80;
    std::string frame = {'\xAA',       '\xAA',       char(destination), char(~destination | 0x80),
                         char(source), char(command)};
    uint16_t sum = uint16_t(source + command + data.size());
    add_stuffed(frame, uint8_t(data.size()));
    for (const uint8_t byte : data) {
        add_stuffed(frame, byte);
        sum = uint16_t(sum + byte);
    }
    add_stuffed(frame, uint8_t(sum));
    add_stuffed(frame, uint8_t(sum >> 8));
    return frame + std::string("\x03\xAA\x55\x00", 4);
}

void baxnet_start() {
    create_sysvars<SV_SYSTEM>({{"baxnet_unit_addr", baxnet_unit_addr, tell_inputs}});
    cw_uart_open_index(config.baxnet_port - 1);
    input_changed.listen([](int module, int, bool) {
        if (module == CONTACTS) {
            tell_inputs();
        }
    });
    tell_inputs();
}
