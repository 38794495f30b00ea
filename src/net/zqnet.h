#pragma once

// Brings the unit's network up once, from its settings, and keeps as variables what the network told.

#include "net/netmgr.h"

#include <string>

void zqnet_init(); // interfaces, lines, the host table and the network's settings

// What a stored address becomes: none, and so one that the network gives, when its mask can't be right, and
// without a gateway that it couldn't reach.
net_addresses zqnet_usable_addresses(net_addresses stored);

// Through which port a connection has come: 0 the unit itself, 1 the first, 2 the second; -1 another way.
int zqnet_socket_interface(int socket);

std::string zqnet_addresses_html(); // the lines of a mail that tell how the unit can be reached
