#pragma once

// The system event log: a diary on the log drive ("logs/log.txt") that says why the unit started, what
// happened, and why it stopped. Lines come through errlog_printf and "/tool/pipe/errlog". The module also
// acts on system exceptions: it writes them down and restarts the unit when they ask for it.

#include <cstdint>
#include <string>

void errlog_init();

int32_t last_halt_time(); // UTC; when the run before this one ended

std::string recent_debug_log();

// Appends the recent debug log to a file in the folder "logs" of a drive and returns one line on the result.
std::string errlog_debug_to_file(const std::string& name, const std::string& drive = "logdrive");
