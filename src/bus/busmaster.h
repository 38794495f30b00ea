#pragma once

// The unit's place on the peripheral bus. It takes a free address, finds the other stations, and every second
// asks one that has been silent whether it is still there.

#include "bus/busservices.h"

void cbus_init();                                                  // the settings, commands and messages
void cbus_start(uint32_t services = BUS_IO_UNITS | BUS_KEYBOARDS); // once the settings are read; doesn't wait
