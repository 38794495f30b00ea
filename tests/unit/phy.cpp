#include "drivers/phy.h"

#include "board/chips/gpio.h"

#include <gtest/gtest.h>
#include <map>

namespace {

constexpr int CLOCK = 40;
constexpr int DATA = 41;

// What a chip on the two lines sees: the data line's level whenever the clock rises, while the unit drives
// it.
std::string seen;

void listen() {
    gpio_watch(CLOCK, [](int level) {
        if (level) {
            seen += !gpio_is_output(DATA) ? '.' : gpio_read_pin(DATA) ? '1' : '0';
        }
    });
}

std::string bits(uint32_t word, int count) {
    std::string text;
    for (int bit = 31; bit > 31 - count; --bit) {
        text += word >> bit & 1 ? '1' : '0';
    }
    return text;
}

TEST(Phy, IsReachedBitByBit) {
    phy_record phy;
    phy.clock_line = CLOCK;
    phy.data_line = DATA;
    gpio_write_pin(CLOCK, 1);
    listen();
    const std::string idle(32, '1');
    mii_read(phy, 1, 2);
    EXPECT_EQ(seen, idle + bits(0x608A0000, 14) + std::string(18, '.') + idle);
    seen.clear();
    mii_write(phy, 1, 0, 0x1200);
    EXPECT_EQ(seen, idle + bits(0x50821200, 32) + idle);
}

// A chip that needs some looks for its reset and for the other side
struct chip {
    std::map<int, uint16_t> registers = {{1, 0x0004}, {2, 0x1234}, {3, 0x5678}};
    int busy = 0;
    int reads = 0;

    phy_record record() {
        phy_record phy;
        phy.board_read = [this](int address, int reg) {
            ++reads;
            if (address != 7) {
                return uint16_t(0xFFFF);
            }
            if (reg == 0 && busy > 0 && --busy == 0) {
                registers[0] &= 0x7FFF;
                registers[1] |= 0x0020;
            }
            return registers[reg];
        };
        phy.board_write = [this](int, int reg, uint16_t value) { registers[reg] = value; };
        return phy;
    }
};

TEST(Phy, IsFoundAndRestarted) {
    chip slow;
    phy_record phy = slow.record();
    EXPECT_FALSE(phy_link_status(phy)) << "nobody has looked for it yet";
    EXPECT_EQ(initphy(phy), 1);
    EXPECT_EQ(phy.address, 7);
    slow.busy = 3;
    EXPECT_TRUE(phy_restart(phy, PHY_NEGOTIATES));
    EXPECT_EQ(slow.registers[0], 0x1200);
    slow.busy = 1;
    EXPECT_TRUE(phy_restart(phy, PHY_100 | PHY_FULL_DUPLEX));
    EXPECT_EQ(slow.registers[0], 0x2100);

    slow.reads = 0;
    EXPECT_FALSE(phy_restart(phy, PHY_NEGOTIATES)) << "it never leaves its reset";
    EXPECT_EQ(slow.reads, 100);

    phy_record nobody;
    nobody.board_read = [](int, int) { return uint16_t(0xFFFF); };
    EXPECT_EQ(initphy(nobody), -1);
}

} // namespace
