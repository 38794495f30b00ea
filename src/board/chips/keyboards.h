#pragma once

// USB keyboards: those of this machine ("--keyboard N=/dev/input/..."), which it goes on using too, and those
// that "keyboard" of board.sock plugs in. Keys have their numbers of Linux.

#include <cstdint>
#include <functional>
#include <string>

inline constexpr int KEYBOARD_SLOTS = 16;

struct keyboard_identity {
    uint32_t vendor = 0;
    uint32_t product = 0;
    uint32_t version = 0;
    std::string name;
};

struct keyboard_user { // called on the keyboards' own threads
    std::function<void(int number, const keyboard_identity& what)> plugged;
    std::function<void(int number)> removed;
    std::function<void(int number, int key, bool down)> key;
};

void keyboards_start(const keyboard_user& driver);
bool keyboard_set_lights(int number, uint32_t lights); // a bit each: num, caps and scroll lock, ...
