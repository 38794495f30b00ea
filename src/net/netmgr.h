#pragma once

// The unit's network interfaces for all who use the network: which is ready, what its address is, and when
// one comes or goes (net/interfaces.h). Names are those of the settings: "ethernet", "Ether1", "PPP_Link1" to
// "PPP_Link3", "Loopback", or an interface's own, such as "eth0" and "ppp0". Addresses are in host byte
// order.
//
// Unless the unit has a network of its own, "eth0" is the interface through which this machine is reached,
// and nothing on it is changed.

#include "net/interfaces.h"

#include <cstdint>
#include <string>
#include <vector>

int net_device_ready(const std::string& name); // 1 when it is, 0 when not, -1 for an unknown name
bool net_link_addr_get(const std::string& name, uint32_t& address);

bool net_eth_addrs_get(const std::string& name, net_addresses& addresses);
int net_eth_media_active(const std::string& name); // as net_device_ready(), for the cable

bool net_eth_domain_info_get(const std::string& name, net_lease& lease);

std::string net_system_name_get(); // what its users call the unit
std::string net_host_name_get();   // its name in the network, with the domain if there is one

void net_manager_init(); // before anybody hears of interfaces

// At the start: the ports of the unit's own network, and the name servers that hold where no port is told
// any.
struct port_plan;
void net_ports_start(std::vector<port_plan> plans, std::vector<uint32_t> name_servers);
