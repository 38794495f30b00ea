#pragma once

// Names in the network. In a network of its own the unit asks the servers that it was told; otherwise this
// machine is asked.

#include <cstdint>
#include <string>
#include <vector>

enum class resolve_result { found, unknown, failed };
resolve_result host_resolve(const char* name, uint32_t& address);

// Without a server no name is found. Names without a dot are also looked for in the domain.
void host_resolver_use(const std::vector<uint32_t>& servers, const std::string& domain);
