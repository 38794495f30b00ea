#pragma once

// Link-local addresses (RFC 3927): an interface takes one of 169.254.1.0 to 169.254.254.255 that nobody uses,
// and keeps it as long as no other host insists on it. Told to net/interfaces.h like any other address.

#include <cstdint>
#include <string>

// The last two numbers of the address to try first; 0: none.
bool autoipd_start(const std::string& interface, uint16_t preferred);

uint16_t autoipd_address(); // the latest that was taken; 0: none yet

void autoipd_keep_always(bool always); // also when another host has it
