#pragma once

// The tables that people write for the network: names of hosts, asked before any name server, and connection
// profiles, which tell how a line to the other side is dialled.

#include <cstdint>
#include <string>

struct connection_profile {
    std::string station; // its name, and the user name on the line
    std::string password;
    std::string port; // "PPP_Link1" to "PPP_Link3"
    std::string dial_number;
    uint32_t lan_address = 0; // of a network behind the other side
    uint32_t lan_subnet = 0;
};

// By its station, whatever the case; null when there is none. Profiles stay as they are from the start on.
const connection_profile* hostrd_find_profile(const std::string& name);
