#include "logs/userlog.h"

#include "base/format.h"
#include "base/ip4.h"
#include "base/number.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "logs/errlog.h"
#include "logs/logwriter.h"
#include "os/log.h"
#include "sysvars/clock.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <ctime>
#include <functional>
#include <map>
#include <mutex>

namespace {

constexpr size_t PIECE = 100;
constexpr size_t WRITTEN_AT_ONCE = 4096; // and again after a failure
constexpr int64_t LEAST_KEPT = 172800;   // seconds
constexpr int64_t SHARE_OF_DRIVE = 4;    // at most a quarter, or a small card would have no room for events

std::atomic<uint32_t> user_logging_enable;

std::mutex login_lock;
std::string local_user;
std::string local_realm;

std::mutex horizon_lock;
std::function<std::optional<int64_t>()> oldest_recording;

// What is switched on or off is written while the log is on.
void settings_changed() {
    const uint32_t before = user_log_categories;
    const uint32_t now = user_logging_enable;
    const auto word = [&](unsigned bit) { return now >> bit & 1 ? "enabled" : "disabled"; };
    user_log_categories = before | now;
    if ((before ^ now) & 1) {
        user_log(user_log_category::startup, "", "User logging status changed to %s", word(0));
    }
    for (unsigned bit = 1; now & 1 && bit < unsigned(user_log_category::event_unknown); ++bit) {
        if ((before ^ now) >> bit & 1) {
            user_log(user_log_category::startup, "", "Logging %s events now %s",
                     user_log_category_name(user_log_category(bit)), word(bit));
        }
    }
    user_log_categories = now;
}

// The files

std::string file_name(int64_t local_time) {
    return utc_time_text(local_time, "user-log-%Y-%m-%d.txt");
}

// With their sizes, the newest first
std::map<std::string, int64_t, std::greater<>> all_files() {
    std::map<std::string, int64_t, std::greater<>> files;
    FS_DSTAT found;
    for (int error = fs_findfirst(found, "/logdrive/logs/user-log-*"); error == 0;
         error = fs_findnext(found)) {
        files[found.name] = found.status.size;
    }
    fs_findclose(found);
    return files;
}

// False when it must be tried again, since nobody knows yet how far back the recordings reach.
bool remove_old_files(int64_t local_now) {
    std::optional<int64_t> horizon = 0;
    {
        std::lock_guard guard(horizon_lock);
        if (oldest_recording) {
            horizon = oldest_recording();
        }
    }
    if (!horizon) {
        return false;
    }
    log_printf(LOG_DEBUG, "USER_LOG: Cleaning up old log files\n");
    const int64_t least = local_now - LEAST_KEPT;
    const std::string oldest = file_name(*horizon == 0 ? least : std::min(*horizon, least));
    log_printf(LOG_DEBUG, "USER_LOG: oldest log file to keep is %s\n", oldest.c_str());
    const std::string today = file_name(local_now);
    int64_t room = fs_get_total_size("/logdrive") / SHARE_OF_DRIVE;
    for (const auto& [name, size] : all_files()) {
        room -= size;
        if (str_icmp(name, oldest) < 0 || (room < 0 && str_icmp(name, today) < 0)) {
            log_printf(LOG_DEBUG, "USER_LOG: removing old user log file %s\n", name.c_str());
            sys::unlink(("/logdrive/logs/" + name).c_str());
        }
    }
    return true;
}

// Each line goes into the file of its day, some together: a flood must not last.
bool write_lines(std::string& text) {
    static std::string cleaned;
    while (!text.empty()) {
        std::string name, written;
        int64_t local = 0;
        size_t taken = 0;
        while (taken < text.size() && written.size() < WRITTEN_AT_ONCE) {
            const size_t end = std::min(text.find('\n', taken), text.size() - 1);
            std::string_view line = str_trimmed(std::string_view(text).substr(taken, end - taken));
            const auto time = int32_t(take_number<uint32_t>(line, 16).value_or(0));
            line.remove_prefix(std::min<size_t>(1, line.size()));
            local = int64_t(time) + utc_offset_at(time);
            if (!written.empty() && file_name(local) != name) {
                break;
            }
            name = file_name(local);
            written += clock_date_text(time) + ", " + std::string(line) + "\r\n";
            taken = end + 1;
        }
        if (name != cleaned && remove_old_files(local)) {
            cleaned = name;
        }
        if (!log_append(("/logdrive/logs/" + name).c_str(), written)) {
            return false;
        }
        text.erase(0, taken);
    }
    return true;
}

std::string cameras_text(mask64 cameras) {
    return (cameras.count() > 1 ? "cameras " : "camera ") + mask64_to_list(cameras);
}

} // namespace

void user_log_sysvars_init() {
    create_sysvars<SV_SYSTEM>({{"user_logging_enable", user_logging_enable, settings_changed}});
}

void user_log_start() {
    const auto time = [](int32_t seconds) { return local_time_text(seconds, "%c"); };
    user_log(user_log_category::startup, "", "system shutdown at %s", time(last_halt_time()).c_str());
    user_log(user_log_category::startup, "", "system startup at %s", time(time_current_secs()).c_str());
    log_writer_start("User logging", user_log_lines, write_lines);
    stop_hook_add("user log", [] { user_log_lines.flush(LOG_STOP_MS); });
}

void user_log_set_horizon(std::function<std::optional<int64_t>()> oldest) {
    std::lock_guard guard(horizon_lock);
    oldest_recording = std::move(oldest);
}

void user_log_form(const cgi_log_request& request) {
    const int pieces = int((request.query.size() + PIECE - 1) / PIECE);
    for (int i = 0; i < pieces; ++i) {
        const std::string piece(request.query.substr(size_t(i) * PIECE, PIECE));
        const std::string from = i == 0 ? '"' + std::string(request.peer) + "\" " : "";
        user_log(user_log_category::config_change, request.user, "(%d of %d) %s%s", i + 1, pieces,
                 from.c_str(), piece.c_str());
    }
}

void user_log_cgi_request(const cgi_log_request& request) {
    if (!user_logging_enable) {
        return;
    }
    if (equal_without_case(request.name, "useradmin.cgi")) {
        user_log_form(request);
    } else {
        log_printf(LOG_DEBUG, "USER_LOG: cgi request %s\n", std::string(request.name).c_str());
    }
}

void user_log_live(const web_client& viewer, mask64 cameras) {
    if (!cameras.empty()) {
        user_log_look(user_log_category::live_mode, viewer.user.c_str(), "%s live mode at %s",
                      cameras_text(cameras).c_str(), ip4_text(viewer.address).c_str());
    }
}

void user_log_replay(const web_client& viewer, mask64 cameras, const std::string& control, int64_t from) {
    if (!cameras.empty()) {
        user_log_look(user_log_category::replay_mode, viewer.user.c_str(), "%s %s mode from %s at %s",
                      cameras_text(cameras).c_str(), control.c_str(),
                      from > 0 ? clock_date_text(int32_t(from)).c_str() : "last time",
                      ip4_text(viewer.address).c_str());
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
