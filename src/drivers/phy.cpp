#include "drivers/phy.h"

#include "board/chips/gpio.h"
#include "os/clock.h"
#include "os/log.h"

#include <chrono>

namespace {

using namespace std::chrono_literals;

constexpr int ADDRESSES = 32;
constexpr int CONTROL = 0;
constexpr int STATUS = 1;
constexpr uint16_t STATUS_LINK = 0x0004;
constexpr uint16_t STATUS_NEGOTIATED = 0x0020;
constexpr int LOOKS = 100;
constexpr auto LOOK_PAUSE = 10ms;

constexpr int IDLE_BITS = 32;
constexpr int READ_BITS = 14; // of the frame: then the chip answers
constexpr uint32_t READ = 0x60020000;
constexpr uint32_t WRITE = 0x50020000;

uint32_t frame(uint32_t operation, int address, int reg) {
    return operation | uint32_t(address) << 23 | uint32_t(reg) << 18;
}

void send_bits(const phy_record& phy, uint32_t word, int count) {
    gpio_set_direction(phy.data_line, true);
    for (int bit = 31; bit > 31 - count; --bit) {
        gpio_write_pin(phy.clock_line, 0);
        gpio_write_pin(phy.data_line, int(word >> bit & 1));
        gpio_write_pin(phy.clock_line, 1);
    }
}

uint16_t receive_value(const phy_record& phy) {
    constexpr int BITS = 2 + 16; // while the line changes hands, nothing is told
    gpio_set_direction(phy.data_line, false);
    uint32_t value = 0;
    for (int bit = 0; bit < BITS; ++bit) {
        gpio_write_pin(phy.clock_line, 0);
        value = value << 1 | uint32_t(gpio_read_pin(phy.data_line));
        gpio_write_pin(phy.clock_line, 1);
    }
    return uint16_t(value);
}

bool becomes(const phy_record& phy, int reg, uint16_t mask, uint16_t wanted) {
    for (int look = 0; look < LOOKS; ++look) {
        if ((mii_read(phy, phy.address, reg) & mask) == wanted) {
            return true;
        }
        os_sleep_for(LOOK_PAUSE);
    }
    return false;
}

} // namespace

uint16_t mii_read(const phy_record& phy, int address, int reg) {
    if (phy.board_read) {
        return phy.board_read(address, reg);
    }
    send_bits(phy, UINT32_MAX, IDLE_BITS);
    send_bits(phy, frame(READ, address, reg), READ_BITS);
    const uint16_t value = receive_value(phy);
    send_bits(phy, UINT32_MAX, IDLE_BITS);
    return value;
}

void mii_write(const phy_record& phy, int address, int reg, uint16_t value) {
    if (phy.board_write) {
        phy.board_write(address, reg, value);
        return;
    }
    send_bits(phy, UINT32_MAX, IDLE_BITS);
    send_bits(phy, frame(WRITE, address, reg) | value, 32);
    send_bits(phy, UINT32_MAX, IDLE_BITS);
}

int initphy(phy_record& phy) {
    for (int address = 0; phy.address < 0 && address < ADDRESSES; ++address) {
        const bool answers = mii_read(phy, address, 2) != 0xFFFF || mii_read(phy, address, 3) != 0xFFFF;
        phy.address = answers ? address : -1;
    }
    if (phy.address < 0) {
        log_printf(LOG_DEBUG, "initphy: no supported phy found\n");
    }
    return phy.address < 0 ? -1 : 1;
}

bool phy_link_status(const phy_record& phy) {
    return phy.address >= 0 && mii_read(phy, phy.address, STATUS) & STATUS_LINK;
}

bool phy_restart(const phy_record& phy, uint16_t flags) {
    if (phy.address < 0) {
        return false;
    }
    mii_write(phy, phy.address, CONTROL, flags | PHY_RESETS);
    if (!becomes(phy, CONTROL, PHY_RESETS, 0)) {
        return false;
    }
    if (!(flags & PHY_NEGOTIATES)) {
        mii_write(phy, phy.address, CONTROL, flags);
        return phy_link_status(phy);
    }
    mii_write(phy, phy.address, CONTROL, PHY_NEGOTIATES | PHY_NEGOTIATES_AGAIN);
    return becomes(phy, STATUS, STATUS_NEGOTIATED, STATUS_NEGOTIATED) && phy_link_status(phy);
}
