#include "bus/busdevices.h"

#include "bus/busstation.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

using namespace std::chrono_literals;

notice<bus_inputs> bus_inputs_changed("bus inputs changed");
notice<int, uint8_t, bool> bus_device_changed("bus device changed");
notice<int, int, bool> bus_output_switched("bus output switched");

namespace {

constexpr int ADDRESSES = 256;
constexpr int BITS = 16;
constexpr uint8_t IO_PART = 0x80; // the part of a unit that has the inputs and outputs
constexpr size_t STATUS_SIZE = 36;

constexpr auto SILENCE = 60s;
constexpr auto INPUTS_WAIT = 3s; // then they are asked for again
constexpr auto ANSWER_WAIT = 400ms;

enum io_status : uint8_t {
    NO_INPUTS = 0x04,
    NO_OUTPUTS = 0x20,
    WIDE = 0x40
}; // the first byte of an I/O unit's

struct output_link {
    int source = 0; // 0: none
    int bit = 0;
    bool invert = false;
};

struct device_record : cbus_device {
    os_clock::time_point heard = {};
    os_clock::time_point inputs_asked = {};
    uint16_t changed = 0;
    std::array<output_link, BITS> links;
};

std::mutex lock;
std::condition_variable something_came;
std::array<device_record, ADDRESSES>& devices = *[] {
    auto* made = new std::array<device_record, ADDRESSES>;
    for (int address = 0; address < ADDRESSES; ++address) {
        (*made)[size_t(address)].address = address;
    }
    return made;
}();

struct output_change {
    int address, bit;
    bool on;
};
std::vector<output_change> switched; // to be told once the lock is free
int links = 0;

device_record* find(int address) {
    return address > BUS_EVERYBODY && address < BUS_NO_ADDRESS ? &devices[size_t(address)] : nullptr;
}

bool is_io_unit(const cbus_device& device) {
    const bus_device_type* type = bus_type(device.type);
    return type && type->layout == bus_device_type::io_unit && !device.status.empty();
}

bool is_bit(int bit) {
    return bit >= 0 && bit < BITS;
}

void request_status(int address, uint8_t flags = 0) {
    bus_send(uint8_t(address), BUS_REQUEST_STATUS | flags);
}

// A recorder has its type in front of two bytes that are zero.
uint8_t type_in(const std::vector<uint8_t>& status) {
    constexpr size_t RECORDER_TYPE = 32;
    const uint8_t* last_two = &status[status.size() - 2];
    return status.size() >= RECORDER_TYPE + 2 && last_two[0] == 0 && last_two[1] == 0 ? status[RECORDER_TYPE]
                                                                                      : last_two[0];
}

void tell_device(int address, uint8_t type, bool present) {
    log_printf(LOG_DEBUG, "CBUSG: Device %d has %s\n", address, present ? "reappeared" : "been removed");
    bus_device_changed.tell(address, type, present);
}

void tell_switched_outputs() {
    std::unique_lock guard(lock);
    const std::vector<output_change> changes = std::exchange(switched, {});
    guard.unlock();
    for (const output_change& change : changes) {
        bus_output_switched.tell(change.address, change.bit, change.on);
    }
}

bool take_status(const bus_message& message) {
    device_record* device = find(message.source);
    if (!device || message.data.size() < 2) {
        return true;
    }
    const auto now = os_clock::now();
    const uint8_t type = type_in(message.data);
    bool is_new, asks_inputs;
    {
        std::lock_guard guard(lock);
        device->heard = now;
        if (type == 0) {
            return true;
        }
        device->type = type;
        device->status.assign(message.data.begin(),
                              message.data.begin() + ptrdiff_t(std::min(message.data.size(), STATUS_SIZE)));
        is_new = !std::exchange(device->online, true);
        device->reported = device->reported && !is_new;
        asks_inputs = is_new || now - device->inputs_asked >= INPUTS_WAIT;
        device->inputs_asked = asks_inputs ? now : device->inputs_asked;
        something_came.notify_all();
    }
    if (asks_inputs) {
        bus_send(message.source, BUS_REQUEST_IO, {0}, IO_PART);
    }
    if (is_new) {
        tell_device(message.source, type, true);
    }
    return true;
}

bool take_inputs(const bus_message& message) {
    cbus_heard(message.source);
    const std::vector<uint8_t>& data = message.data;
    device_record* device = find(message.source);
    if (!device || data.empty() || (message.command() == BUS_INPUT_CHANGE && data.size() > 2)) {
        return true;
    }
    const auto inputs = uint16_t(data[0] | (data.size() > 1 ? data[1] << 8 : 0));
    uint16_t changed;
    {
        std::lock_guard guard(lock);
        changed = std::exchange(device->inputs, inputs) ^ inputs;
        device->changed |= changed;
        device->reported = true;
        something_came.notify_all();
    }
    if (changed != 0) {
        bus_refresh_links();
        bus_inputs_changed.tell({message.source, inputs, changed});
    }
    return true;
}

// Under the lock, so that the last word sent is the last one kept.
bool write_outputs(device_record& device, uint16_t word) {
    if (device.type == 0) {
        request_status(device.address, BUS_REQACK);
        return false;
    }
    std::vector<uint8_t> data = {uint8_t(word)};
    if (device.is_wide()) {
        data.push_back(uint8_t(word >> 8));
    }
    log_printf(LOG_DEBUG, "CBUS_IO: setting unit %d to %04X\n", device.address, word);
    if (!bus_send(uint8_t(device.address), BUS_REQACK | BUS_WRITE_OUTPUT, std::move(data), IO_PART)) {
        return false;
    }
    const uint16_t changed = std::exchange(device.outputs, word) ^ word;
    for (int bit = 0; bit < BITS; ++bit) {
        if (changed >> bit & 1) {
            switched.push_back({device.address, bit, (word >> bit & 1) != 0});
        }
    }
    return true;
}

uint16_t with_bit(uint16_t word, int bit, bool on) {
    return uint16_t(on ? word | 1 << bit : word & ~(1 << bit));
}

// An output stays as it is while nobody knows its source.
uint16_t linked_outputs(const device_record& device) {
    uint16_t word = device.outputs;
    for (int bit = 0; bit < BITS; ++bit) {
        const output_link& link = device.links[size_t(bit)];
        const device_record& source = devices[size_t(link.source)];
        if (link.source != 0 && source.reported) {
            word = with_bit(word, bit, (source.inputs >> link.bit & 1) != link.invert);
        }
    }
    return word;
}

void set_link(int device, int bit, const output_link& link) {
    device_record* found = find(device);
    if (found && is_bit(bit)) {
        std::lock_guard guard(lock);
        output_link& before = found->links[size_t(bit)];
        links += (link.source != 0) - (before.source != 0);
        before = link;
    }
}

} // namespace

bool cbus_device::has_inputs() const {
    return is_io_unit(*this) && !(status[0] & NO_INPUTS);
}

bool cbus_device::has_outputs() const {
    return is_io_unit(*this) && !(status[0] & NO_OUTPUTS);
}

bool cbus_device::is_wide() const {
    return is_io_unit(*this) && status[0] & WIDE;
}

const bus_device_type* bus_type(uint8_t type) {
    struct row {
        int first, last;
        bus_device_type type;
    };
    static constexpr row rows[] = {
        {1, 1, {"Detector", bus_device_type::io_unit}},
        {2, 2, {"I/O unit", bus_device_type::io_unit}},
        {3, 3, {"Alarm board", bus_device_type::io_unit}},
        {4, 4, {"Bus unit", bus_device_type::unknown}},
        {5, 5, {"Keyboard", bus_device_type::keyboard}},
        {6, 6, {"Video switcher", bus_device_type::io_unit}},
        {7, 7, {"I/O unit", bus_device_type::io_unit}},
        {8, 10, {"Keyboard", bus_device_type::keyboard}},
        {16, 16, {"Receiver", bus_device_type::interface}},
        {17, 17, {"Interface", bus_device_type::interface}},
        {32, 39, {"Recorder", bus_device_type::recorder}},
        {64, 65, {"Controller", bus_device_type::recorder}},
        {96, 97, {"Gateway", bus_device_type::recorder}},
        {144, 144, {"Detector", bus_device_type::io_unit}},
        {145, 145, {"I/O unit", bus_device_type::io_unit}},
        {146, 146, {"16-input unit", bus_device_type::io_unit}},
        {147, 147, {"16-output unit", bus_device_type::io_unit}},
        {148, 148, {"Keypad", bus_device_type::io_unit}},
    };
    const auto found =
        std::ranges::find_if(rows, [type](const row& row) { return type >= row.first && type <= row.last; });
    return found == std::end(rows) ? nullptr : &found->type;
}

cbus_device cbus_get_device(int address) {
    const device_record* device = find(address);
    std::lock_guard guard(lock);
    return device ? cbus_device(*device) : cbus_device();
}

std::vector<cbus_device> cbus_devices() {
    std::lock_guard guard(lock);
    std::vector<cbus_device> online;
    std::ranges::copy_if(devices, std::back_inserter(online), &cbus_device::online);
    return online;
}

bool cbus_attach(int address) {
    device_record* device = find(address);
    if (!device) {
        return false;
    }
    std::unique_lock guard(lock);
    for (int attempt = 0; attempt < 2 && !device->online; ++attempt) {
        request_status(address, BUS_REQACK);
        os_wait_for(something_came, guard, ANSWER_WAIT, [&] { return device->online; });
    }
    if (device->online) {
        os_wait_for(something_came, guard, ANSWER_WAIT, [&] { return device->reported; });
    }
    return device->online;
}

bool cbus_io_write_outputs(int address, uint16_t word) {
    device_record* device = find(address);
    std::unique_lock guard(lock);
    const bool sent = device && write_outputs(*device, word);
    guard.unlock();
    tell_switched_outputs();
    return sent;
}

bool cbus_io_drive_output(int address, int bit, bool on) {
    device_record* device = find(address);
    if (!device || !is_bit(bit)) {
        return false;
    }
    std::unique_lock guard(lock);
    const uint16_t word = with_bit(device->outputs, bit, on);
    const bool done = (device->type != 0 && word == device->outputs) || write_outputs(*device, word);
    guard.unlock();
    tell_switched_outputs();
    return done;
}

uint16_t cbus_take_input_changes(int address, uint16_t bits) {
    device_record* device = find(address);
    if (!device) {
        return 0;
    }
    std::lock_guard guard(lock);
    const uint16_t taken = device->changed & bits;
    device->changed ^= taken;
    return taken;
}

void cbus_link_output(int device, int bit, int source, int source_bit, bool invert) {
    if (find(source) && is_bit(source_bit)) {
        set_link(device, bit, {source, source_bit, invert});
        bus_refresh_links();
    }
}

void cbus_unlink_output(int device, int bit) {
    set_link(device, bit, {});
}

void bus_devices_init(bool io_units) {
    cbus_register_handler(BUS_NULL, [](const bus_message& message) {
        cbus_heard(message.source);
        return true;
    });
    cbus_register_handler(BUS_STATUS_DATA, take_status);
    cbus_register_handler(BUS_DEVICE_MODE, [](const bus_message&) { return true; });
    if (io_units) {
        cbus_register_handler(BUS_IO_PACKET, take_inputs);
        cbus_register_handler(BUS_INPUT_CHANGE, take_inputs);
    }
}

void cbus_heard(int address) {
    device_record* device = find(address);
    if (!device) {
        return;
    }
    std::unique_lock guard(lock);
    device->heard = os_clock::now();
    const bool is_stranger = device->type == 0 || !device->online;
    guard.unlock();
    if (is_stranger) {
        request_status(address);
    }
}

bool bus_heard_since(int address, os_clock::time_point time) {
    const device_record* device = find(address);
    std::lock_guard guard(lock);
    return device && device->heard >= time;
}

int bus_next_silent(int address) {
    std::lock_guard guard(lock);
    const auto now = os_clock::now();
    for (int i = 1; i <= ADDRESSES; ++i) {
        const device_record& device = devices[size_t((address + i) % ADDRESSES)];
        const bool lacks_inputs = device.online && device.has_inputs() && !device.reported;
        if (device.type != 0 && now - device.heard > (lacks_inputs ? INPUTS_WAIT : SILENCE)) {
            return device.address;
        }
    }
    return 0;
}

void bus_remove(int address) {
    device_record* device = find(address);
    std::unique_lock guard(lock);
    const bool was_online = std::exchange(device->online, false);
    device->reported = false;
    const uint8_t type = device->type;
    guard.unlock();
    if (was_online) {
        tell_device(address, type, false);
    }
}

void bus_refresh_links() {
    std::unique_lock guard(lock);
    if (links == 0) {
        return;
    }
    for (device_record& device : devices) {
        const uint16_t word = linked_outputs(device);
        if (word != device.outputs) {
            write_outputs(device, word);
        }
    }
    guard.unlock();
    tell_switched_outputs();
}
