#pragma once

// The file commands of a console: DIR, TYPE, COPY, DEL, MOUNT and the like.

#include "hub/command.h"

#include <string>

int file_command_run(const tn_session& session); // -1 when the line is none of them

// The canonical path of a file that a command names. False, and a line on the console, for what no command
// may read or write: saved settings, accounts and keys.
bool file_command_path(const std::string& argument, std::string& path);

// A file that is replaced stays until the new one is whole: this is where to write that, and the new one then
// takes its place. Without success nothing is left of the new one, and sys::error() tells why.
std::string place_to_write(const std::string& target);
bool finish_writing(const std::string& written, const std::string& target, bool whole);

bool file_copy_silent(const std::string& source, const std::string& target);
