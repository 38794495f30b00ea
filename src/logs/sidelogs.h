#pragma once

// Smaller logs beside the event log, each kept within "log_filesize": who came in ("connect.txt", from
// "/tool/pipe/connect") and, after rapid restarts, the debug log of the start ("startup.txt").

void connection_log_init();
void errlog_startup_log();
