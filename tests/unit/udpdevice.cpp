#include "net/udpdevice.h"

#include "board/options.h"
#include "net/socket.h"

#include <gtest/gtest.h>
#include <set>
#include <string>
#include <thread>
#include <vector>

namespace {

uint16_t port_of(tool_device& device) {
    uint16_t port = 0;
    device.ioctl(UDP_LOCAL_PORT, &port);
    return port;
}

std::string receive(tool_device& device) {
    int wait = 60;
    device.ioctl(UDP_WAIT, &wait);
    char text[100];
    const ssize_t size = device.read(text, sizeof text);
    return size < 0 ? "nothing" : std::string(text, size_t(size));
}

TEST(UdpDevice, AnswersWhoeverSentLast) {
    options.port_offset = 0;
    const auto server = udp_open("udp/0", 0);
    ASSERT_TRUE(server);
    const std::string port = std::to_string(port_of(*server));
    for (const std::string& name : {"udp/" + port + "/127.0.0.1", "\\UDP\\" + port + "\\127.0.0.1"}) {
        const auto client = udp_open(name.c_str(), 0);
        ASSERT_TRUE(client) << name;
        EXPECT_EQ(client->write("one", 3), 3);
        EXPECT_EQ(receive(*server), "one");
        std::string_view pieces[] = {"an", "swer"};
        udp_pieces answer = pieces;
        EXPECT_EQ(server->ioctl(UDP_SEND_PIECES, &answer), 6);
        EXPECT_EQ(receive(*client), "answer");
        EXPECT_EQ(client->read(pieces, 1), -1); // which doesn't wait
    }
}

TEST(UdpDevice, RefusesOtherNames) {
    for (const char* name : {"tcp/5000", "udp/x", "udp/", "udp", "udp/70000", ""}) {
        EXPECT_FALSE(udp_open(name, 0)) << name;
    }
}

// Two that share one would take each other's answers.
TEST(UdpDevice, HasItsPortAlone) {
    std::vector<std::unique_ptr<tool_device>> devices;
    std::set<uint16_t> ports;
    for (int count = 0; count < 600; ++count) {
        devices.push_back(udp_open("udp/0", 0));
        ASSERT_TRUE(devices.back());
        ports.insert(port_of(*devices.back()));
    }
    EXPECT_EQ(ports.size(), devices.size());
}

TEST(UdpDevice, ReadingEndsWithTheDevice) {
    const auto device = udp_open("udp/0", 0);
    std::thread reader([&] {
        char byte;
        EXPECT_EQ(device->read(&byte, 1), -1);
    });
    device->closing();
    reader.join();
}

} // namespace
