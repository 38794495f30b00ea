#include "board/interfaces.h"

#include "board/netlink.h"
#include "board/options.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <ifaddrs.h>
#include <linux/ethtool.h>
#include <linux/if_link.h>
#include <linux/rtnetlink.h>
#include <linux/sockios.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <net/route.h>
#include <netinet/in.h>
#include <sstream>
#include <sys/ioctl.h>
#include <unistd.h>

namespace {

thread_local std::string problem;

bool outcome(int error) {
    problem = error == 0 ? "" : strerror(error);
    return error == 0;
}

int socket_call(unsigned long call, void* request) {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const int error = socket >= 0 && ioctl(socket, call, request) == 0 ? 0 : errno;
    close(socket);
    return error;
}

ifreq request_for(const std::string& name) {
    ifreq request = {};
    name.copy(request.ifr_name, sizeof request.ifr_name - 1);
    return request;
}

sockaddr ip_name(uint32_t address) {
    sockaddr_in name = {};
    name.sin_family = AF_INET;
    name.sin_addr.s_addr = htonl(address);
    sockaddr result;
    static_assert(sizeof result == sizeof name);
    memcpy(&result, &name, sizeof result);
    return result;
}

// What the host has is not the unit's to change.
bool may_change() {
    problem = "it belongs to this machine";
    return !options.own_network.empty();
}

bool change_address(uint16_t type, uint16_t flags, const std::string& name, uint32_t own, uint32_t other,
                    uint32_t mask, uint32_t broadcast) {
    if (!may_change()) {
        return false;
    }
    ifaddrmsg header = {};
    header.ifa_family = AF_INET;
    header.ifa_prefixlen = uint8_t(std::popcount(mask));
    header.ifa_index = if_nametoindex(name.c_str());
    if (header.ifa_index == 0) {
        return outcome(ENODEV);
    }
    netlink_request request(type, flags, header);
    request.add(IFA_LOCAL, htonl(own));
    request.add(IFA_ADDRESS, htonl(other));
    if (broadcast) {
        request.add(IFA_BROADCAST, htonl(broadcast));
    }
    return outcome(request.send());
}

netlink_request route_request(uint16_t type, uint16_t flags, uint32_t destination, uint32_t mask,
                              uint32_t gateway, unsigned char scope) {
    rtmsg header = {};
    header.rtm_family = AF_INET;
    header.rtm_dst_len = uint8_t(std::popcount(mask));
    header.rtm_table = RT_TABLE_MAIN;
    header.rtm_scope = scope;
    header.rtm_protocol = type == RTM_NEWROUTE ? RTPROT_STATIC : RTPROT_UNSPEC;
    header.rtm_type = type == RTM_NEWROUTE ? RTN_UNICAST : RTN_UNSPEC;
    netlink_request request(type, flags, header);
    request.add(RTA_DST, htonl(destination & mask));
    if (gateway) {
        request.add(RTA_GATEWAY, htonl(gateway));
    }
    return request;
}

uint32_t address_of(const sockaddr* name) {
    return name && name->sa_family == AF_INET
               ? ntohl(reinterpret_cast<const sockaddr_in*>(name)->sin_addr.s_addr)
               : 0;
}

host_interface interface_of(const char* name, unsigned flags) {
    host_interface interface = {};
    interface.name = name;
    interface.index = int(if_nametoindex(name));
    interface.mtu = std::max(if_mtu(name), 0);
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

std::string ethernet_text(const ethernet_address& mac) {
    char text[18];
    snprintf(text, sizeof text, "%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3], mac[4],
             mac[5]);
    return text;
}

std::vector<host_neighbour> host_neighbours() {
    std::vector<host_neighbour> neighbours;
    std::ifstream table("/proc/net/arp");
    std::string line;
    std::getline(table, line); // the headings
    while (std::getline(table, line)) {
        unsigned ip[4], flags;
        host_neighbour one = {};
        char interface[IFNAMSIZ];
        ethernet_address& mac = one.mac;
        if (sscanf(line.c_str(), "%u.%u.%u.%u %*s 0x%x %hhx:%hhx:%hhx:%hhx:%hhx:%hhx %*s %15s", ip, ip + 1,
                   ip + 2, ip + 3, &flags, &mac[0], &mac[1], &mac[2], &mac[3], &mac[4], &mac[5],
                   interface) != 12 ||
            !(flags & ATF_COM)) {
            continue;
        }
        one.address = ip[0] << 24 | ip[1] << 16 | ip[2] << 8 | ip[3];
        one.interface = interface;
        one.permanent = flags & ATF_PERM;
        neighbours.push_back(one);
    }
    return neighbours;
}

std::vector<protocol_memory> host_protocol_memory() {
    std::vector<protocol_memory> protocols;
    std::ifstream table("/proc/net/protocols"); // name, size, sockets, memory, ...
    std::string line;
    std::getline(table, line); // the headings
    while (std::getline(table, line)) {
        protocol_memory one = {};
        int size;
        if (std::istringstream(line) >> one.name >> size >> one.sockets >> one.pages && one.sockets > 0) {
            one.pages = std::max(one.pages, 0); // -1: not counted
            protocols.push_back(one);
        }
    }
    return protocols;
}

bool if_mac(const std::string& name, ethernet_address& mac) {
    ifreq request = request_for(name);
    if (!outcome(socket_call(SIOCGIFHWADDR, &request))) {
        return false;
    }
    memcpy(mac.data(), request.ifr_hwaddr.sa_data, mac.size());
    return true;
}

bool if_peer(const std::string& name, uint32_t& peer) {
    ifreq request = request_for(name);
    if (!outcome(socket_call(SIOCGIFDSTADDR, &request))) {
        return false;
    }
    peer = address_of(&request.ifr_dstaddr);
    return peer != 0;
}

int if_mtu(const std::string& name) {
    ifreq request = request_for(name);
    return socket_call(SIOCGIFMTU, &request) == 0 ? request.ifr_mtu : -1;
}

bool if_media_get(const std::string& name, if_media& media) {
    ifreq request = request_for(name);
    ethtool_value link = {ETHTOOL_GLINK, 0};
    request.ifr_data = reinterpret_cast<char*>(&link);
    if (!outcome(socket_call(SIOCETHTOOL, &request))) {
        return false;
    }
    ethtool_cmd settings = {};
    settings.cmd = ETHTOOL_GSET;
    request.ifr_data = reinterpret_cast<char*>(&settings);
    const bool known = socket_call(SIOCETHTOOL, &request) == 0;
    const uint32_t speed = known ? ethtool_cmd_speed(&settings) : 0;
    media.active = link.data != 0;
    ifinfomsg header = {};
    header.ifi_index = int(if_nametoindex(name.c_str()));
    media.changes = 0;
    netlink_request(RTM_GETLINK, 0, header).ask(sizeof header, IFLA_CARRIER_CHANGES, media.changes);
    media.speed = speed == uint32_t(SPEED_UNKNOWN) ? 0 : int(speed);
    media.full_duplex = known && settings.duplex == DUPLEX_FULL;
    return true;
}

std::string if_problem() {
    return problem;
}

bool if_up_set(const std::string& name, bool up) {
    if (!may_change()) {
        return false;
    }
    ifreq request = request_for(name);
    if (!outcome(socket_call(SIOCGIFFLAGS, &request))) {
        return false;
    }
    request.ifr_flags = short(up ? request.ifr_flags | IFF_UP : request.ifr_flags & ~IFF_UP);
    return outcome(socket_call(SIOCSIFFLAGS, &request));
}

bool if_addr_add(const std::string& name, uint32_t address, uint32_t mask, uint32_t broadcast) {
    return change_address(RTM_NEWADDR, NLM_F_CREATE | NLM_F_REPLACE, name, address, address, mask, broadcast);
}

bool if_addr_del(const std::string& name, uint32_t address) {
    for (const host_interface& interface : host_interfaces()) {
        for (const host_interface::address& one : interface.addresses) {
            if (interface.name == name && one.own == address) {
                return change_address(RTM_DELADDR, 0, name, address, address, one.mask, 0);
            }
        }
    }
    return outcome(EADDRNOTAVAIL);
}

bool if_peer_set(const std::string& name, uint32_t own, uint32_t peer) {
    return change_address(RTM_NEWADDR, NLM_F_CREATE | NLM_F_REPLACE, name, own, peer, UINT32_MAX, 0);
}

bool if_mac_set(const std::string& name, const ethernet_address& mac) {
    if (!may_change()) {
        return false;
    }
    ifreq request = request_for(name);
    request.ifr_hwaddr.sa_family = ARPHRD_ETHER;
    memcpy(request.ifr_hwaddr.sa_data, mac.data(), mac.size());
    return outcome(socket_call(SIOCSIFHWADDR, &request));
}

bool if_mtu_set(const std::string& name, int mtu) {
    if (!may_change()) {
        return false;
    }
    ifreq request = request_for(name);
    request.ifr_mtu = mtu;
    return outcome(socket_call(SIOCSIFMTU, &request));
}

bool route_add(uint32_t destination, uint32_t mask, uint32_t gateway, const std::string& interface) {
    if (!may_change()) {
        return false;
    }
    netlink_request request = route_request(RTM_NEWROUTE, NLM_F_CREATE | NLM_F_REPLACE, destination, mask,
                                            gateway, gateway ? RT_SCOPE_UNIVERSE : RT_SCOPE_LINK);
    if (!interface.empty()) {
        request.add(RTA_OIF, uint32_t(if_nametoindex(interface.c_str())));
    }
    return outcome(request.send());
}

bool route_del(uint32_t destination, uint32_t mask, uint32_t gateway) {
    return may_change() &&
           outcome(route_request(RTM_DELROUTE, 0, destination, mask, gateway, RT_SCOPE_NOWHERE).send());
}

bool arp_add(uint32_t address, const ethernet_address& mac) {
    arpreq request = {};
    request.arp_pa = ip_name(address);
    request.arp_ha.sa_family = ARPHRD_ETHER;
    memcpy(request.arp_ha.sa_data, mac.data(), mac.size());
    request.arp_flags = ATF_PERM | ATF_COM;
    return may_change() && outcome(socket_call(SIOCSARP, &request));
}

bool arp_del(uint32_t address) {
    arpreq request = {};
    request.arp_pa = ip_name(address);
    return may_change() && outcome(socket_call(SIOCDARP, &request));
}
