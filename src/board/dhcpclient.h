#pragma once

// The DHCP client of one interface. It asks, keeps and renews the lease; the unit sets the addresses.

#include "board/program.h"

#include <map>
#include <optional>
#include <string>

struct dhcp_news {
    std::string event;                          // "bound", "renew", "deconfig", "leasefail" or "nak"
    std::map<std::string, std::string> options; // "ip", "subnet", "router", "dns", "domain", ...

    std::string option(const std::string& name) const; // empty when the server didn't tell
};

class dhcp_client {
  public:
    bool start(const std::string& interface, const std::string& host_name, std::string& problem);
    bool runs() { return program.runs(); }
    void ask_again(); // soon, because the interface may be in another network now
    std::optional<dhcp_news> next(int timeout_ms);

  private:
    std::optional<dhcp_news> take();

    host_program program;
    std::string received;
};
