#pragma once

// The unit's place on the peripheral bus. It takes a free address, finds the other stations, and every second
// asks one that has been silent whether it is still there.

#include <cstdint>

enum bus_service : uint32_t {
    BUS_IO_UNITS = 0x01,
    BUS_KEYBOARDS = 0x02,
    BUS_TIME = 0x04,
    BUS_PROCEDURES = 0x08,
    BUS_MESSAGES = 0x10,
    BUS_PLUG_AND_PLAY = 0x20,
};

void cbus_init();                                                  // the settings, commands and messages
void cbus_start(uint32_t services = BUS_IO_UNITS | BUS_KEYBOARDS); // once the settings are read; doesn't wait
