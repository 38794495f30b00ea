#pragma once

// Brings the lines of a queue into a file, on a task of its own. A drive that isn't there yet, or not any
// more, is waited for.

#include "base/files.h"
#include "unit/eventlog.h"

#include <functional>
#include <string>

inline constexpr int LOG_STOP_MS = 3000; // how long a stopping unit waits for its logs

// Removes from the text what it has written. True when that was all.
using log_write = std::function<bool(std::string& text)>;

void log_writer_start(const char* name, line_queue& lines, log_write write);
void log_write_patiently(line_queue& lines, std::string text, const log_write& write); // for such a task

bool log_append(const char* path, std::string& text, uint32_t flags = sys::open_append);
