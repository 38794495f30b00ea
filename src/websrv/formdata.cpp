#include "websrv/formdata.h"

#include "board/process.h"
#include "fs/wholefile.h"
#include "net/encode.h"
#include "net/socket.h"
#include "net/zqsock.h"
#include "platform/config.h"
#include "platform/eventlog.h"
#include "platform/files.h"
#include "platform/format.h"
#include "platform/hooks.h"
#include "platform/ip4.h"
#include "platform/log.h"
#include "platform/os.h"
#include "platform/path.h"
#include "platform/restart.h"
#include "platform/rtcvar.h"
#include "platform/sysvarlist.h"
#include "platform/text.h"
#include "platform/timerfn.h"
#include "platform/unitclock.h"
#include "sysvars/formfile.h"
#include "websrv/response.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstring>

namespace {

constexpr const char* FORMS = "/appdrive/frm_data/";
constexpr const char* OWN_FORMS[] = {"safevars", "master", "default", "zq_boot_ver", "web_ver", "pc_app_ver"};
constexpr int REMOTE_TIME_MS = 10000;

struct setting {
    std::string name;
    std::string value;
};

struct submitted_form {
    std::vector<setting> settings;
    std::string response; // the page to go on with
    bool keep = true;
};

submitted_form read_pieces(const std::vector<std::string>& pieces) {
    submitted_form form;
    for (const std::string& piece : pieces) {
        const size_t equals = std::min(piece.find('='), piece.size());
        const std::string name = piece.substr(0, equals);
        const std::string value = piece.substr(std::min(equals + 1, piece.size()));
        if (str_icmp(name, "RESPONSE") == 0) {
            form.response = value;
        } else if (str_icmp(name, "NOCACHE") == 0) {
            form.keep = false;
        } else if (!name.empty()) {
            form.settings.push_back({name, value});
        }
    }
    return form;
}

bool plain_form_name(std::string_view name) {
    return !name.empty() && name.size() <= 64 && name[0] != '.' && std::ranges::all_of(name, [](char c) {
        return std::isalnum(uint8_t(c)) || std::strchr("_-. ", c);
    }) && std::ranges::none_of(OWN_FORMS, [&](const char* own) { return str_icmp(name, own) == 0; });
}

// The form reader decodes values: what it would take apart is written as %XX.
std::string form_text(const std::vector<setting>& settings) {
    std::string text;
    for (const setting& row : settings) {
        text += row.name + "=";
        for (const char c : row.value) {
            text += c == '%' || c == '+' || c == '\r' || c == '\n' ? strprintf("%%%02X", uint8_t(c))
                                                                   : std::string(1, c);
        }
        text += "\r\n";
    }
    return text;
}

bool write_form(const std::string& name, const std::string& text) {
    const std::string path = FORMS + name + ".sfm";
    sys::mkdir("/appdrive/frm_data");
    return write_whole_file(path.c_str(), text);
}

// Forms also send their buttons: a name that is no variable is passed over.
std::string apply(const std::vector<setting>& settings) {
    std::string refused;
    for (const setting& row : settings) {
        if (!find_sysvar(row.name)) {
            log_printf(LOG_DEBUG, "WEB_GETF: %s is no variable\n", row.name.c_str());
        } else if (set_sysvar(row.name.c_str(), row.value.c_str()) != 0) {
            refused += (refused.empty() ? "" : ", ") + row.name;
        }
    }
    return refused;
}

void go_on_with(int socket, std::string page) {
    page.erase(0, std::min(page.find_first_not_of("/\\"), page.size()));
    const std::string text =
        strprintf("<HTML><HEAD><META HTTP-EQUIV=REFRESH CONTENT=\"0;URL=/%s\"></HEAD></HTML>\r\n",
                  html_encode(page).c_str());
    web_send_header(socket, 200, "text/html", int64_t(text.size()));
    zq_write(socket, text);
}

void send_text(int socket, int status, const std::string& text) {
    web_send_header(socket, status, http_text_type("text/plain").c_str(), int64_t(text.size()));
    zq_write(socket, text);
}

// A value as a page may show it: a "<" begins no markup.
std::string shown_value(const std::string& name) {
    std::string value;
    if (echo_ssi_var(name.c_str(), value) != 0) {
        return "Undefined";
    }
    std::string text;
    for (const char c : value) {
        text += c == '<' ? "&lt;" : std::string(1, c);
    }
    return text;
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
    return fine && end + 4 < answer.size() ? answer.substr(end + 4) : "No data";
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
            list.empty() ? std::string("variable=") + argv[VARIABLE] : "varlist=" + list;
        send_values(socket, argv,
                    remote_values(argv[SLAVE_IP], std::atoi(argv[SLAVE_PORT]), link_encode(query)));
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

void restore_defaults(int socket, const std::string& form) {
    zq_write(socket, "</tr><tr><td>Restoring factory defaults\n</td></tr>");
    factory_hooks_run();
    if (str_icmp(form, "default.sfm") == 0 || !plain_form_name(form)) {
        return;
    }
    log_printf(LOG_DEBUG, "WEB_GETF: switch from default.sfm to %s\n", form.c_str());
    std::string text;
    if (read_form_file((FORMS + form + ".sfm").c_str(), text) == 0 && write_form("default", text)) {
        log_printf(LOG_DEBUG, "WEB_GETF: successfully switched to new default: %s\n", form.c_str());
    } else {
        log_printf(LOG_ERROR, "WEB_GETF: failed to switch to new default: %s\n", form.c_str());
    }
}

void web_shutdown(int socket, int, const char* const* argv) {
    log_printf(LOG_DEBUG, "Web Shutdown CGI submitted - restart => '%s' restore = '%s' sfmfile = '%s'\n",
               argv[0], argv[1], argv[2]);
    const bool stays_off = str_icmp(argv[0], "true") == 0;
    if (web_current_request().expects_header) {
        web_send_header(socket, 200, "text/html");
        zq_write(socket, "<html><body><div><center><table><tr>");
    }
    if (str_icmp(argv[1], "true") == 0) {
        restore_defaults(socket, argv[2]);
    }
    rtcvar_clear_reboot_count();
    zq_write(socket, "</tr><tr><td>Shutting down video recording.....\n</td></tr>");
    const int32_t down = 0;
    system_up_state_update(&down);
    const char* unit = config.product_name.c_str();
    zq_printf(socket,
              "<tr><td>Flushing data to drives....\n</td></tr>"
              "<tr><td>It is safe to shut down your %s when the HDD light turns off\n</td></tr>"
              "<tr><td></td></tr>",
              unit);
    if (!stays_off) {
        zq_printf(
            socket,
            "<tr><td>The %s will restart automatically in 30 seconds if the power is not removed\n</td></tr>",
            unit);
    }
    zq_write(socket, "</table></center></div></body></html>");
    zq_is_connected(socket); // sends what is still collected
    host_socket_shutdown(socket, false);
    stop_hooks_run();
    sys::sync();
    if (stays_off) {
        board_halt();
    }
    OS_THREAD_SLEEP(30 * OS_TICKS_PER_SECOND());
    system_restart(RESTART_BY_USER);
}

} // namespace

void log_form_data(int socket, const std::string& path, const std::vector<std::string>& pieces) {
    std::string name = path_file_part(path);
    name.resize(std::min(name.rfind('.'), name.size()));
    if (!plain_form_name(name)) {
        http_send_response_code(socket, 403);
        return;
    }
    const submitted_form form = read_pieces(pieces);
    const std::string refused = apply(form.settings);
    if (!refused.empty()) {
        send_text(socket, 400, "Not changed: " + refused + "\r\n");
    } else if (form.keep && !write_form(name, form_text(form.settings))) {
        send_text(socket, 503, "The settings are in force, but the form could not be kept\r\n");
    } else if (!form.response.empty()) {
        go_on_with(socket, form.response);
    }
}

void formcgi_init() {
    static constexpr const char* none[] = {nullptr};
    static constexpr const char* variable_names[] = {"variable", "type",      "varlist",
                                                     "slaveip",  "slaveport", nullptr};
    static constexpr const char* include_defaults[] = {"basver$+sysver$", "include", "",
                                                       "0.0.0.0",         "80",      nullptr};
    static constexpr const char* http_defaults[] = {"basver$+sysver$", "http", "", "0.0.0.0", "80", nullptr};
    static constexpr const char* shutdown_names[] = {"restart", "restore", "sfmfile", nullptr};
    static constexpr const char* shutdown_defaults[] = {"false", "false", "default.sfm", nullptr};
    web_cgi_register("display_time.fn", display_time, none, none);
    web_cgi_register("get_ip.fn", get_put_ip, none, none);
    web_cgi_register("get_client_ip.fn", get_client_ip, none, none);
    web_cgi_register("sys_var.cgi", system_var, variable_names, include_defaults);
    web_cgi_register("variable.cgi", variable_cgi, variable_names, http_defaults);
    web_cgi_register("shutdown.cgi", web_shutdown, shutdown_names, shutdown_defaults);
}
