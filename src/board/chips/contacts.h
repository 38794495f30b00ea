#pragma once

// The terminals of the box: alarm contacts, relays, and the beeper beside them. "contact", "relay" and
// "beeper" in board.sock move and show them. Contacts belong to the world outside: they stay as they are while
// the unit restarts or is off.

#include "base/mask64.h"

#include <functional>

struct contact_state {
    bool alarm = false;
    bool tamper = false; // only end-of-line resistors tell it
};

void contacts_start(int contacts, mask64 end_of_line, int relays);

// Told the state of each contact at once, and then every change, however short, in order.
void contacts_watch(std::function<void(int contact, contact_state state)> watcher);

void relays_set(mask64 closed); // all of them at once
void beeper_set(bool on);
