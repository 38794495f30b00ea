#pragma once

// Pictures that this unit fetches from another one for a client ("slaveip"), and shows on its own monitor
// meanwhile when he names a segment ("opchan"). display/ does it.

#include "hub/cgi.h"

#include <string>
#include <vector>

struct forward_request {
    std::string unit;                // its address
    std::string function;            // "display_pic.cgi"
    std::vector<std::string> pieces; // "name=value" as the client sent them
    int segment = -1;                // of the monitor; -1: none
};

// Only for accounts that see all cameras, and only from units that somebody has named in the settings.
// Returns the status of the answer.
int forward_pictures(web_answer& to, const forward_request& wanted);

inline constexpr const char* NO_UNIT = "0.0.0.0";
