#pragma once

// All protocols that cameras are moved by, and which serial ports speak them

#include "telemetry/driver.h"

#include <span>

extern const std::span<const tlm_protocol_t> tlm_protocols; // by their numbers; 0: none

// It can be chosen: there is a driver, or it means that a camera isn't moved.
bool tlm_is_available(int protocol);

// The positions that people save and go to: other numbers open menus, or start patrols. None: the last one is
// 0.
struct tlm_positions {
    int first = 1;
    int last = 32;
};
tlm_positions tlm_positions_of(int protocol);

// Ports count from 1 (COM1). 0 or TLM_BAD_PARAMETER
int tlm_assign_port(int port, int protocol);
int tlm_release_port(int port); // from all
