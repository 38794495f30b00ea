#pragma once

// Pages that include other files, the output of functions and the values of system variables.

#include "hub/cgi.h"

#include <string_view>

// Sends a line of a page with what its directives stand for. 0 when it holds none: nothing was sent.
int ssi_line(web_answer& to, std::string_view line);

void ssi_send_page(web_answer& to, std::string_view page);
