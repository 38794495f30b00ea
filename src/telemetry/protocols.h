#pragma once

// All protocols that cameras are moved by, and which serial ports speak them

#include "telemetry/driver.h"

#include <span>

extern const std::span<const tlm_protocol_t> tlm_protocols; // by their numbers; 0: none

// It can be chosen: there is a driver, or it means that a camera isn't moved.
bool tlm_is_available(int protocol);

// Ports count from 1 (COM1). 0 or TLM_BAD_PARAMETER
int tlm_assign_port(int port, int protocol);
int tlm_release_port(int port); // from all
