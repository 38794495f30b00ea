#include "board/interfaces.h"

#include "base/ip4.h"
#include "board/options.h"
#include "board/ownnetwork.h"
#include "../network.h"

#include <algorithm>

namespace {

constexpr uint32_t CLASS_C = 0xFFFFFF00;

uint32_t ip(const char* text) {
    return *ip4_address(text);
}

std::string addresses_of(const std::string& name) {
    std::string text;
    for (const host_interface& interface : host_interfaces()) {
        for (const auto& address : interface.addresses) {
            text += interface.name == name ? ip4_text(address.own) + "/" + ip4_text(address.mask) + " " : "";
        }
    }
    return text;
}

std::string gateways() {
    std::string text;
    for (const host_route& route : host_routes()) {
        text += route.gateway ? ip4_text(route.destination) + ">" + ip4_text(route.gateway) + " " : "";
    }
    return text;
}

class Interfaces : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_TRUE(enter_test_network());
        options.own_network = "outside";
        ASSERT_EQ(own_network_make("outside"), "");
        ASSERT_TRUE(if_up_set("eth0", true)) << if_problem();
    }
    void TearDown() override { options.own_network.clear(); }
};

TEST_F(Interfaces, HoldSeveralAddressesAndOneDefaultRoute) {
    EXPECT_TRUE(if_addr_add("eth0", ip("169.254.3.4"), 0xFFFF0000));
    EXPECT_TRUE(if_addr_add("eth0", ip("10.9.0.2"), CLASS_C, ip("10.9.0.255")));
    EXPECT_EQ(addresses_of("eth0"), "169.254.3.4/255.255.0.0 10.9.0.2/255.255.255.0 ");
    EXPECT_TRUE(if_addr_del("eth0", ip("169.254.3.4")));
    EXPECT_FALSE(if_addr_del("eth0", ip("169.254.3.4")));
    EXPECT_EQ(addresses_of("eth0"), "10.9.0.2/255.255.255.0 ");

    EXPECT_TRUE(route_add(0, 0, ip("10.9.0.1")));
    EXPECT_TRUE(route_add(0, 0, ip("10.9.0.7"))) << if_problem();
    EXPECT_TRUE(route_add(ip("192.168.5.0"), CLASS_C, ip("10.9.0.1")));
    EXPECT_EQ(gateways(), "0.0.0.0>10.9.0.7 192.168.5.0>10.9.0.1 ");
    EXPECT_FALSE(route_add(ip("192.168.6.0"), CLASS_C, ip("10.8.0.1"))) << "nobody can reach that gateway";
    EXPECT_TRUE(route_del(0, 0));
    EXPECT_FALSE(route_del(0, 0));

    own_network_power_on();
    EXPECT_EQ(addresses_of("eth0") + gateways(), "");
}

TEST_F(Interfaces, TakeNeighboursAndHardwareSettings) {
    ASSERT_TRUE(if_addr_add("eth0", ip("10.9.0.2"), CLASS_C));
    const ethernet_address other = {0, 0x11, 0x22, 0x33, 0x44, 0x55};
    EXPECT_TRUE(arp_add(ip("10.9.0.9"), other));
    const std::vector<host_neighbour> known = host_neighbours();
    ASSERT_EQ(known.size(), 1u);
    EXPECT_EQ(ip4_text(known[0].address) + " " + ethernet_text(known[0].mac), "10.9.0.9 00:11:22:33:44:55");
    EXPECT_TRUE(known[0].permanent);
    EXPECT_TRUE(arp_del(ip("10.9.0.9")));
    EXPECT_TRUE(host_neighbours().empty());

    const ethernet_address own = {2, 0, 0, 0, 0, 1};
    ethernet_address mac;
    EXPECT_TRUE(if_mac_set("eth0", own) && if_mac("eth0", mac) && mac == own);
    EXPECT_TRUE(if_mtu_set("eth0", 1234));
    EXPECT_EQ(if_mtu("eth0"), 1234);
    EXPECT_EQ(if_mtu("eth7"), -1);
    if_media media;
    EXPECT_TRUE(if_media_get("eth0", media) && media.active && media.changes > 0);
    EXPECT_FALSE(if_media_get("eth7", media));
}

TEST(HostNetwork, IsNeverChanged) {
    ASSERT_TRUE(enter_test_network());
    EXPECT_FALSE(if_up_set("lo", true) || if_addr_add("lo", ip("10.9.0.2"), CLASS_C) ||
                 if_addr_del("lo", ip("127.0.0.1")) || if_mtu_set("lo", 1400) ||
                 route_add(0, 0, ip("127.0.0.1")) || arp_add(ip("10.9.0.9"), {}));
}

} // namespace
