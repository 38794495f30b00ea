#pragma once

// "mci.cgi": messages of the line protocol (commands/mci.h) from pages and programs, with a "$" between them.

#include <string>
#include <string_view>

void mci_cgi_init();

std::string mci_commands_for_log(std::string_view commands); // without passwords
