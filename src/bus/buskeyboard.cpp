#include "bus/buskeyboard.h"

#include "bus/busdevices.h"
#include "bus/busservices.h"
#include "bus/busstation.h"
#include "hub/config.h"
#include "os/log.h"

#include <chrono>
#include <mutex>
#include <vector>

notice<uint16_t> bus_key_pressed("bus keyboard");

namespace {

constexpr auto SILENCE = std::chrono::seconds(5);
constexpr size_t INDICATOR_LETTERS = 13;
constexpr uint8_t OTHER_ATTACHED = 2; // why one is refused
constexpr uint8_t TYPE_WITH_PROCEDURES = 10;
constexpr int FIRST_ADDRESS = 32, LAST_ADDRESS = 47;

// The bus's thread alone
int attached = 0; // its address; 0: none
os_clock::time_point last_heard;

bool is_keyboard(uint8_t type) {
    const bus_device_type* found = bus_type(type);
    return found && found->layout == bus_device_type::keyboard;
}

// Its lamps go out, and it shows which unit it moves.
void attach(uint8_t address) {
    attached = address;
    last_heard = os_clock::now();
    bus_send(address, BUS_WRITE_OUTPUT, {0, 0, 0, 0});
    std::vector<uint8_t> text = {address};
    const std::string name = config.product_name.substr(0, INDICATOR_LETTERS);
    text.insert(text.end(), name.begin(), name.end());
    bus_send(BUS_EVERYBODY, BUS_INDICATOR_DATA, std::move(text));
    if (cbus_get_device(address).type == TYPE_WITH_PROCEDURES) {
        bus_call(address, BUS_KEYS, {0, 0, 0, 0});
    }
    bus_key_pressed.tell(KEYBOARD_ATTACHED);
}

bool take_attach_request(const bus_message& message) {
    cbus_heard(message.source);
    if (attached != 0 && attached != message.source && os_clock::now() - last_heard < SILENCE) {
        bus_reply(message, BUS_NEGATIVE_ACK, {OTHER_ATTACHED});
        return false;
    }
    bus_reply(message, BUS_ATTACH_ACCEPT);
    attach(message.source);
    return true;
}

bool take_detach_request(const bus_message& message) {
    cbus_heard(message.source);
    attached = attached == message.source ? 0 : attached;
    return true;
}

bool take_keys(const bus_message& message) {
    cbus_heard(message.source);
    if (attached == 0 && is_keyboard(cbus_get_device(message.source).type)) {
        log_printf(LOG_DEBUG, "CBUS_KB: Assuming previous connection\n");
        attach(message.source);
    }
    if (attached != message.source) {
        log_printf(LOG_DEBUG, "CBUS_KB: KB Write o/p fail... source=%d, attached kb=%d\n", message.source,
                   attached);
        return true;
    }
    last_heard = os_clock::now();
    for (size_t i = 0; i + 1 < message.data.size(); i += 2) {
        bus_key_pressed.tell(uint16_t(message.data[i] << 8 | message.data[i + 1]));
    }
    return true;
}

void device_changed(int address, uint8_t type, bool present) {
    if (!present) {
        attached = attached == address ? 0 : attached;
    } else if (attached == 0 && address >= FIRST_ADDRESS && address <= LAST_ADDRESS && is_keyboard(type)) {
        attach(uint8_t(address));
    }
}

} // namespace

void bus_keyboard_init() {
    cbus_register_handler(BUS_ATTACH_REQUEST, take_attach_request);
    cbus_register_handler(BUS_DETACH_REQUEST, take_detach_request);
    cbus_register_handler(BUS_WRITE_OUTPUT, take_keys);
    bus_device_changed.listen(device_changed);
}
