#pragma once

// With --own-network the unit lives in a network of its own: its port "eth0" is joined to an interface of the
// network in which the program was started.

#include <string>

inline constexpr const char* OWN_NETWORK_PORT = "eth0";

// Before the firmware's process starts, so that the network outlives it. An empty text, or one sentence that
// says what to do.
std::string own_network_make(const std::string& outside);

void own_network_power_on(); // takes away what an earlier firmware has set: addresses, routes, neighbours

void own_network_answer_pings(bool answers); // without effect on the host's own network
