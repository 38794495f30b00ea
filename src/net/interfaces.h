#pragma once

// How the unit's network interfaces come and go, by their own names, such as "eth0" and "ppp0". Addresses are
// in host byte order.

#include "os/notice.h"

#include <cstdint>
#include <string>
#include <vector>

struct net_addresses {
    uint32_t address = 0;
    uint32_t mask = 0;
    uint32_t gateway = 0; // 0: none

    bool operator==(const net_addresses&) const = default;
};

// What the network told when it gave a port its address; false when it did not give it one.
struct net_lease {
    std::string host_name;
    std::string domain;
    std::vector<uint32_t> name_servers;

    bool operator==(const net_lease&) const = default;
};

// Told by whoever brought it up or took it down. It comes up again when its addresses change.
extern notice<const std::string&> interface_up;
extern notice<const std::string&> interface_down;
void net_went_up(const std::string& interface); // its addresses are set
void net_went_down(const std::string& interface);

// Listens to interface_up, and hears at once of those that are up already.
void net_connect_handler_add(notice<const std::string&>::listener handler,
                             const std::source_location& where = std::source_location::current());
