#pragma once

// From a request to the row of the function table that serves it.

#include "hub/cgi.h"

#include <string_view>
#include <vector>

std::vector<std::string_view> split_pieces(std::string_view query); // an "&" between quotes doesn't split

// The query as it came, still encoded: what it doesn't name has its default.
void cgi_call(int socket, const cgi_row& row, std::string_view query);

// A form's handler gets the decoded pieces as they are. A form that has none is kept and applied.
void cgi_dispatch(int socket, std::string_view name, std::string_view query);

// The query with asterisks for what may stand in no log.
std::string without_secrets(std::string_view query);
