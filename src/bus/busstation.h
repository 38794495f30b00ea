#pragma once

// This unit as a station of the peripheral bus, which is COM5 unless that port serves something else. One
// thread takes the messages for it, calls the handler of their command, and acknowledges what was asked to
// be.

#include "bus/busframe.h"
#include "os/clock.h"

#include <functional>

inline constexpr int BUS_PORT = 5;
inline constexpr uint8_t BUS_EVERYBODY = 0;
inline constexpr uint8_t BUS_NO_ADDRESS = 255; // this unit, until it has one

enum bus_command : uint8_t {
    BUS_NULL = 0, // with BUS_ACK: the acknowledgement
    BUS_NEGATIVE_ACK = 1,
    BUS_WRITE_OUTPUT = 2,
    BUS_REQUEST_IO = 3,
    BUS_IO_PACKET = 4,
    BUS_INPUT_CHANGE = 5,
    BUS_REQUEST_STATUS = 6,
    BUS_STATUS_DATA = 7,
    BUS_DEVICE_MODE = 8,
    BUS_PNP = 10,
    BUS_REMOTE_PROCEDURE = 11,
    BUS_ATTACH_REQUEST = 16,
    BUS_ATTACH_ACCEPT = 17,
    BUS_DETACH_REQUEST = 18,
    BUS_INDICATOR_DATA = 19,
    BUS_MCI = 32,
    BUS_RAW = 33,
    BUS_LOCAL_TIME = 34,
    BUS_UTC_TIME = 35,
};
const char* bus_command_name(int command);

// Called on the bus's thread. True: the message may be acknowledged.
using bus_handler = std::function<bool(const bus_message& message)>;
bus_handler cbus_register_handler(int command, bus_handler handler); // returns the one before

// These never wait and are callable from anywhere.
bool bus_send(uint8_t destination, uint8_t opcode, std::vector<uint8_t> data = {}, uint8_t part = 0);
bool bus_reply(const bus_message& to, uint8_t command, std::vector<uint8_t> data = {});

void cbus_set_own_address(uint8_t address);
uint8_t bus_own_address();
void cbus_set_broadcast_ack(bool on); // only one station acknowledges what is sent to all

// Told every message that goes over the bus, also between others, on any thread; it must not wait.
using bus_watcher = std::function<void(const bus_message& message, bool sent)>;
void bus_watch(bus_watcher watcher);

// For the bus's thread.
bool bus_port_is_free(); // COM5 serves nothing else
bool bus_open();
void bus_close();
void bus_serve(os_clock::duration time, const std::function<bool()>& done = {}); // or until that is true
