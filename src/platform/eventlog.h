#pragma once

// The operational logs, callable before the modules that keep them have started: early lines are handed over.

#include <cstdint>
#include <string>

// System event log: one line with the local time and the UTC offset behind it; the plain form without them.
int errlog_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));
int errlog_printf_plain(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string errlog_time_string(int32_t utc); // " at 14:03:09 on 05-03-2012", local time

// User activity log. Its lines travel through the debug logger, at the level LOG_USER.
enum class user_log_category : int {
    startup,
    system,
    telemetry,
    ftp_access,
    live_mode,
    replay_mode,
    archive_mode,
    config_change,
    telnet_access,
    event_unknown,
};
int user_log(user_log_category category, const char* user, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

int seclog_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Who keeps a log takes its lines here, the early ones first. The sink must not log to the same log.
using log_sink = void (*)(const char* line);
void errlog_set_sink(log_sink sink);
void seclog_set_sink(log_sink sink);
