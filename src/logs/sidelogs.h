#pragma once

// Smaller logs beside the event log, each kept within "log_filesize": who came in ("connect.txt", from
// "/tool/pipe/connect") and, after rapid restarts, the debug log of the start ("startup.txt").

#include <atomic>
#include <cstdint>

extern std::atomic<uint32_t> log_filesize;  // bytes; a larger one of these logs becomes the older one
extern std::atomic<uint32_t> log_dir_limit; // bytes, of all logs together

void connection_log_init();
void errlog_startup_log();
