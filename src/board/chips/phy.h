#pragma once

// The chip between an Ethernet port and its cable, as its 32 registers tell of it (IEEE 802.3, clause 22).
// Link, speed and duplex are those of the port's interface.

#include <cstdint>
#include <string>

// Nobody but the port's own chip answers; what nobody drives reads as ones.
uint16_t phy_chip_read(const std::string& port, int address, int reg);
void phy_chip_write(const std::string& port, int address, int reg, uint16_t value);
