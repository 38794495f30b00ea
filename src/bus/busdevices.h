#pragma once

// The other stations of the peripheral bus, by their addresses: which are there, and the inputs and outputs
// of those that have some. What isn't there has none. Addresses may be any number: none outside 1 to 254 is
// there.

#include "os/clock.h"
#include "os/notice.h"

#include <cstdint>
#include <vector>

struct cbus_device {
    int address = 0;
    uint8_t type = 0; // 0: never heard of
    bool online = false;
    bool reported = false; // its inputs are known
    uint16_t inputs = 0;
    uint16_t outputs = 0;
    std::vector<uint8_t> status; // as it has told, its layout depends on the type

    bool has_inputs() const;
    bool has_outputs() const;
    bool is_wide() const; // 16 inputs and outputs, not 8
};
cbus_device cbus_get_device(int address);
std::vector<cbus_device> cbus_devices(); // online

struct bus_device_type {
    const char* name;
    enum { unknown, recorder, io_unit, interface, keyboard } layout; // of the status
};
const bus_device_type* bus_type(uint8_t type); // null: unknown

bool cbus_attach(int address); // asks it, and waits up to a second

// False: it isn't there, and has been asked again. Neither waits.
bool cbus_io_write_outputs(int address, uint16_t word);
bool cbus_io_drive_output(int address, int bit, bool on); // sends nothing when it is so already

uint16_t cbus_take_input_changes(int address, uint16_t bits); // those that changed since they were last taken

// Told on the bus's thread
struct bus_inputs {
    int address;
    uint16_t inputs;
    uint16_t changed;
};
extern notice<bus_inputs> bus_inputs_changed;
extern notice<int, uint8_t, bool> bus_device_changed; // its address and type, and whether it is there

extern notice<int, int, bool> bus_output_switched; // the address, the bit, and whether it is on

// An output that follows an input of another device from now on.
void cbus_link_output(int device, int bit, int source, int source_bit, bool invert);
void cbus_unlink_output(int device, int bit);

// For the unit's own station.
void bus_devices_init(bool io_units);
void cbus_heard(int address); // a message came from there; a stranger is asked who it is
bool bus_heard_since(int address, os_clock::time_point time);
int bus_next_silent(int address); // the next one behind it that should be asked whether it is there; 0: none
void bus_remove(int address);     // it isn't
void bus_refresh_links();
