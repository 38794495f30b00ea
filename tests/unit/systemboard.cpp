// A unit with a system board and a line of keyboards, which no product has yet

#include "board/chips/systemboard.h"
#include "alarms/alarmio.h"
#include "alarms/baxnet.h"
#include "drivers/systemboard.h"
#include "hub/config.h"
#include "serial_peer.h"
#include "unit/relays.h"

#include <gtest/gtest.h>

namespace {

using bytes = std::vector<uint8_t>;

TEST(SystemBoard, PacketsAndModules) {
    config.system_board = true;
    system_board_start();
    bytes answer;
    EXPECT_EQ(e2ip_request(8, 2, {}, answer, 12), 0);
    EXPECT_EQ(answer, (bytes{8, 2, 0}));
    EXPECT_EQ(e2ip_request(8, 2, {}, answer, 2), 0); // cut, and good
    EXPECT_EQ(answer, (bytes{8, 2}));
    EXPECT_EQ(e2ip_request(9, 9, {}, answer, 12), -1); // unknown there

    // By their addresses, as zones and scripts reach them
    cbus_drive_output(10, 3, 1);
    cbus_drive_output(9, 2, 1);
    EXPECT_TRUE(becomes_true([&] { return e2ip_request(8, 2, {}, answer, 12) == 0; }));
    EXPECT_EQ(cbus_read_input(11, 4), 0);
    EXPECT_EQ(cbus_read_input(9, 0), 0);
    EXPECT_EQ(e3sp_read_stu_input(8), 255);
    config.system_board = false;
}

// What the board sees of a request: packets of eight bytes, six of them content
TEST(SystemBoard, Packets) {
    std::vector<system_board_packet> seen;
    for (const size_t size : {4, 5, 10, 11}) {
        const bytes data(size, 7);
        const auto packets = e2ip_packets(8, 6, data);
        EXPECT_EQ(packets.size(), size <= 4 ? 1U : size <= 10 ? 2U : 3U) << size;
        EXPECT_EQ(packets[0][0], 0x80);
        EXPECT_EQ(packets[0][1], packets.size() - 1);
        EXPECT_EQ(bytes(&packets[0][2], &packets[0][2] + 6), (bytes{8, 6, 7, 7, 7, 7}));
        EXPECT_EQ(packets.back()[1], 0);
    }
}

TEST(SystemBoard, FramesForKeyboards) {
    const auto frame = [](const bytes& data) {
        const std::string text = baxnet_frame(1, 255, 10, data);
        return bytes(text.begin(), text.end());
    };
    // The length, and all up to the sum, are stuffed: 6 becomes 8, 15.
    EXPECT_EQ(frame({0x92, 0x80, 0x01, 0, 0, 0x20}),
              (bytes{0xAA, 0xAA, 0xFF, 0x80, 0x81, 0x0A, 8, 15, 0x92, 0x80, 8,    10,
                     8,    9,    8,    9,    0x20, 0xC4, 8, 10, 3,    0xAA, 0x55, 0}));
    EXPECT_EQ(frame({8, 9}),
              (bytes{0xAA, 0xAA, 0xFF, 0x80, 0x81, 0x0A, 8, 11, 8, 17, 9, 0x9E, 8, 9, 3, 0xAA, 0x55, 0}));
    EXPECT_TRUE(frame(bytes(25)).empty());
}

} // namespace
