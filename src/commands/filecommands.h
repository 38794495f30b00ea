#pragma once

// The file commands of a console: DIR, TYPE, COPY, DEL, MOUNT and the like.

#include "hub/command.h"

#include <string>

int file_command_run(const tn_session& session); // -1 when the line is none of them

// The canonical path of a file that a command names. False, and a line on the console, for what no command
// may read or write: saved settings, accounts and keys.
bool file_command_path(const std::string& argument, std::string& path);

bool file_copy_silent(const std::string& source, const std::string& target);
