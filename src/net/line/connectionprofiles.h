#pragma once

// The table "etc/profiles" on the application drive, which people write: connection profiles tell how a line
// to the other side is dialled and who may dial in. They stay as they are from the start on.

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

void connection_profiles_init(); // with the console command CONNECTIONS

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

// For those who dial in. The name is taken as it is written, and an empty password lets nobody in.
bool hostrd_pap_check(const std::string& user, const std::string& password);
std::optional<std::string> hostrd_chap_secret(const std::string& user);

// A table that people write, in this file or with ".INI" behind its name: the words of each line that is no
// comment
std::vector<std::vector<std::string>> hostrd_read_table(const std::string& path);
