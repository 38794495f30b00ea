#include "board/ethernet.h"

#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

bool arp_port::open(const std::string& interface) {
    close();
    sockaddr_ll name = {};
    name.sll_family = AF_PACKET;
    name.sll_protocol = htons(ETH_P_ARP);
    name.sll_ifindex = int(if_nametoindex(interface.c_str()));
    socket =
        ::socket(AF_PACKET, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, 0); // hears nothing until it is bound
    if (name.sll_ifindex == 0 || socket < 0 ||
        bind(socket, reinterpret_cast<const sockaddr*>(&name), sizeof name) != 0) {
        close();
        return false;
    }
    return true;
}

void arp_port::close() {
    if (socket >= 0) {
        ::close(socket);
        socket = -1;
    }
}

bool arp_port::send(std::span<const uint8_t> frame) {
    return ::send(socket, frame.data(), frame.size(), 0) == ssize_t(frame.size());
}

ssize_t arp_port::receive(std::span<uint8_t> frame, int timeout_ms) const {
    pollfd waiting = {socket, POLLIN, 0};
    return poll(&waiting, 1, timeout_ms) > 0 ? recv(socket, frame.data(), frame.size(), 0) : -1;
}
