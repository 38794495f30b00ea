#pragma once

// Forms that no function handles: their settings are applied and kept under the form's name.

#include "hub/cgi.h"

#include <string>
#include <vector>

int log_form_data(web_answer& to, const std::string& form, const std::vector<std::string>& pieces);

// A kept form takes the place of the settings that the unit falls back on. False when there is none.
bool replace_default_form(const std::string& name);
