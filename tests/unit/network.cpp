#include "net/autoipd.h"
#include "net/line/connectionprofiles.h"
#include "net/zqnet.h"

#include "../network.h"
#include "../patience.h"
#include "base/ip4.h"
#include "board/interfaces.h"
#include "board/options.h"
#include "board/ownnetwork.h"
#include "hub/sysvar.h"

#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/ioctl.h>

namespace {

TEST(StoredAddress, IsUsedAsFarAsItCanBeRight) {
    const struct {
        const char* stored[3]; // address, mask, gateway
        const char* used[3];
    } cases[] = {
        {{"10.9.0.2", "255.255.255.0", "10.9.0.1"}, {"10.9.0.2", "255.255.255.0", "10.9.0.1"}},
        {{"10.9.0.2", "255.255.0.255", "10.9.0.1"}, {"0.0.0.0", "0.0.0.0", "0.0.0.0"}},
        {{"10.9.0.2", "255.255.255.0", "10.8.0.1"}, {"10.9.0.2", "255.255.255.0", "0.0.0.0"}},
        {{"192.168.1.9", "0.0.0.0", "192.168.1.1"}, {"192.168.1.9", "255.255.255.0", "192.168.1.1"}},
        {{"0.0.0.0", "255.255.255.0", "10.9.0.1"}, {"0.0.0.0", "0.0.0.0", "0.0.0.0"}},
    };
    for (const auto& row : cases) {
        const auto ip = [](const char* text) { return *ip4_address(text); };
        const net_addresses used =
            zqnet_usable_addresses({ip(row.stored[0]), ip(row.stored[1]), ip(row.stored[2])});
        EXPECT_EQ(ip4_text(used.address) + " " + ip4_text(used.mask) + " " + ip4_text(used.gateway),
                  std::string(row.used[0]) + " " + row.used[1] + " " + row.used[2]);
    }
}

TEST(Profiles, LetNobodyInWithoutAPassword) {
    connection_profiles_init(); // without a file, one profile stands there for whoever dials in
    EXPECT_FALSE(hostrd_pap_check("username", ""));
    EXPECT_FALSE(hostrd_chap_secret("username"));
    EXPECT_EQ(set_sysvar("profile_password", "secret"), 0);
    EXPECT_TRUE(hostrd_pap_check("username", "secret"));
    EXPECT_FALSE(hostrd_pap_check("username", "Secret"));
    EXPECT_FALSE(hostrd_pap_check("UserName", "secret"));
    EXPECT_EQ(hostrd_chap_secret("username"), "secret");
    ASSERT_TRUE(hostrd_find_profile("UserName")) << "who dials out may write it in any way";
}

// The other end of the unit's cable. Opened before the unit gets a network of its own, it stays outside.
class cable {
  public:
    ~cable() { close(socket); }

    void attach(const char* interface) {
        ifreq request = {};
        strcpy(request.ifr_name, interface);
        ASSERT_EQ(ioctl(socket, SIOCGIFINDEX, &request), 0);
        sockaddr_ll name = {};
        name.sll_family = AF_PACKET;
        name.sll_protocol = htons(ETH_P_ARP);
        name.sll_ifindex = request.ifr_ifindex;
        ASSERT_EQ(bind(socket, reinterpret_cast<const sockaddr*>(&name), sizeof name), 0);
    }

    std::string next_frame() { // as hexadecimal digits
        uint8_t frame[64];
        pollfd waiting = {socket, POLLIN, 0};
        const ssize_t size = poll(&waiting, 1, 60'000) > 0 ? recv(socket, frame, sizeof frame, 0) : 0;
        std::string text;
        for (ssize_t i = 0; i < size; ++i) {
            char digits[3];
            snprintf(digits, sizeof digits, "%02x", frame[i]);
            text += digits;
        }
        return text;
    }

    void claim(uint32_t address) {
        uint8_t frame[42] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 2, 0, 0, 0, 0, 9, 8, 6,
                             0,    1,    8,    0,    6,    4,    0, 2, 2, 0, 0, 0, 0, 9};
        for (int i = 0; i < 4; ++i) {
            frame[28 + i] = frame[38 + i] = uint8_t(address >> (24 - 8 * i));
        }
        ASSERT_EQ(send(socket, frame, sizeof frame, 0), ssize_t(sizeof frame));
    }

  private:
    int socket = ::socket(AF_PACKET, SOCK_RAW | SOCK_CLOEXEC, 0);
};

bool has_address(uint32_t address) {
    for (const host_interface& interface : host_interfaces()) {
        for (const auto& own : interface.addresses) {
            if (own.own == address) {
                return true;
            }
        }
    }
    return false;
}

TEST(LinkLocalAddress, IsProbedAnnouncedAndDefendedOnce) {
    ASSERT_TRUE(enter_test_network());
    cable outside;
    options.own_network = "outside";
    ASSERT_EQ(own_network_make("outside"), "");
    outside.attach("outside");
    ASSERT_TRUE(if_mac_set("eth0", {2, 0, 0, 0, 0, 1}) && if_up_set("eth0", true));
    ASSERT_TRUE(autoipd_start("eth0", 10 << 8 | 20));

    const std::string start = "ffffffffffff02000000000108060001080006040001020000000001";
    for (int probe = 0; probe < 3; ++probe) {
        EXPECT_EQ(outside.next_frame(), start + "00000000000000000000a9fe0a14");
    }
    const std::string announcement = start + "a9fe0a14000000000000a9fe0a14";
    EXPECT_EQ(outside.next_frame(), announcement);
    EXPECT_EQ(outside.next_frame(), announcement);
    const uint32_t address = *ip4_address("169.254.10.20");
    EXPECT_TRUE(becomes_true([&] { return has_address(address); }));
    EXPECT_TRUE(becomes_true([] { return autoipd_address() == (10 << 8 | 20); }));

    outside.claim(address);
    EXPECT_EQ(outside.next_frame(), announcement);
    EXPECT_TRUE(has_address(address));
    outside.claim(address);
    EXPECT_TRUE(becomes_true([&] { return !has_address(address); }));
    EXPECT_NE(outside.next_frame().substr(76), "a9fe0a14") << "another one is probed";
}

} // namespace
