#pragma once

// The user activity log: who logged in, looked at which camera, changed what. "user_logging_enable" says
// which of it is kept, in a file for each day, at least two days and as long as there are recordings or
// events of then.

#include "hub/cgi.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

void user_log_sysvars_init();
void user_log_start(); // once the settings are read

// When the oldest recording or event began, as local time; nothing while that isn't known. Whoever records
// says so.
void user_log_set_horizon(std::function<std::optional<int64_t>()> oldest);

// What people do with the unit's pages
struct cgi_log_request {
    const char* peer; // the client's address
    const char* user; // may be empty
    std::string_view name;
    std::string_view query; // without passwords
};
void user_log_cgi_request(const cgi_log_request& request);
void user_log_form(const cgi_log_request& request); // changed settings

// Whoever shows pictures to somebody tells what he sees, once he knows it himself.
void user_log_live(const web_client& viewer, mask64 cameras);
void user_log_replay(const web_client& viewer, mask64 cameras, const std::string& control,
                     int64_t from); // in seconds; 0: where he was last

// Who uses the unit's own browser; null: nobody is logged in any more.
void user_log_local_login(const char* user, const char* realm);
