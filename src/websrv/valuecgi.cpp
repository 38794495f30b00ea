#include "websrv/valuecgi.h"

#include "base/escape.h"
#include "base/ip4.h"
#include "base/text.h"
#include "hub/sysvarlist.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "unit/unitclock.h"
#include "websrv/response.h"

#include <cstring>

namespace {

constexpr int REMOTE_TIME_MS = 10000;

// As a page may show it: a "<" begins no markup.
std::string without_markup(std::string_view value) {
    std::string text;
    for (const char c : value) {
        text += c == '<' ? "&lt;" : std::string(1, c);
    }
    return text;
}

std::string shown_value(const std::string& name) {
    std::string value;
    return echo_ssi_var(name.c_str(), value) == 0 ? without_markup(value) : "Undefined";
}

std::string remote_values(const std::string& host, int port, const std::string& query) {
    ip_endpoint unit{0, uint16_t(port)};
    const int socket = net_resolve(host.c_str(), unit.address) == resolve_status::found
                           ? socket_connect(unit, REMOTE_TIME_MS)
                           : -1;
    if (socket < 0) {
        return "Network error";
    }
    const std::string request = "GET /variable.cgi?" + query + " HTTP/1.0\r\n\r\n";
    std::string answer;
    char piece[4096];
    ssize_t size = socket_send(socket, request.data(), request.size());
    while (size > 0 && answer.size() < 1 << 20 &&
           (size = socket_receive(socket, piece, sizeof piece, REMOTE_TIME_MS)) > 0) {
        answer.append(piece, size_t(size));
    }
    socket_close(socket);
    const size_t end = answer.find("\r\n\r\n");
    const bool fine = answer.find(" 200 ") < answer.find("\r\n") && end != std::string::npos;
    return fine && end + 4 < answer.size() ? without_markup(answer.substr(end + 4)) : "No data";
}

std::string list_values(std::string_view names) {
    std::string text;
    while (!names.empty()) {
        const std::string name(names.substr(0, names.find(',')));
        names.remove_prefix(std::min(name.size() + 1, names.size()));
        text += name + "=" + shown_value(name) + "\r\n";
    }
    return text;
}

enum variable_argument { VARIABLE, TYPE, VARLIST, SLAVE_IP, SLAVE_PORT };

void send_values(int socket, const char* const* argv, const std::string& text) {
    const web_request_facts& request = web_current_request();
    if (request.expects_header && (request.has_version || str_icmp(argv[TYPE], "http") == 0)) {
        web_send_header(socket, 200, http_text_type("text/html").c_str(), int64_t(text.size()));
    }
    zq_write(socket, text);
}

void system_var(int socket, int, const char* const* argv) {
    if (!*argv[VARIABLE]) {
        log_printf(LOG_DEBUG, "WEB_GETF: No name for system_var()\n");
        return;
    }
    send_values(socket, argv, shown_value(argv[VARIABLE]));
}

void variable_cgi(int socket, int argc, const char* const* argv) {
    const std::string list = argv[VARLIST];
    if (std::strcmp(argv[SLAVE_IP], "0.0.0.0") != 0) {
        const std::string query =
            list.empty() ? "variable=" + link_encode(argv[VARIABLE]) : "varlist=" + link_encode(list);
        send_values(socket, argv, remote_values(argv[SLAVE_IP], std::atoi(argv[SLAVE_PORT]), query));
    } else if (!list.empty()) {
        send_values(socket, argv, list_values(list));
    } else {
        system_var(socket, argc, argv);
    }
}

void get_put_ip(int socket, int, const char* const*) {
    ip_endpoint local;
    if (socket_local(socket, local)) {
        zq_write(socket, ip4_text(local.address));
    }
}

void get_client_ip(int socket, int, const char* const*) {
    ip_endpoint peer;
    if (socket_peer(socket, peer)) {
        zq_write(socket, ip4_text(peer.address));
    }
}

void display_time(int socket, int, const char* const*) {
    zq_write(socket, local_time_text(timerfn_seconds(), "Today's date and time: %A %d %B %Y %H:%M:%S"));
}

} // namespace

void valuecgi_init() {
    static constexpr const char* none[] = {nullptr};
    static constexpr const char* variable_names[] = {"variable", "type",      "varlist",
                                                     "slaveip",  "slaveport", nullptr};
    static constexpr const char* include_defaults[] = {"basver$+sysver$", "include", "",
                                                       "0.0.0.0",         "80",      nullptr};
    static constexpr const char* http_defaults[] = {"basver$+sysver$", "http", "", "0.0.0.0", "80", nullptr};
    web_cgi_register("display_time.fn", display_time, none, none);
    web_cgi_register("get_ip.fn", get_put_ip, none, none);
    web_cgi_register("get_client_ip.fn", get_client_ip, none, none);
    web_cgi_register("sys_var.cgi", system_var, variable_names, include_defaults);
    web_cgi_register("variable.cgi", variable_cgi, variable_names, http_defaults);
}
