#pragma once

// Each keyboard is a device "KBD0" to "KBD15", which programs of the unit's owner read as "/device/KBD0": a
// word of 32 bits for each key that goes down or up, with the keys that were held. Written words switch its
// lights.

#include <cstdint>

enum keyboard_word : uint32_t {
    KEY_CODE = 0xFF, // as in Linux
    KEY_LEFT_SHIFT = 0x10000,
    KEY_LEFT_CONTROL = 0x20000,
    KEY_LEFT_ALT = 0x40000,
    KEY_RIGHT_SHIFT = 0x80000,
    KEY_RIGHT_CONTROL = 0x100000,
    KEY_RIGHT_ALT = 0x200000,
    KEY_RELEASED = 0x80000000,
};

void keyboard_devices_start();

// Something else that people type on, such as a viewer of the monitor. Several may be one device.
void keyboard_join(int number, const char* name);
void keyboard_key(int number, int code, bool down); // ignored while there is no such device
