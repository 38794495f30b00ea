#pragma once

// The IPv4 network that the unit is in, as it is now: interfaces, routes and neighbours, and calls that
// change them. Addresses are in host byte order.

#include <array>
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
    int index; // its number on the host
    std::vector<address> addresses; // of a line to one other side the broadcast address is that side's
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

using ethernet_address = std::array<uint8_t, 6>;
std::string ethernet_text(const ethernet_address& mac); // "02:00:0A:..."

struct host_neighbour {
    uint32_t address;
    ethernet_address mac;
    std::string interface;
    bool permanent; // entered by hand
};
std::vector<host_neighbour> host_neighbours(); // whose hardware addresses are known

struct protocol_memory {
    std::string name; // "TCP"
    int sockets;
    int pages; // of 4 KiB
};
std::vector<protocol_memory> host_protocol_memory();

bool if_mac(const std::string& name, ethernet_address& mac);
bool if_peer(const std::string& name, uint32_t& peer); // the other side of a line such as "ppp0"
int if_mtu(const std::string& name);                   // -1 for an unknown interface

struct if_media {
    bool active;      // there is a cable, and somebody at its other end
    uint32_t changes; // how often that has changed
    int speed;        // in Mbit/s; 0: it has none
    bool full_duplex;
};
bool if_media_get(const std::string& name, if_media& media);

// Changes succeed only in a network of the unit's own: what the host has stays as it is. The calling thread's
// last failure is told by if_problem(), as the end of a sentence.
std::string if_problem();

bool if_up_set(const std::string& name, bool up);
bool if_addr_add(const std::string& name, uint32_t address, uint32_t mask, uint32_t broadcast = 0);
bool if_addr_del(const std::string& name, uint32_t address);
bool if_peer_set(const std::string& name, uint32_t own, uint32_t peer); // both ends of a line
bool if_mac_set(const std::string& name, const ethernet_address& mac);
bool if_mtu_set(const std::string& name, int mtu);

// Destination and mask 0 are the default route, of which there is one. Without a gateway the destination is
// reached directly through the interface.
bool route_add(uint32_t destination, uint32_t mask, uint32_t gateway, const std::string& interface = "");
bool route_del(uint32_t destination, uint32_t mask, uint32_t gateway = 0); // 0: whatever the gateway

bool arp_add(uint32_t address, const ethernet_address& mac); // for good
bool arp_del(uint32_t address);
