#include "sysvars/userlog.h"

#include "base/text.h"
#include "os/log.h"
#include "sysvars/unitvars.h"
#include "unit/eventlog.h"

#include <algorithm>
#include <mutex>

namespace {

constexpr size_t PIECE = 100;

std::mutex login_lock;
std::string local_user;
std::string local_realm;

void log_live(const cgi_log_request& request) {
    if (!mask64_is_empty(request.cameras)) {
        user_log(user_log_category::live_mode, request.user, "camera%s %s live mode at %s",
                 mask64_count(request.cameras) > 1 ? "s" : "", mask64_to_list(request.cameras).c_str(),
                 request.peer);
    }
}

constexpr struct {
    const char* name;
    void (*log)(const cgi_log_request& request);
} logged_functions[] = {
    {"display_pic.cgi", log_live},
    {"imgtext.cgi", log_live},
    {"useradmin.cgi", user_log_form},
};

} // namespace

void user_log_form(const cgi_log_request& request) {
    if (!unit.user_logging_enable) {
        return;
    }
    const int pieces = int((request.query.size() + PIECE - 1) / PIECE);
    for (int i = 0; i < pieces; ++i) {
        const std::string piece(request.query.substr(size_t(i) * PIECE, PIECE));
        const std::string from = i == 0 ? '"' + std::string(request.peer) + "\" " : "";
        user_log(user_log_category::config_change, request.user, "(%d of %d) %s%s", i + 1, pieces,
                 from.c_str(), piece.c_str());
    }
}

void user_log_cgi_request(const cgi_log_request& request) {
    if (!unit.user_logging_enable) {
        return;
    }
    const auto row = std::ranges::find_if(
        logged_functions, [&](const auto& entry) { return equal_without_case(entry.name, request.name); });
    if (row != std::end(logged_functions)) {
        row->log(request);
    } else {
        log_printf(LOG_DEBUG, "USER_LOG: cgi request %s\n", std::string(request.name).c_str());
    }
}

void user_log_local_login(const char* user, const char* realm) {
    std::lock_guard guard(login_lock);
    if (local_user == (user ? user : "")) {
        return;
    }
    if (!local_user.empty()) {
        user_log(user_log_category::system, "", "Local logout '%s':'%s'", local_user.c_str(),
                 local_realm.c_str());
    }
    local_user = user ? user : "";
    if (user) {
        local_realm = realm;
        user_log(user_log_category::system, "", "Local login '%s':'%s'", user, realm);
    }
}
