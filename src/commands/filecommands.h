#pragma once

// The file commands of a console: DIR, TYPE, COPY, DEL, MOUNT and the like.

#include "platform/command.h"

int file_command_run(const tn_session& session); // -1 when the line is none of them
