#include "websrv/accesslog.h"

#include "base/format.h"
#include "base/ip4.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "logs/sidelogs.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/task.h"
#include "sysvars/shared.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

namespace {

constexpr const char* VISITORS_FILE = "/logdrive/logs/access.txt";
constexpr const char* OLDER_VISITORS_FILE = "/logdrive/logs/access_bak.txt";
constexpr const char* SECURITY_FILE = "/logdrive/logs/security.txt";
constexpr const char* OLDER_SECURITY_FILE = "/logdrive/logs/security_bak.txt";

std::string connection_name(const login_attempt& attempt, int port) {
    switch (attempt.kind) {
    case login_kind::serial:
        return "Serial";
    case login_kind::ftp:
        return "FTP";
    case login_kind::telnet:
        return "Telnet";
    default:
        return strprintf("(Socket %d)", port);
    }
}

// An anonymous visitor's password is no secret: it tells who he says he is.
void log_visitor(const login_attempt& attempt, const std::string& connection, const std::string& address) {
    const std::string line = strprintf("%s %s by <anonymous>/<%s> @ %s %s\r\n%s\r\n", connection.c_str(),
                                       attempt.success ? "User login access" : "Login attempt",
                                       attempt.password, local_time_text(time_current_secs(), "%c").c_str(),
                                       utc_offset_text().c_str(), address.c_str());
    if (!append_to_log(VISITORS_FILE, OLDER_VISITORS_FILE, log_filesize, line)) {
        log_printf(LOG_ERROR, "USERACC: %s can't be written\n", VISITORS_FILE);
    }
}

// What a peer is refused again and again becomes one more line a minute: else it would push out all others.
class repeated_refusals {
  public:
    void start() {
        task.start("refusals", [this] { return tell(); });
    }

    // True: it is counted only.
    bool count(uint32_t peer, const std::string& what) {
        std::lock_guard guard(lock);
        const auto [known, is_new] = counts.try_emplace({counts.size() < MOST ? peer : 0, what}, 0);
        known->second += !is_new;
        task.run_within(MINUTE);
        return !is_new;
    }

  private:
    using refusal = std::pair<uint32_t, std::string>;
    static constexpr size_t MOST = 1000; // then those of new peers count together
    static constexpr std::chrono::minutes MINUTE{1};

    soon_task::duration tell() {
        std::map<refusal, int> told;
        {
            std::lock_guard guard(lock);
            std::erase_if(counts, [](const auto& entry) { return entry.second == 0; });
            told = counts;
            for (auto& [refused, count] : counts) {
                count = 0;
            }
        }
        for (const auto& [refused, count] : told) {
            seclog_printf("%d more of Foreign IP %s: %s", count, ip4_text(refused.first).c_str(),
                          refused.second.c_str());
        }
        return told.empty() ? soon_task::DONE : MINUTE;
    }

    std::mutex lock;
    std::map<refusal, int> counts;
    soon_task task;
};
repeated_refusals& repeated = *new repeated_refusals;

struct connection_lines {
    explicit connection_lines(int socket) {
        known = socket_peer(socket, peer) && socket_local(socket, own);
        address = "Foreign IP " + ip4_text(peer.address) + "\r\n";
        ports = strprintf("Socket no %d, myport %d, hisport %d\r\n", socket, own.port, peer.port);
    }

    ip_endpoint peer = {};
    ip_endpoint own = {};
    bool known;
    std::string address;
    std::string ports;
};

} // namespace

void access_log_init() {
    repeated.start();
}

void errlog_security_access(int socket, std::string object, const char* action) {
    std::ranges::replace_if(object, is_control, ' ');
    const connection_lines connection(socket);
    if (repeated.count(connection.peer.address, action)) {
        return;
    }
    seclog_printf("Attempt to access to %.60s, action %s\r\n", object.c_str(), action);
    seclog_printf("%s", connection.address.c_str());
    seclog_printf("%s", connection.ports.c_str());
    if (safe_get_log_connections() & LOG_SECURITY) {
        const std::string when = local_time_text(time_current_secs(), "%c") + " " + utc_offset_text();
        append_to_log(SECURITY_FILE, OLDER_SECURITY_FILE, log_filesize,
                      "Attempt to access to " + object + " at " + when + ", action " + action + "\r\n" +
                          connection.address + connection.ports + "\r\n");
    }
}

void access_log(const login_attempt& attempt) {
    const connection_lines socket(attempt.socket);
    const std::string address = socket.known ? socket.address + socket.ports : "";
    const std::string connection = connection_name(attempt, socket.own.port);
    if (!attempt.success && socket.known &&
        repeated.count(socket.peer.address, connection + " FAILED LOGIN")) {
        return;
    }
    const std::string line =
        strprintf(attempt.success ? "%s User [%s] logged in\r\n" : "%s FAILED LOGIN User: [%s]\r\n",
                  connection.c_str(), attempt.user);
    const bool visitor = attempt.kind == login_kind::ftp && std::strcmp(attempt.user, "anonymous") == 0;
    const uint32_t wanted = safe_get_log_connections();
    if (!attempt.success) {
        seclog_printf("%s%s", line.c_str(), address.c_str());
    }
    if (visitor && wanted & LOG_VISITORS) {
        log_visitor(attempt, connection, address);
    }
    if (!visitor && wanted & LOG_USERS) {
        write_whole_file("/tool/pipe/connect", line + address);
    }
}
