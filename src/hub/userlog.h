#pragma once

// The user activity log: who did what. It also goes to the debug logger, at the level LOG_USER.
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
