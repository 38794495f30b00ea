#pragma once

// The table "etc/hosts" on the application drive, which people write: names of hosts, asked before any name
// server. It stays as it is from the start on.

#include <cstdint>
#include <string>

void hostrd_init(); // with the console command HOSTS

bool hostrd_host_lookup(const std::string& name, uint32_t& address);
