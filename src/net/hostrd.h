#pragma once

// The tables that people write for the network, etc/hosts and etc/profiles on the application drive: names of
// hosts, asked before any name server, and connection profiles, which tell how a line to the other side is
// dialled and who may dial in. Both stay as they are from the start on.

#include <cstdint>
#include <optional>
#include <string>

void hostrd_init(); // with the console commands HOSTS and CONNECTIONS

struct connection_profile {
    std::string station; // its name, and the user name on the line
    std::string password;
    std::string port; // "PPP_Link1" to "PPP_Link3"
    std::string dial_number;
    uint32_t lan_address = 0; // of a network behind the other side
    uint32_t lan_subnet = 0;
};

// By its station, whatever the case; null when there is none.
const connection_profile* hostrd_find_profile(const std::string& name);

bool hostrd_host_lookup(const std::string& name, uint32_t& address);

// For those who dial in. The name is taken as it is written, and an empty password lets nobody in.
bool hostrd_pap_check(const std::string& user, const std::string& password);
std::optional<std::string> hostrd_chap_secret(const std::string& user);
