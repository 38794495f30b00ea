#pragma once

// Pages that include other files, the output of functions and the values of system variables.

#include <string_view>

// Sends a line of a page with what its directives stand for. 0 when it holds none: nothing was sent.
int ssi_line(int socket, std::string_view line);

void ssi_send_page(int socket, std::string_view page);
