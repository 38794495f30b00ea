#pragma once

// Drives the chip between an Ethernet port and its cable over the two-wire management interface (IEEE 802.3,
// clause 22).

#include <cstdint>
#include <functional>

struct phy_record {
    // How the board reaches the chip. Without these it is done bit by bit on two lines of the processor.
    std::function<uint16_t(int address, int reg)> board_read;
    std::function<void(int address, int reg, uint16_t value)> board_write;
    int clock_line = -1;
    int data_line = -1;

    int address = -1; // of the chip; -1 until it has been found
};

int initphy(phy_record& phy); // 1 when there is one, else -1: a later call looks again

uint16_t mii_read(const phy_record& phy, int address, int reg);
void mii_write(const phy_record& phy, int address, int reg, uint16_t value);

bool phy_link_status(const phy_record& phy); // somebody is at the other end of the cable

// Resets the chip and lets it work as these flags say; with PHY_NEGOTIATES it agrees on speed and duplex with
// the other side. The link's status; false also when the chip doesn't get ready in time.
enum phy_flag : uint16_t {
    PHY_RESETS = 0x8000,
    PHY_100 = 0x2000,
    PHY_NEGOTIATES = 0x1000,
    PHY_NEGOTIATES_AGAIN = 0x0200,
    PHY_FULL_DUPLEX = 0x0100,
    PHY_1000 = 0x0040,
};
bool phy_restart(const phy_record& phy, uint16_t flags);
