#pragma once

// Forms that no function handles: their settings are applied and kept under the form's name. Also the small
// functions around system variables, addresses and the shutdown page.

#include <string>
#include <vector>

void log_form_data(int socket, const std::string& form, const std::vector<std::string>& pieces);
void formcgi_init();
