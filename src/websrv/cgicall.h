#pragma once

// From a request to the function that serves it.

#include "hub/cgi.h"

#include <string>
#include <string_view>
#include <vector>

// The query as it came, still encoded: what it doesn't name has its default. Returns the answer's status.
int cgi_call(web_answer& to, const cgi_row& row, std::string_view query);

// A form: an "&" between quotes doesn't split it. One that no function handles is kept and applied.
int cgi_dispatch(web_answer& to, std::string_view name, std::string_view query);

// The query of a function, a form or a file with asterisks for what may stand in no log.
std::string without_secrets(std::string_view query, const cgi_row* function);
