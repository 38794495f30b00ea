#pragma once

// An Ethernet port in a network of the unit's own. Its thread gives it the stored address, or the one that a
// DHCP server gives and takes, and tells net/interfaces.h of each change.

#include "board/dhcpclient.h"
#include "board/interfaces.h"
#include "net/interfaces.h"

#include <atomic>
#include <mutex>
#include <optional>

struct port_plan {
    std::string name;
    std::string host_name; // for the DHCP server
    ethernet_address mac = {};
    std::optional<uint16_t>
        line_mode;                // flags of drivers/phy.h; else the port and the other side agree on one
    net_addresses fixed;          // without an address the network gives one
    bool link_local = false;      // also an address that needs nobody else
    uint16_t last_link_local = 0; // its last two numbers; 0: none yet
};

class ethernet_port {
  public:
    explicit ethernet_port(port_plan wanted) : plan(std::move(wanted)) {}
    bool start(); // the object then lives as long as the unit

    const std::string& name() const { return plan.name; }
    bool is_up() const { return up; }
    uint32_t gateway() const;
    std::optional<net_lease> lease() const;

  private:
    void run();
    bool bring_up();
    void set_line_mode() const;
    void keep_fixed();
    void follow_server();
    void take(const dhcp_news& news);
    bool set_address(const net_addresses& wanted);
    void lose();

    const port_plan plan;
    std::atomic<bool> up = false;
    std::string address_problem; // told, and not yet over

    mutable std::mutex lock;
    net_addresses current; // address 0: none. Only the thread changes it
    std::optional<net_lease> told;
};
