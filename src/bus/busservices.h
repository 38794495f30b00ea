#pragma once

// What stations of the peripheral bus ask of each other beside inputs, outputs and keys. Whoever wants it
// adds himself; all is called on the bus's thread, and only for the services that cbus_start() was told.

#include "bus/busstation.h"
#include "os/notice.h"

#include <array>
#include <chrono>
#include <ctime>
#include <map>
#include <optional>
#include <string>
#include <vector>

enum bus_service : uint32_t {
    BUS_IO_UNITS = 0x01,
    BUS_KEYBOARDS = 0x02,
    BUS_TIME = 0x04,
    BUS_PROCEDURES = 0x08,
    BUS_MESSAGES = 0x10,
    BUS_PLUG_AND_PLAY = 0x20,
};

void bus_services_init(uint32_t services);

extern notice<> bus_local_time; // it is time to set the clocks
extern notice<const std::tm&> bus_utc_time;

// Remote procedures: a subsystem's function, and its arguments.
enum bus_subsystem : uint8_t { BUS_LCD, BUS_KEYS, BUS_CALIBRATION, BUS_SUBSYSTEMS };
using cbus_procedure = std::function<void(uint8_t caller, const std::vector<uint8_t>& arguments)>;
void cbus_register_procedure(bus_subsystem subsystem, uint8_t function, cbus_procedure procedure);
bool bus_call(uint8_t address, bus_subsystem subsystem, std::vector<uint8_t> function_and_arguments);

// Messages of the line protocol, in pieces, on four channels. A channel is claimed before its messages are
// kept.
struct cbus_mci_piece {
    uint8_t source, source_part;
    std::string text; // at most 128 characters
};
bool cbus_mci_claim(int channel); // 0 to 3; the other calls are for who has claimed it
void cbus_mci_release(int channel);
std::optional<cbus_mci_piece> cbus_mci_read(int channel, os_clock::duration longest); // waits; any thread

// Plug and play: devices tell what they are, and the driver that knows them takes them over.
struct cbus_pnp_device {
    std::vector<uint8_t> identity; // four bytes that say what it is, and up to 16 of its own
    std::array<std::string, 16> texts;
    std::map<int, bus_handler> handlers; // of the commands 0, 1, 4, 17 and 33 that it sends
    std::function<void()> updated;       // after it has told new texts
};
using cbus_pnp_driver = std::function<void(cbus_pnp_device& device)>;
void cbus_add_pnp_driver(std::array<uint8_t, 4> identity, cbus_pnp_driver driver); // 0 there: any byte
