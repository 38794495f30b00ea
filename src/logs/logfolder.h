#pragma once

// Console commands may leave what they show in a file that the user names, also beside the logs that the unit
// itself keeps. These stay as they are.

#include <string>

bool is_own_log(const std::string& path);

// For an option "-f": writes the text into the file of this name in the drive's folder of logs, whatever path
// it pretends to have, or shows it when there is no name or the file can't be written.
void write_or_show(const std::string& drive, const std::string& name, const std::string& text);
