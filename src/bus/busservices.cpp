#include "bus/busservices.h"

#include "bus/busdevices.h"
#include "os/log.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

notice<> bus_local_time("bus tells local time");
notice<const std::tm&> bus_utc_time("bus tells the time");

namespace {

std::mutex lock;

// Time

bool take_local_time(const bus_message& message) {
    cbus_heard(message.source);
    bus_local_time.tell();
    return true;
}

bool take_utc_time(const bus_message& message) {
    cbus_heard(message.source);
    const std::vector<uint8_t>& data = message.data;
    if (data.size() == 9) {
        std::tm time = {};
        time.tm_hour = data[0];
        time.tm_min = data[1];
        time.tm_sec = data[2];
        time.tm_mday = data[3];
        time.tm_mon = data[4];
        time.tm_year = data[5];
        time.tm_isdst = data[6];
        bus_utc_time.tell(time);
    }
    return true;
}

// Remote procedures

std::map<std::pair<int, int>, cbus_procedure> procedures; // by subsystem and function

bool take_call(const bus_message& message) {
    cbus_heard(message.source);
    const std::vector<uint8_t>& data = message.data;
    if (data.size() < 2) {
        return true;
    }
    std::unique_lock guard(lock);
    const auto found = procedures.find({data[0], data[1]});
    const cbus_procedure procedure = found == procedures.end() ? nullptr : found->second;
    guard.unlock();
    if (procedure) {
        procedure(message.source, {data.begin() + 2, data.end()});
    } else if (data[0] >= BUS_SUBSYSTEMS) {
        log_printf(LOG_DEBUG, "CBUS_RPC: Subsustem %d unkown\n", data[0]);
    } else {
        constexpr const char* names[] = {"LCD", "KEYS", "CALIBRATION"};
        log_printf(LOG_DEBUG, "CBUS_RPC: Subsystem %s, fn %d unkown\n", names[data[0]], data[1]);
    }
    return true;
}

// Messages

struct mci_channel {
    bool claimed = false;
    std::deque<cbus_mci_piece> pieces;
};
constexpr int CHANNELS = 4;
constexpr size_t MOST_PIECES = 8;
constexpr size_t PIECE_SIZE = 128;
std::array<mci_channel, CHANNELS> channels;
std::condition_variable piece_came;

// One that finds no room isn't acknowledged: its sender tries again.
bool take_text(const bus_message& message) {
    cbus_heard(message.source);
    std::lock_guard guard(lock);
    if (message.destination_part >= CHANNELS || !channels[message.destination_part].claimed) {
        return true;
    }
    std::deque<cbus_mci_piece>& pieces = channels[message.destination_part].pieces;
    const std::string text(message.data.begin(), message.data.end());
    if (pieces.size() + (text.size() + PIECE_SIZE - 1) / PIECE_SIZE > MOST_PIECES) {
        return false;
    }
    for (size_t at = 0; at < text.size(); at += PIECE_SIZE) {
        pieces.push_back({message.source, message.source_part, text.substr(at, PIECE_SIZE)});
    }
    piece_came.notify_all();
    return true;
}

// Plug and play, which the bus's thread alone touches but for the drivers

enum pnp_command : uint8_t { REMOVE = 1, IDENTIFY = 3, TEXTS = 5 };
constexpr int FIRST_PNP_ADDRESS = 192, LAST_PNP_ADDRESS = 222;
constexpr size_t IDENTITY_SIZE = 4;
constexpr size_t LONGEST_TEXT = 16;

std::vector<std::pair<std::array<uint8_t, IDENTITY_SIZE>, cbus_pnp_driver>> drivers;
std::map<std::pair<int, int>, cbus_pnp_device> pnp_devices; // by address and part

cbus_pnp_driver driver_for(const std::vector<uint8_t>& identity) {
    std::lock_guard guard(lock);
    const auto found = std::ranges::find_if(drivers, [&](const auto& driver) {
        return std::equal(driver.first.begin(), driver.first.end(), identity.begin(),
                          [](uint8_t known, uint8_t told) { return known == 0 || known == told; });
    });
    return found == drivers.end() ? nullptr : found->second;
}

void identify(cbus_pnp_device& device, const std::vector<uint8_t>& data) {
    if (data.size() < 1 + IDENTITY_SIZE) {
        return;
    }
    const size_t size = std::min(data.size() - 1, IDENTITY_SIZE + LONGEST_TEXT);
    device.identity.assign(data.begin() + 1, data.begin() + 1 + ptrdiff_t(size));
    if (const cbus_pnp_driver driver = driver_for(device.identity)) {
        driver(device);
    }
}

// Any number of them: slot, length, and the text
void take_texts(cbus_pnp_device& device, const std::vector<uint8_t>& data) {
    for (size_t at = 1; at + 2 <= data.size();) {
        const size_t slot = data[at];
        const size_t length = data[at + 1];
        at += 2;
        if (slot >= device.texts.size() || length > data.size() - at) {
            break;
        }
        const auto text = data.begin() + ptrdiff_t(at);
        device.texts[slot].assign(text, text + ptrdiff_t(std::min(length, LONGEST_TEXT)));
        at += length;
    }
    if (device.updated) {
        device.updated();
    }
}

bool take_pnp_command(const bus_message& message) {
    cbus_heard(message.source);
    const std::pair<int, int> key(message.source, message.source_part);
    const int command = message.data.empty() ? 0 : message.data[0];
    if (command == REMOVE) {
        pnp_devices.erase(key);
    } else if (command == IDENTIFY) {
        identify(pnp_devices[key], message.data);
    } else if (const auto found = pnp_devices.find(key); command == TEXTS && found != pnp_devices.end()) {
        take_texts(found->second, message.data);
    }
    return true;
}

// What these devices send goes to their drivers, that of others to whom it went before.
void take_over(int command) {
    const auto before = std::make_shared<bus_handler>();
    *before = cbus_register_handler(command, [before, command](const bus_message& message) {
        if (message.source < FIRST_PNP_ADDRESS || message.source > LAST_PNP_ADDRESS) {
            return *before && (*before)(message);
        }
        cbus_heard(message.source);
        const auto device = pnp_devices.find({message.source, message.source_part});
        if (device == pnp_devices.end()) {
            return true;
        }
        const auto handler = device->second.handlers.find(command);
        return handler == device->second.handlers.end() || handler->second(message);
    });
}

} // namespace

void bus_services_init(uint32_t services) {
    if (services & BUS_TIME) {
        cbus_register_handler(BUS_LOCAL_TIME, take_local_time);
        cbus_register_handler(BUS_UTC_TIME, take_utc_time);
    }
    if (services & BUS_PROCEDURES) {
        cbus_register_handler(BUS_REMOTE_PROCEDURE, take_call);
    }
    if (services & BUS_MESSAGES) {
        cbus_register_handler(BUS_MCI, take_text);
    }
    if (services & BUS_PLUG_AND_PLAY) {
        cbus_register_handler(BUS_PNP, take_pnp_command);
        for (const int command : {BUS_NULL, BUS_NEGATIVE_ACK, BUS_IO_PACKET, BUS_ATTACH_ACCEPT, BUS_RAW}) {
            take_over(command);
        }
    }
}

void cbus_register_procedure(bus_subsystem subsystem, uint8_t function, cbus_procedure procedure) {
    std::lock_guard guard(lock);
    procedures[{subsystem, function}] = std::move(procedure);
}

bool bus_call(uint8_t address, bus_subsystem subsystem, std::vector<uint8_t> function_and_arguments) {
    return bus_send(address, BUS_REMOTE_PROCEDURE, std::move(function_and_arguments), subsystem);
}

bool cbus_mci_claim(int channel) {
    std::lock_guard guard(lock);
    return channel >= 0 && channel < CHANNELS && !std::exchange(channels[size_t(channel)].claimed, true);
}

void cbus_mci_release(int channel) {
    std::lock_guard guard(lock);
    channels[size_t(channel)] = {};
}

std::optional<cbus_mci_piece> cbus_mci_read(int channel, os_clock::duration longest) {
    std::unique_lock guard(lock);
    std::deque<cbus_mci_piece>& pieces = channels[size_t(channel)].pieces;
    if (!os_wait_for(piece_came, guard, longest, [&] { return !pieces.empty(); })) {
        return {};
    }
    cbus_mci_piece piece = std::move(pieces.front());
    pieces.pop_front();
    return piece;
}

void cbus_add_pnp_driver(std::array<uint8_t, 4> identity, cbus_pnp_driver driver) {
    std::lock_guard guard(lock);
    drivers.emplace_back(identity, std::move(driver));
}
