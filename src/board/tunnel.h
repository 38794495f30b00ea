#pragma once

// A network interface whose packets the firmware itself carries, over a serial line for instance. Its
// addresses are set as those of others (board/interfaces.h). It needs a network of the unit's own.

#include <cstdint>
#include <span>
#include <string>
#include <sys/types.h>

class tunnel {
  public:
    tunnel() = default;
    ~tunnel() { close(); }
    tunnel(const tunnel&) = delete;
    tunnel& operator=(const tunnel&) = delete;

    bool open(const std::string& name); // false: the host allows none
    void close();

    // What the network sends into it: a whole packet, 0 when none has come in time, -1 once it is of no use.
    ssize_t read(std::span<uint8_t> packet, int timeout_ms);
    bool write(std::span<const uint8_t> packet); // to the network

  private:
    int file = -1;
};
