#pragma once

// Keyboards on the peripheral bus. One at a time is attached; another may take over when it has been silent
// for five seconds.

#include <cstdint>
#include <functional>

void bus_keyboard_init();

inline constexpr uint16_t KEYBOARD_ATTACHED = 0xFFFF; // in place of a key's code

using cbus_key_listener = std::function<void(uint16_t key)>;
void cbus_add_key_listener(cbus_key_listener listener); // called on the bus's thread
