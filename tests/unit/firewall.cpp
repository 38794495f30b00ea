#include "net/firewall.h"

#include "base/ip4.h"
#include "board/sockets.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "net/socket.h"
#include "os/os.h"
#include "storetest.h"

#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <thread>

namespace {

class Firewall : public store_test {
  protected:
    static void SetUpTestSuite() {
        store_test::SetUpTestSuite();
        firewall_init();
    }
    void TearDown() override {
        for (const char* name : {"firewall_tcp_max[0]", "firewall_tcp_max[1]", "firewall_tcp_min[1]"}) {
            set(name, "0");
        }
        set("firewall_open_ip[0]", "0.0.0.0");
        store_test::TearDown();
    }

    static void set(const std::string& name, const std::string& value) {
        ASSERT_EQ(set_sysvar(name.c_str(), value.c_str()), 0) << name << " = " << value;
    }
    static std::string value_of(const char* name) {
        std::string value;
        find_sysvar_value(name, value);
        return value;
    }
    static bool permits(const char* source, uint16_t port = 80) {
        return firewall_permits(*ip4_address(source), port, false);
    }
};

TEST_F(Firewall, LetsInWhomTheListNames) {
    EXPECT_TRUE(permits("192.168.1.1"));
    set("firewall_open_ip[0]", "10.0.0.5/8");
    set("firewall_open_ip[1]", "192.168.5.77/24");
    EXPECT_EQ(value_of("firewall_open_ip[1]"), "192.168.5.0");
    EXPECT_EQ(value_of("firewall_subnet[1]"), "255.255.255.0");
    set("firewall_subnet[1]", "255.255.0.0"); // of a network that was narrower
    for (const auto& [source, welcome] :
         {std::pair("10.1.2.3", true), std::pair("192.168.9.9", true), std::pair("192.169.1.1", false),
          std::pair("11.0.0.5", false), std::pair("127.0.0.1", true), std::pair("127.0.0.2", false)}) {
        EXPECT_EQ(permits(source), welcome) << source;
    }
    for (const char* nonsense : {"10.0.0.256", "10.0.0.0/33", "10.0.0.0/", "10.0.0"}) {
        EXPECT_EQ(set_sysvar("firewall_open_ip[0]", nonsense), -1) << nonsense;
    }
}

TEST_F(Firewall, OpensPortsOfServicesForAWhile) {
    set("firewall_tcp_min[0]", "21");
    EXPECT_TRUE(permits("10.0.0.1", 23)) << "the first range isn't whole yet";
    set("firewall_tcp_min[0]", "0");
    EXPECT_EQ(firewall_open_port(2000), -1); // all are open
    set("firewall_tcp_max[0]", "100");       // from 0 on
    set("firewall_tcp_min[1]", "443");
    set("firewall_tcp_max[1]", "443");
    EXPECT_TRUE(permits("10.0.0.1", 1) && permits("10.0.0.1", 443) && permits("127.0.0.1", 2000));
    EXPECT_FALSE(permits("10.0.0.1", 101) || permits("10.0.0.1", 2000));
    EXPECT_TRUE(firewall_permits(*ip4_address("10.0.0.1"), 2000, true)) << "UDP has rules of its own";
    EXPECT_EQ(firewall_open_port(443), -1);
    for (uint16_t port = 2000; port < 2064; ++port) {
        EXPECT_EQ(firewall_open_port(port), port - 2000);
    }
    EXPECT_EQ(firewall_open_port(2001), -1);
    EXPECT_EQ(firewall_open_port(2064), -2);
    firewall_close_port(2001);
    EXPECT_FALSE(permits("10.0.0.1", 2001));
    EXPECT_TRUE(permits("10.0.0.1", 2000) && permits("10.0.0.1", 2063));
    EXPECT_EQ(firewall_open_port(2064), 63);
    for (uint16_t port = 2000; port < 2065; ++port) {
        firewall_close_port(port);
    }
}

TEST_F(Firewall, RefusedPeersDontProlongTheWaitForOthers) {
    set("firewall_open_ip[0]", "10.0.0.5");
    const int listener = host_socket_listen({0x7F000001, 0}, 5);
    ip_endpoint own, peer;
    host_socket_local(listener, own);
    std::atomic<bool> done = false;
    std::thread knocks([&] {
        while (!done) {
            host_socket_close(host_socket_connect(own, 1000, 0x7F000002));
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    });
    EXPECT_EQ(socket_accept(listener, peer, 200), -1);
    done = true;
    knocks.join();
    host_socket_close(listener);
}

} // namespace
