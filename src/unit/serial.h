#pragma once

// What each serial port is for, and its line settings. Ports count from 1 (COM1); 0 means none.

#include "unit/eeprom.h"

#include <string_view>

inline constexpr int SERIAL_PORTS = 9;

enum serial_usage : int {
    SERIAL_DISABLED,
    SERIAL_DEBUG,
    SERIAL_PPP,
    SERIAL_TELEMETRY,
    SERIAL_ENHANCED_COMMUNICATOR,
    SERIAL_GENERAL,
    SERIAL_DAL100,
    SERIAL_DAL200,
    SERIAL_TEXT_IN_IMAGE,
    SERIAL_REMOTE_CONTROL,
    SERIAL_LED_BOX,
    SERIAL_RETAIL,
    SERIAL_RADAR,
    SERIAL_ANPR,
    SERIAL_TELEMATICS,
    SERIAL_USAGES,
};

void ser_set_init();          // from the boot record, before the tasks
void ser_set_assign_usages(); // the ports behind the fourth
void ser_set_sysvars();

int ser_set_get_port(int port, serial_data* settings, int* usage); // 0, or -1 when the port is absent
int ser_set_store_port(int port, const serial_data* settings, int usage);
int ser_set_apply_port(int port); // hands the settings to the driver; after opening it
bool ser_set_allowed(int port, int usage);
bool ser_set_may_debug(int port); // nobody there would take the debug log for data

// Of the driver's port, which counts from 0; kept with the port's settings.
int cw_uart_set_format(int port, uint32_t flags);
int cw_uart_set_baud(int port, uint32_t baud);

uint32_t ser_set_ppp_ports(); // bit 0: COM1
uint32_t ser_set_ports();     // present, bit 0: COM1

const char* ser_mode_name(int usage);
int ser_mode_from_name(std::string_view name); // -1: unknown
