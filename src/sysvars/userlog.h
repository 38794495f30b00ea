#pragma once

// What people do with the unit's pages, told in the user activity log when "user_logging_enable" is set.

#include "base/mask64.h"

#include <string_view>

struct cgi_log_request {
    const char* peer; // the client's address
    const char* user; // may be empty
    std::string_view name;
    std::string_view query; // without passwords
    mask64 cameras;         // that it asks for
};
void user_log_cgi_request(const cgi_log_request& request);
void user_log_form(const cgi_log_request& request); // changed settings

// Who uses the unit's own browser; null: nobody is logged in any more.
void user_log_local_login(const char* user, const char* realm);
