#include "board/ownnetwork.h"

#include "board/interfaces.h"
#include "board/netlink.h"
#include "board/options.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <linux/if_link.h>
#include <linux/rtnetlink.h>
#include <linux/veth.h>
#include <net/if.h>
#include <sched.h>
#include <unistd.h>

namespace {

constexpr int NAME_POLLS = 50; // the pair of a unit that has just ended vanishes a moment later
constexpr useconds_t NAME_POLL_US = 100'000;

int make_pair(int socket, const std::string& outside, int network) {
    const ifinfomsg header = {};
    netlink_request request(RTM_NEWLINK, NLM_F_CREATE | NLM_F_EXCL, header);
    request.add(IFLA_IFNAME, outside);
    const size_t link = request.open(IFLA_LINKINFO);
    request.add(IFLA_INFO_KIND, std::string("veth"));
    const size_t data = request.open(IFLA_INFO_DATA);
    const size_t peer = request.open(VETH_INFO_PEER);
    request.append(&header, sizeof header);
    request.add(IFLA_IFNAME, std::string(OWN_NETWORK_PORT));
    request.add(IFLA_NET_NS_FD, uint32_t(network));
    request.close(peer);
    request.close(data);
    request.close(link);
    return request.send(socket);
}

int bring_up(int socket, const std::string& name) {
    ifinfomsg header = {};
    header.ifi_flags = header.ifi_change = IFF_UP;
    netlink_request request(RTM_NEWLINK, 0, header);
    request.add(IFLA_IFNAME, name);
    return request.send(socket);
}

int join(int socket, const std::string& outside) {
    const int network = open("/proc/self/ns/net", O_RDONLY | O_CLOEXEC);
    int error = make_pair(socket, outside, network);
    for (int poll = 0; error == EEXIST && poll < NAME_POLLS; ++poll) {
        usleep(NAME_POLL_US);
        error = make_pair(socket, outside, network);
    }
    close(network);
    return error ? error : bring_up(socket, outside);
}

} // namespace

std::string own_network_make(const std::string& outside) {
    const int socket = netlink_open(); // keeps to the network in which the program was started
    if (socket < 0 || unshare(CLONE_NEWNET) != 0) {
        return std::string("A network of its own can't be made (") + strerror(errno) +
               "): start the unit as root, or without --own-network.";
    }
    const int error = join(socket, outside);
    close(socket);
    const int inside = netlink_open();
    bring_up(inside, "lo");
    close(inside);
    if (error == EEXIST) {
        return "There is an interface " + outside + " already: name another with --own-network.";
    }
    if (error) {
        return "The interface " + outside + " can't be made (" + strerror(error) +
               "): name another with --own-network.";
    }
    return {};
}

void own_network_power_on() {
    for (const host_interface& interface : host_interfaces()) {
        if (interface.loopback) {
            continue;
        }
        for (const host_interface::address& address : interface.addresses) {
            if_addr_del(interface.name, address.own);
        }
        if_up_set(interface.name, false); // its routes and neighbours go with it
    }
}

void own_network_answer_pings(bool answers) {
    const char* setting = "/proc/sys/net/ipv4/icmp_echo_ignore_all";
    if (const int file = options.own_network.empty() ? -1 : open(setting, O_WRONLY | O_CLOEXEC); file >= 0) {
        [[maybe_unused]] const ssize_t written = write(file, answers ? "0" : "1", 1);
        close(file);
    }
}
