#include "websrv/valuecgi.h"

#include "base/escape.h"
#include "base/ip4.h"
#include "base/text.h"
#include "hub/cgi.h"
#include "hub/sysvarlist.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "unit/unitclock.h"

#include <algorithm>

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

std::string shown_value(const web_client& client, const std::string& name) {
    const sysvar* variable = find_sysvar(name);
    if (variable && variable->is_private() && !client.sees_all) {
        return "********";
    }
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

std::string list_values(const web_client& client, std::string_view names) {
    std::string text;
    while (!names.empty()) {
        const std::string name(names.substr(0, names.find(',')));
        names.remove_prefix(std::min(name.size() + 1, names.size()));
        text += without_markup(name) + "=" + shown_value(client, name) + "\r\n";
    }
    return text;
}

constexpr web_argument included[] = {{"variable", "basver$+sysver$"},
                                     {"type", "include"},
                                     {"varlist"},
                                     {"slaveip", "0.0.0.0"},
                                     {"slaveport", "80"}};
constexpr web_argument asked[] = {{"variable", "basver$+sysver$"},
                                  {"type", "http"},
                                  {"varlist"},
                                  {"slaveip", "0.0.0.0"},
                                  {"slaveport", "80"}};

int send_values(web_answer& to, std::string_view type, const std::string& text) {
    if (!to.client().has_version && str_icmp(type, "http") != 0) {
        to.without_head();
    }
    return to.html(text);
}

int system_var(web_answer& to, const web_query<included>& ask) {
    if (ask["variable"].empty()) {
        log_printf(LOG_DEBUG, "WEB_GETF: No name for system_var()\n");
        return 200;
    }
    return send_values(to, ask["type"], shown_value(to.client(), ask["variable"]));
}

int variable_cgi(web_answer& to, const web_query<asked>& ask) {
    const std::string& name = ask["variable"];
    const std::string& list = ask["varlist"];
    if (ask["slaveip"] != "0.0.0.0") {
        if (!to.client().sees_all) { // he would learn which units and ports are in the network
            return 403;
        }
        const std::string query =
            list.empty() ? "variable=" + link_encode(name) : "varlist=" + link_encode(list);
        return send_values(to, ask["type"],
                           remote_values(ask["slaveip"], int(ask.number("slaveport", 0, 0xFFFF)), query));
    }
    if (list.empty() && name.empty()) {
        log_printf(LOG_DEBUG, "WEB_GETF: No name for system_var()\n");
        return 200;
    }
    return send_values(to, ask["type"],
                       list.empty() ? shown_value(to.client(), name) : list_values(to.client(), list));
}

int get_put_ip(web_answer& to, const web_query<>&) {
    ip_endpoint local;
    return socket_local(to.socket, local) ? to.text(ip4_text(local.address)) : 200;
}

int get_client_ip(web_answer& to, const web_query<>&) {
    return to.text(ip4_text(to.client().address));
}

int display_time(web_answer& to, const web_query<>&) {
    return to.text(local_time_text(timerfn_seconds(), "Today's date and time: %A %d %B %Y %H:%M:%S"));
}

} // namespace

void valuecgi_init() {
    web_cgi_register("display_time.fn", display_time, cgi_effect::reads);
    web_cgi_register("get_ip.fn", get_put_ip, cgi_effect::reads);
    web_cgi_register("get_client_ip.fn", get_client_ip, cgi_effect::reads);
    web_cgi_register("sys_var.cgi", system_var, cgi_effect::reads);
    web_cgi_register("variable.cgi", variable_cgi, cgi_effect::reads);
}
