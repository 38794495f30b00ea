#pragma once

// ARP frames as they are on the wire, for those who look after the use of an address themselves.

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <sys/types.h>

class arp_port {
  public:
    arp_port() = default;
    arp_port(const arp_port&) = delete;
    arp_port& operator=(const arp_port&) = delete;
    ~arp_port() { close(); }

    bool open(const std::string& interface);
    void close();
    bool send(std::span<const uint8_t> frame);                       // from the first byte of the destination
    ssize_t receive(std::span<uint8_t> frame, int timeout_ms) const; // its size; -1 when none came in time

  private:
    int socket = -1;
};
