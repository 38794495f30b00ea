#include "board/interfaces.h"

#include <algorithm>
#include <fstream>
#include <ifaddrs.h>
#include <linux/if_link.h>
#include <net/if.h>
#include <net/route.h>
#include <netinet/in.h>
#include <sstream>

namespace {

uint32_t address_of(const sockaddr* name) {
    return name && name->sa_family == AF_INET
               ? ntohl(reinterpret_cast<const sockaddr_in*>(name)->sin_addr.s_addr)
               : 0;
}

int mtu_of(const std::string& interface) {
    int mtu = 0;
    std::ifstream("/sys/class/net/" + interface + "/mtu") >> mtu;
    return mtu;
}

host_interface interface_of(const char* name, unsigned flags) {
    host_interface interface = {};
    interface.name = name;
    interface.mtu = mtu_of(name);
    interface.up = flags & IFF_UP;
    interface.broadcasts = flags & IFF_BROADCAST;
    interface.loopback = flags & IFF_LOOPBACK;
    interface.running = flags & IFF_RUNNING;
    interface.promiscuous = flags & IFF_PROMISC;
    interface.multicasts = flags & IFF_MULTICAST;
    interface.all_multicasts = flags & IFF_ALLMULTI;
    return interface;
}

} // namespace

std::vector<host_route> host_routes() {
    std::vector<host_route> routes;
    std::ifstream table("/proc/net/route");
    std::string line;
    std::getline(table, line); // the headings
    while (std::getline(table, line)) {
        std::istringstream columns(line);
        host_route route = {};
        uint32_t flags = 0;
        std::string ignored;
        columns >> route.interface >> std::hex >> route.destination >> route.gateway >> flags >> ignored >>
            ignored >> ignored >> route.mask;
        for (uint32_t* address : {&route.destination, &route.gateway, &route.mask}) {
            *address = ntohl(*address);
        }
        route.up = flags & RTF_UP;
        route.to_host = flags & RTF_HOST;
        route.rejects = flags & RTF_REJECT;
        route.learnt = flags & RTF_DYNAMIC;
        route.changed = flags & RTF_MODIFIED;
        if (columns) {
            routes.push_back(route);
        }
    }
    return routes;
}

std::vector<host_interface> host_interfaces() {
    std::vector<host_interface> interfaces;
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) {
        return interfaces;
    }
    for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
        auto interface = std::ranges::find(interfaces, entry->ifa_name, &host_interface::name);
        if (interface == interfaces.end()) {
            interface = interfaces.insert(interface, interface_of(entry->ifa_name, entry->ifa_flags));
        }
        const int family = entry->ifa_addr ? entry->ifa_addr->sa_family : AF_UNSPEC;
        if (family == AF_INET) {
            interface->addresses.push_back({address_of(entry->ifa_addr), address_of(entry->ifa_broadaddr),
                                            address_of(entry->ifa_netmask)});
        } else if (family == AF_PACKET && entry->ifa_data) {
            const auto& count = *static_cast<const rtnl_link_stats*>(entry->ifa_data);
            interface->received = {count.rx_packets, count.rx_bytes};
            interface->sent = {count.tx_packets, count.tx_bytes};
        }
    }
    freeifaddrs(list);
    return interfaces;
}
