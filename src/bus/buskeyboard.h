#pragma once

// Keyboards on the peripheral bus. One at a time is attached; another may take over when it has been silent
// for five seconds.

#include "os/notice.h"

#include <cstdint>

void bus_keyboard_init();

inline constexpr uint16_t KEYBOARD_ATTACHED = 0xFFFF; // in place of a key's code

extern notice<uint16_t> bus_key_pressed; // told on the bus's thread
