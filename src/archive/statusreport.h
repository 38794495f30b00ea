#pragma once

// Tells the server at its telnet port how the unit is: the variables that "status.ini" lists.

#include <cstddef>
#include <cstdint>

// False when this server isn't the one of the unit's home: then no event is archived here.
bool send_status_report(uint32_t server, size_t events);
