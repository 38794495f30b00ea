#pragma once

// Requests to the host's network configuration, for the files of board/ that change it.

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <sys/types.h>
#include <vector>

int netlink_open(); // a socket, which belongs to the network in which it was opened; -1 with errno

class netlink_request {
  public:
    // The header is that of the request's family, such as an ifaddrmsg.
    template <class HEADER>
    netlink_request(uint16_t type, uint16_t flags, const HEADER& header) : netlink_request(type, flags) {
        append(&header, sizeof header);
    }

    void add(uint16_t attribute, const void* data, size_t size);
    void add(uint16_t attribute, uint32_t number) { add(attribute, &number, sizeof number); }
    void add(uint16_t attribute, const std::string& text) { add(attribute, text.c_str(), text.size() + 1); }
    void append(const void* data, size_t size);

    // Attributes within one: those added until it is closed.
    size_t open(uint16_t attribute);
    void close(size_t opened);

    int send(int socket); // 0, or the host's error number
    int send();           // in the network that the process is in

    // An attribute of the one thing that was asked for, whose header has this size.
    bool ask(size_t header_size, uint16_t attribute, uint32_t& number);

  private:
    netlink_request(uint16_t type, uint16_t flags);
    ssize_t exchange(int socket, std::span<char> answer);

    std::vector<char> bytes;
};
