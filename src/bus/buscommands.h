#pragma once

#include <string>

void bus_commands_init(); // the console's 485 UNITS, STATUS, MON and PA, and the message CBUS_CHECK

// Every message that goes over the bus becomes a line of this file, until the log ends. False when the file
// can't be written or the console's monitor runs.
bool bus_log_begin(const std::string& file);

// False when not all was written. An eighth of the drive stays free for others, and a file has 1 GiB at most.
bool bus_log_end();
