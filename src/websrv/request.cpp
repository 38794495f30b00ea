#include "websrv/request.h"

#include "base/escape.h"
#include "base/files.h"
#include "base/format.h"
#include "base/ip4.h"
#include "base/path.h"
#include "base/text.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "logs/userlog.h"
#include "net/daemon.h"
#include "net/push.h"
#include "net/response.h"
#include "net/socket.h"
#include "net/zqsock.h"
#include "os/log.h"
#include "recording/recordtrouble.h"
#include "unit/eventlog.h"
#include "websrv/accesslog.h"
#include "websrv/accounts.h"
#include "websrv/activitycgi.h"
#include "websrv/cgicall.h"
#include "websrv/eventcgi.h"
#include "websrv/guessing.h"
#include "websrv/httprequest.h"
#include "websrv/https.h"
#include "websrv/lateanswer.h"
#include "websrv/logcgi.h"
#include "websrv/mcicgi.h"
#include "websrv/nonce.h"
#include "websrv/origin.h"
#include "websrv/provision.h"
#include "websrv/remotedebug.h"
#include "websrv/shutdown.h"
#include "websrv/sqlitecgi.h"
#include "websrv/textcgi.h"
#include "websrv/valuecgi.h"
#include "websrv/webfile.h"
#include "websrv/webrealm.h"

#include <algorithm>

namespace {

constexpr size_t LARGEST_FORM = 1 << 20;
constexpr size_t LOG_PIECE = 100;
constexpr uint32_t LOOPBACK = 0x7F000001;

constexpr const char* ACCOUNTS_LOST =
    "The user accounts can't be read: nobody can log in. Whoever is at the unit's serial console can enter "
    "FACTORY there, then RESET. After that the unit is open, and takes new accounts.";

sv_mask local_live_cams;
sv_mask local_replay_cams;

// A request on its way: the target split once, its path decoded, its query as it came.
struct web_call {
    daemon_connection& connection;
    const http_request& request;
    std::string path{}; // without the leading slash
    std::string query{};
    bool has_query = false;
    std::string extension{};
    const cgi_row* function = nullptr;
    web_client client{};

    int socket() const { return connection.socket; }
    bool is_form() const { return (extension == "frm" || extension == "var") && has_query; }
    bool is_function() const { return extension == "cgi" || (extension == "asf" && function); }
};

// Commands and keys never reach the log.
bool secret_submission(const http_request& request) {
    const std::string target = str_copy_lower(http_url_decode(request.target));
    return target.find("mci.cgi") != std::string::npos || target.find("hmac_set.cgi") != std::string::npos;
}

void log_request(const http_request& request) {
    if (secret_submission(request)) {
        log_printf(LOG_DEBUG, "W_SERVER: suppressed CGI submission\n");
        return;
    }
    const size_t mark = std::min(request.target.find('?'), request.target.size());
    const std::string path = http_url_decode(std::string_view(request.target).substr(0, mark));
    std::string line = request.method + " " + request.target.substr(0, mark);
    if (mark < request.target.size()) {
        line += "?" + without_secrets(std::string_view(request.target).substr(mark + 1),
                                      web_cgi_find(path_file_part(path)));
    }
    for (size_t start = 0; start < line.size(); start += LOG_PIECE) {
        log_printf(LOG_DEBUG, "W_SERVER: %.100s\n", line.c_str() + start);
    }
}

void security_entry(const web_call& call, const char* text) {
    errlog_security_access(call.socket(), call.path, text);
}

bool wants_pages(const http_request& request) {
    return request.accept.find("text/html") != std::string::npos;
}

const char* usual_reason(int status) {
    switch (status) {
    case 400:
        return "The unit doesn't understand this request.";
    case 403:
        return "Your account may not do this.";
    case 503:
        return "The unit can't do this now. Try again in a moment.";
    default:
        return "The unit can't do this.";
    }
}

// A program gets the status alone or the reason; who looks at pages gets one that says why.
void send_refusal(const web_call& call, int status, const char* reason = nullptr) {
    web_answer to(call.socket(), call.client);
    if (wants_pages(call.request) && status >= 400) {
        reason = reason ? reason : usual_reason(status);
        to.html(message_page("Not possible", reason, "/", "Back to the cameras"), status);
    } else if (reason) {
        to.text(std::string(reason) + "\r\n", status);
    } else {
        to.complete(status);
    }
}

void refuse(const web_call& call, int status, const char* entry, const char* reason = nullptr) {
    security_entry(call, entry);
    send_refusal(call, status, reason);
}

// For who has come by a name that isn't the unit's
void send_to_address(const web_call& call) {
    ip_endpoint local;
    socket_local(call.socket(), local);
    const bool encrypted = sock_ssl(call.socket()) != nullptr;
    const uint16_t port = socket_host_port(call.socket());
    const std::string address = (encrypted ? "https://" : "http://") + ip4_text(local.address) +
                                (port == (encrypted ? 443 : 80) ? "" : ":" + std::to_string(port)) + "/";
    const std::string reason =
        "While nobody has an account, the unit answers only under its address: " + address;
    security_entry(call, "GET under a foreign name");
    web_answer to(call.socket(), call.client);
    if (wants_pages(call.request)) {
        to.html(message_page("This is not the unit's name", reason.c_str(), address, "Go there"), 403);
    } else {
        to.text(reason + "\r\n", 403);
    }
}

bool forbidden_path(std::string path) {
    std::ranges::replace(path, '\\', '/');
    path = "/" + str_copy_upper(path) + " ";
    return path.find("/ETC/") != std::string::npos || path.find("/ETC ") != std::string::npos;
}

auth_request credentials_of(const web_call& call) {
    auth_request auth{call.connection.peer.address, call.request.method, call.request.target};
    const std::string_view field = call.request.authorization;
    if (str_nicmp(field, "Basic ", 6) == 0) {
        auth.scheme = auth_scheme::basic;
        auth.credentials = field.substr(6);
    } else if (str_nicmp(field, "Digest ", 7) == 0) {
        auth.scheme = auth_scheme::digest;
        auth.credentials = field.substr(7);
    } else if (!field.empty()) {
        log_printf(LOG_DEBUG, "WEBPROC: Unsupported authorisation method\n");
    }
    return auth;
}

void send_challenge(const web_call& call, const realm_answer& realm, bool late) {
    std::string page = "<HTML><TITLE>Error</TITLE><BODY><H1>\r\n\r\n"
                       "Your username and/or password are invalid.\r\n\r\n</H1></BODY></HTML>\r\n";
    if (wants_pages(call.request)) {
        page = message_page("Not logged in", "Your username and/or password are invalid.",
                            link_encode("/" + call.path), "Try again");
    }
    std::string challenge = strprintf("Basic realm=\"%s\"", realm.realm->name.c_str());
    if (realm.auth.type == AUTH_DIGEST) {
        challenge =
            strprintf("Digest realm=\"%s\", nonce=\"%s\", algorithm=MD5, domain=\"%s\", qop=\"auth\"%s",
                      realm.realm->name.c_str(), nonce_issue(call.connection.peer.address).c_str(),
                      link_encode("/" + call.path).c_str(), realm.auth.stale ? ", stale=true" : "");
    }
    const std::string answer =
        strprintf("HTTP/1.0 401  Unauthorized access\r\nWWW-Authenticate: %s\r\n"
                  "Server: KWV-Web\r\nContent-Type: text/html\r\nContent-Length: %d\r\n\r\n",
                  challenge.c_str(), int(page.size())) +
        page;
    if (late) {
        answer_late(call.connection, answer);
    } else {
        zq_write(call.socket(), answer);
    }
}

void show_local_cameras(const web_call& call, camera_use use, uint64_t cameras) {
    if (call.connection.peer.address != LOOPBACK || use == camera_use::none) {
        return;
    }
    (use == camera_use::live ? local_live_cams : local_replay_cams) = mask64(cameras);
    sysvar_changed(use == camera_use::live ? "loc_live_cams" : "loc_replay_cams");
}

// Without folder and prefix: the same for every way to call it
std::string function_name(const web_call& call) {
    const std::string name = call.function ? call.function->name : path_file_part(call.path);
    return name.starts_with("zq_") ? name.substr(3) : name;
}

// Whoever comes back from here may have what he asks for, cut down to his cameras.
bool authorise(web_call& call) {
    const bool function = call.is_function();
    const std::string object = function || call.is_form() ? function_name(call) : web_object_name(call.path);
    const std::string whole = object + (call.has_query ? "?" + http_url_decode(call.query) : "");
    const realm_answer realm = web_realm_best({object, whole, function}, credentials_of(call));
    if (realm.auth.result == auth_result::unauthorised) {
        const bool guessed = !call.request.authorization.empty() && !realm.auth.stale;
        if (guessed) {
            security_entry(call, "GET Authentication fail");
        }
        send_challenge(call, realm, guessed && guess_was_wrong(call.connection.peer.address));
        return false;
    }
    const camera_use use = function ? camera_use_of(object) : camera_use::none;
    if (realm.auth.result != auth_result::forbidden) {
        const web_realm* limits = realm.realm;
        call.client.realm = limits ? limits->name : "";
        call.client.user = realm.auth.user;
        call.client.sees_all = realm.auth.sees_all;
        call.client.live_cameras = mask64(realm.auth.live_cams & (limits ? limits->live_cams : ALL_CAMERAS));
        call.client.replay_cameras =
            mask64(realm.auth.replay_cams & (limits ? limits->replay_cams : ALL_CAMERAS));
        const uint64_t allowed =
            (use == camera_use::replay ? call.client.replay_cameras : call.client.live_cameras).bits();
        show_local_cameras(call, use, allowed);
        if (web_realm_limit_cams(call.query, use, allowed) != 0 || allowed == ALL_CAMERAS) {
            return true;
        }
    }
    refuse(call, 403, "GET Authentication forbidden",
           login_required(login_kind::web) == login_state::unreadable ? ACCOUNTS_LOST : nullptr);
    return false;
}

void tell_user_log(const web_call& call) {
    const std::string name = function_name(call);
    const std::string query = without_secrets(call.query, call.function);
    const std::string peer = ip4_text(call.connection.peer.address);
    const cgi_log_request request = {peer.c_str(), call.client.user.c_str(), name, query};
    if (call.is_form()) {
        user_log_form(request);
    } else {
        user_log_cgi_request(request);
    }
}

// Pages come from the card, which holds the settings and accounts as well.
bool is_card_missing() {
    sys::file_status status;
    return sys::stat(web_root().c_str(), &status) != 0;
}

int tell_missing_card(web_answer& to, const web_call& call) {
    if (!wants_pages(call.request)) {
        return 503;
    }
    const char* text =
        record_trouble().empty() ? "Put it in again. Recording goes on meanwhile." : "Put it in again.";
    return to.html(message_page("The memory card is missing", text, "/", "Try again"), 503);
}

int answer(web_answer& to, const web_call& call) {
    acting_user = call.client.user;
    if (call.is_function() && !call.function) {
        log_printf(LOG_DEBUG, "WEBPROC: CGI function <%s> not found\n", call.path.c_str());
        security_entry(call, "CGI does not exist");
        return 404;
    }
    if (call.is_function()) {
        tell_user_log(call);
        return cgi_call(to, *call.function, call.query);
    }
    if (call.is_form()) {
        if (call.client.sees_all) { // nobody else changes settings
            tell_user_log(call);
        }
        return cgi_dispatch(to, call.path, call.query);
    }
    const int status = execute_get_command(to, call.path, call.request);
    if (status >= 400 && is_card_missing()) {
        return tell_missing_card(to, call);
    }
    if (status == 403 || status == 404) {
        security_entry(call, status == 403 ? "GET forbidden access" : "GET file does not exist");
    }
    if (status == 404 && wants_pages(call.request)) {
        web_send_missing(to);
    }
    return status;
}

constexpr web_argument MONITOR_PLACE[] = {{"opchan"}}; // shows the same pictures there

cgi_effect effect_of(const web_call& call) {
    if (!call.is_function() || !call.function) {
        return call.is_form() ? cgi_effect::changes : cgi_effect::shows;
    }
    const bool on_monitor = web_values(MONITOR_PLACE, str_split(call.query, "&")).given[0];
    return on_monitor ? std::max(call.function->effect, cgi_effect::reads) : call.function->effect;
}

// False for a target that no client sends
bool take_apart(web_call& call, const std::string& target) {
    if (!target.starts_with('/')) {
        return false;
    }
    const size_t mark = std::min(target.find('?'), target.size());
    call.has_query = mark < target.size();
    call.query = target.substr(std::min(mark + 1, target.size()));
    call.path = http_url_decode(std::string_view(target).substr(1, mark - 1));
    call.path.erase(0, call.path.find_first_not_of('/'));
    if (call.path.empty()) {
        call.path = safe_mode() == SAFE_MODE_USER_UPGRADE ? "upgrade.shtml" : "index.html";
    }
    call.extension = str_copy_lower(path_extension(call.path));
    call.function = web_cgi_find(path_file_part(call.path));
    return std::ranges::none_of(call.path, is_control);
}

// Without the card there are no pages, and a bookmark leads to any of them.
bool is_replaced_by_safe_mode(const web_call& call) {
    const bool is_normal = safe_mode() == SAFE_MODE_OFF || safe_mode() == SAFE_MODE_USER_UPGRADE;
    const bool has_no_pages = safe_mode() == SAFE_MODE_DISK_ERROR && call.extension == "html";
    return has_no_pages || (!is_normal && call.path == "index.html");
}

void process_get_command(daemon_connection& connection, const http_request& request,
                         const std::string& target) {
    web_call call{connection, request};
    call.client.address = connection.peer.address;
    call.client.has_version = request.has_version;
    call.client.takes_gzip = request.accept_encoding.find("gzip") != std::string::npos;
    call.client.wants_bytes = request.accept == "application/octet-stream";
    call.client.wants_line = request.user_agent.starts_with("VLC/");
    web_answer to(connection.socket, call.client);
    if (!take_apart(call, target)) {
        return refuse(call, 400, "GET malformed request");
    }
    if (login_required(login_kind::web) == login_state::open && !asked_by_own_name(request)) {
        return send_to_address(call);
    }
    if (is_replaced_by_safe_mode(call)) {
        return web_send_safe_mode(to);
    }
    if (forbidden_path(call.path)) {
        return refuse(call, 403, "GET forbidden access");
    }
    if (const char* reason = foreign_request(request, effect_of(call))) {
        return refuse(call, 403, "GET from another site", reason);
    }
    if (!authorise(call)) {
        return;
    }
    if (effect_of(call) == cgi_effect::changes && user_log_holds_up(call.client.user)) {
        return send_refusal(call, 503, HELD_UP);
    }
    if (const int status = answer(to, call); status == 200 || to.has_begun()) {
        to.complete(status);
    } else {
        send_refusal(call, status);
    }
}

// A form's body is the rest of its request: "/name.frm?" and "a=1&b=2".
std::string with_body(const std::string& target, std::string_view body) {
    const bool query_begun = target.find('?') != std::string::npos;
    if (body.starts_with('?')) {
        body.remove_prefix(1);
    }
    const char* between = !query_begun ? "?" : target.ends_with('?') || target.ends_with('&') ? "" : "&";
    return target + between + std::string(body);
}

void execute_post_function(daemon_connection& connection, http_request& request) {
    log_printf(LOG_DEBUG, "W_SERVER: process POST command\n");
    if (!http_read_body(connection, request, LARGEST_FORM)) {
        log_printf(LOG_DEBUG, "Webproc: EPF - Expected %d bytes, received %d\n", int(request.content_length),
                   int(request.body.size()));
        http_send_response_code(connection.socket, 400);
        return;
    }
    process_get_command(connection, request, with_body(request.target, request.body));
}

void serve(daemon_connection& connection, http_request& request) {
    log_request(request);
    if (!request.transfer_encoding.empty()) {
        http_send_response_code(connection.socket, 501);
        request.content_length = INT64_MAX;
    } else if (request.method == "GET") {
        process_get_command(connection, request, request.target);
    } else if (request.method == "POST") {
        execute_post_function(connection, request);
    } else if (request.method == "PUT") {
        log_printf(LOG_DEBUG, "W_SERVER: process PUT command: not authorised\n");
    } else {
        log_printf(LOG_DEBUG, "W_SERVER: illegal command\n");
        log_printf(LOG_DEBUG, "W_SERVER: Foreign IP %s\n", ip4_text(connection.peer.address).c_str());
        http_send_response_code(connection.socket, 501);
    }
}

} // namespace

void web_connection(daemon_connection& connection) {
    http_request request;
    switch (http_read_request(connection, request)) {
    case read_result::nothing:
        return;
    case read_result::malformed:
        http_send_response_code(connection.socket, 400);
        request.content_length = INT64_MAX;
        break;
    case read_result::complete:
        serve(connection, request);
    }
    if (connection.socket >= 0) {
        http_end_input(connection, request);
    }
}

void webserver_sysvars_init() {
    create_sysvars<SV_NETWORK>({
        {"loc_live_cams", local_live_cams, SV_NO_STORE | SV_READ_ONLY},
        {"loc_replay_cams", local_replay_cams, SV_NO_STORE | SV_READ_ONLY},
    });
    daemon_sysvars_init();
    push_sysvars_init();
    webfile_sysvars_init();
    web_realm_sysvars_init();
    https_sysvars_init();
}

void webserver_init() {
    late_answers_init();
    web_provision();
    accounts_init();
    web_realm_read((safe_mode() == SAFE_MODE_USER_UPGRADE ? "/appdrive" : web_root()) + "/etc/secwebuser");
    usercgi_init();
    activity_cgi_init();
    event_cgis_init();
    text_cgi_init();
    log_cgis_init();
    mci_cgi_init();
    sqlite_cgi_init();
    valuecgi_init();
    shutdown_page_init();
    remote_debug_init();
    daemon_serve("www", web_connection);
    https_init();
}
