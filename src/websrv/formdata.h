#pragma once

// Forms that no function handles: their settings are applied and kept under the form's name.

#include <string>
#include <vector>

void log_form_data(int socket, const std::string& form, const std::vector<std::string>& pieces);

// A kept form takes the place of the settings that the unit falls back on. False when there is none.
bool replace_default_form(const std::string& name);
