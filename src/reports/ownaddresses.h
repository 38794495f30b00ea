#pragma once

#include <string>

// Where the unit is in the network, as lines of a mail.
std::string own_address_lines();
