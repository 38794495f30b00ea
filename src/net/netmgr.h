#pragma once

// The unit's network interfaces for all who use the network: which is ready, what its address is, and when
// one comes or goes. Names are those of the settings: "ethernet", "Ether1", "PPP_Link1" to "PPP_Link3",
// "Loopback", or an interface's own, such as "eth0" and "ppp0".

#include <cstdint>
#include <functional>
#include <string>

int net_device_ready(const std::string& name); // 1 when it is, 0 when not, -1 for an unknown name
bool net_link_addr_get(const std::string& name, uint32_t& address);

std::string net_system_name_get(); // what its users call the unit
std::string net_host_name_get();   // its name in the network, with the domain if there is one

// Called with the interface's own name, in the order of registration, by whoever brought it up or took it
// down.
using net_handler = std::function<void(const std::string& interface)>;
void net_connect_handler_add(net_handler handler);
void net_disconnect_handler_add(net_handler handler);
