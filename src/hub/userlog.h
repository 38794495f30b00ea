#pragma once

#include <string>

// The user activity log: who did what. It also goes to the debug logger, at the level LOG_USER.
// A line that names a user may wait for the disk: write none under a lock.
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

// The same of who changes nothing: when he does it all the time, lines are left out.
int user_log_look(user_log_category category, const char* user, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Who changes so much that others would lose their lines: his further requests for changes are refused.
bool user_log_holds_up(const std::string& user);
inline constexpr const char* HELD_UP = "Your account changes too much: try again later.";

// Who asked for what the calling thread does; empty: nobody has logged in.
inline thread_local std::string acting_user;
