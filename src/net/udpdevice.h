#pragma once

// UDP sockets as devices. "/tool/udp/PORT" receives on the port, and writing answers whoever sent last.
// "/tool/udp/PORT/HOST" sends to the host, and reading only looks. Each write and each read is one datagram.

#include "hub/tool.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <sys/types.h>

enum udp_command : uint32_t {
    UDP_PEER_ADDRESS = 0, // uint32_t
    UDP_LOCAL_PORT = 1,   // uint16_t
    UDP_SOCKET = 2,       // int
    UDP_WAIT = 3,         // int: seconds to wait for a datagram, then 1 when there is one, else 0
    UDP_PEER_PORT = 5,    // uint16_t
    UDP_SET_HOPS = 6,     // int: routers that a multicast may pass, and one
    UDP_SET_MCAST_IF = 7, // const char: the name of the interface that multicasts leave by
    UDP_SEND_PIECES = 8,  // udp_pieces: one datagram of several; returns its size
    UDP_SET_WAITING = 9,  // int: reading waits for a datagram
};
using udp_pieces = std::span<const std::string_view>;

// Names are "udp/PORT[/HOST]" or "\udp\PORT[\HOST]".
std::unique_ptr<tool_device> udp_open(const char* name, uint32_t flags);

// The same for multicast: opened for reading it receives what comes by this interface for the group that the
// name tells.
std::unique_ptr<tool_device> udp_mcast_open(const char* name, uint32_t flags,
                                            const std::string& interface = "eth0");

void udp_drv_init();
