#include "board/netlink.h"

#include <cerrno>
#include <cstring>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <unistd.h>

int netlink_open() {
    return socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE);
}

netlink_request::netlink_request(uint16_t type, uint16_t flags) {
    nlmsghdr header = {};
    header.nlmsg_type = type;
    header.nlmsg_flags = uint16_t(NLM_F_REQUEST | NLM_F_ACK | flags);
    append(&header, sizeof header);
}

void netlink_request::append(const void* data, size_t size) {
    const char* first = static_cast<const char*>(data);
    bytes.insert(bytes.end(), first, first + size);
    bytes.resize(NLMSG_ALIGN(bytes.size()));
}

void netlink_request::add(uint16_t attribute, const void* data, size_t size) {
    const rtattr header = {uint16_t(RTA_LENGTH(size)), attribute};
    append(&header, sizeof header);
    append(data, size);
}

size_t netlink_request::open(uint16_t attribute) {
    const size_t opened = bytes.size();
    const rtattr header = {0, attribute};
    append(&header, sizeof header);
    return opened;
}

void netlink_request::close(size_t opened) {
    const auto length = uint16_t(bytes.size() - opened);
    memcpy(&bytes[opened], &length, sizeof length);
}

ssize_t netlink_request::exchange(int socket, std::span<char> answer) {
    const auto length = uint32_t(bytes.size());
    memcpy(bytes.data(), &length, sizeof length);
    return ::send(socket, bytes.data(), bytes.size(), 0) < 0 ? -1
                                                             : recv(socket, answer.data(), answer.size(), 0);
}

int netlink_request::send(int socket) {
    alignas(nlmsghdr) char answer[4096];
    if (exchange(socket, answer) < 0) {
        return errno;
    }
    const auto* header = reinterpret_cast<const nlmsghdr*>(answer);
    return header->nlmsg_type == NLMSG_ERROR ? -static_cast<const nlmsgerr*>(NLMSG_DATA(header))->error : 0;
}

int netlink_request::send() {
    const int socket = netlink_open();
    if (socket < 0) {
        return errno;
    }
    const int error = send(socket);
    ::close(socket);
    return error;
}

bool netlink_request::ask(size_t header_size, uint16_t attribute, uint32_t& number) {
    alignas(nlmsghdr) char answer[32768];
    const int socket = netlink_open();
    const ssize_t size = socket < 0 ? -1 : exchange(socket, answer);
    ::close(socket);
    const auto* header = reinterpret_cast<nlmsghdr*>(answer);
    if (size < 0 || !NLMSG_OK(header, size_t(size)) || header->nlmsg_type == NLMSG_ERROR) {
        return false;
    }
    auto left = int(header->nlmsg_len - NLMSG_SPACE(header_size));
    for (auto* found = reinterpret_cast<rtattr*>(answer + NLMSG_SPACE(header_size)); RTA_OK(found, left);
         found = RTA_NEXT(found, left)) {
        if (found->rta_type == attribute && RTA_PAYLOAD(found) == sizeof number) {
            memcpy(&number, RTA_DATA(found), sizeof number);
            return true;
        }
    }
    return false;
}
