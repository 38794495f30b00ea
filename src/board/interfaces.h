#pragma once

// The host's IPv4 routes and network interfaces, as they are now. Addresses are in host byte order.

#include <cstdint>
#include <string>
#include <vector>

struct host_route {
    uint32_t destination;
    uint32_t gateway; // 0: none
    uint32_t mask;
    std::string interface;
    bool up;
    bool to_host;
    bool rejects;
    bool learnt; // by a redirect
    bool changed;
};
std::vector<host_route> host_routes();

struct host_interface {
    struct address {
        uint32_t own;
        uint32_t broadcast;
        uint32_t mask;
    };
    struct traffic {
        uint32_t packets;
        uint32_t bytes;
    };
    std::string name;
    std::vector<address> addresses;
    int mtu;
    traffic received;
    traffic sent;
    bool up;
    bool broadcasts;
    bool loopback;
    bool running;
    bool promiscuous;
    bool multicasts;
    bool all_multicasts;
};
std::vector<host_interface> host_interfaces();
