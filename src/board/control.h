#pragma once

// board.sock: the world outside the box. One command a line; each module of board/ registers its own.

#include <functional>
#include <string>
#include <vector>

// words[0] is the command itself. The answer is one line or more, "error: ..." when it could not be done, and
// empty when the words make no sense: then the usage is told.
using control_command = std::function<std::string(const std::vector<std::string>& words)>;

void control_add(const char* usage, control_command command); // the usage begins with the command's name
bool control_start(std::string& problem);                     // listens on board.sock in the data folder
