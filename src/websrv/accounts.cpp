#include "websrv/accounts.h"

#include "base/encode.h"
#include "base/text.h"
#include "hub/sysvar.h"
#include "hub/userlog.h"
#include "logs/userlog.h"
#include "net/listener.h"
#include "net/socket.h"
#include "os/log.h"
#include "unit/records.h"
#include "video/cameras.h"
#include "websrv/accesslog.h"
#include "websrv/guessing.h"
#include "websrv/nonce.h"

#include <algorithm>
#include <array>
#include <map>
#include <openssl/crypto.h>
#include <span>

namespace {

constexpr size_t MAX_BASIC = 128;
constexpr uint32_t LOOPBACK = 0x7F000001;

constexpr const char* ftp_realms[] = {"Admin FTP", "Video FTP", "FTP"};
constexpr const char* telnet_realms[] = {"Telnet"};
constexpr const char* serial_realms[] = {"Serial"};
constexpr const char* web_realms[] = {"Web"};

std::span<const char* const> realms_of(login_kind kind) {
    switch (kind) {
    case login_kind::ftp:
        return ftp_realms;
    case login_kind::serial:
        return serial_realms;
    case login_kind::web:
        return web_realms;
    default:
        return telnet_realms;
    }
}

bool has_realm(login_kind kind, std::string_view realm) {
    return std::ranges::any_of(realms_of(kind),
                               [realm](const char* name) { return equal_without_case(name, realm); });
}

// Until somebody gets an account. False when there are some.
bool let_in_without_account(login_kind kind, bool any_users) {
    if (!any_users) {
        listener_note_login(realms_of(kind).front(), "");
    }
    return !any_users;
}

bool same_secret(std::string_view a, std::string_view b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

const user_account* check_plain(user_realm& realm, std::string_view name, std::string_view password) {
    const user_account* user = realm.find(name);
    return user && same_secret(str_copy_lower(user->password), password_hash(realm, *user, password))
               ? user
               : nullptr;
}

const user_account* check_basic(user_realm& realm, std::string_view credentials) {
    std::string text;
    if (credentials.size() > MAX_BASIC || !base64_decode(credentials, text)) {
        log_printf(LOG_ERROR, "USERACC: Base64 auth too long or damaged (length=%d) for realm %s\n",
                   int(credentials.size()), realm.name.c_str());
        return nullptr;
    }
    const size_t mark = text.find(':');
    return mark == std::string::npos
               ? nullptr
               : check_plain(realm, text.substr(0, mark), std::string_view(text).substr(mark + 1));
}

// name=value or name="value" pairs between commas
std::map<std::string, std::string, std::less<>> parse_digest(std::string_view text) {
    std::map<std::string, std::string, std::less<>> fields;
    while (!text.empty()) {
        text.remove_prefix(std::min(text.find_first_not_of(" \t,"), text.size()));
        const size_t equals = text.find('=');
        if (equals == std::string_view::npos) {
            break;
        }
        const std::string name(text.substr(0, equals));
        text.remove_prefix(equals + 1);
        std::string value;
        size_t i = 0;
        if (text.starts_with('"')) {
            for (i = 1; i < text.size() && text[i] != '"'; ++i) {
                i += text[i] == '\\' && i + 1 < text.size();
                value += text[i];
            }
            if (i == text.size()) {
                break; // never closed
            }
        } else {
            i = std::min(text.find_first_of(", \t"), text.size());
            value = text.substr(0, i);
        }
        text.remove_prefix(std::min(text.find(',', i), text.size()));
        fields[name] = value;
    }
    return fields;
}

std::string_view without_slash(std::string_view path) {
    return path.starts_with('/') ? path.substr(1) : path;
}

const user_account* check_digest(user_realm& realm, const auth_request& request, bool& stale,
                                 std::string& name) {
    auto fields = parse_digest(request.credentials);
    name = fields["username"];
    const user_account* user = realm.find(name);
    if (!user || without_slash(fields["uri"]) != without_slash(request.target)) {
        return nullptr;
    }
    const std::string& nonce = fields["nonce"];
    const std::string second = md5_hex(std::string(request.method) + ":" + fields["uri"]);
    std::string text = str_copy_lower(user->password) + ":" + nonce + ":";
    if (!fields["qop"].empty()) {
        text += fields["nc"] + ":" + fields["cnonce"] + ":" + fields["qop"] + ":";
    }
    if (!same_secret(str_copy_lower(fields["response"]), md5_hex(text + second))) {
        return nullptr;
    }
    const nonce_state state = nonce_check(nonce, request.peer);
    stale = state == nonce_state::stale;
    return state == nonce_state::good ? user : nullptr;
}

// The unit's own browser
void tell_local_login(const user_realm& realm, const std::string& name, bool success) {
    user_log_local_login(success ? name.c_str() : nullptr, realm.name.c_str());
    if (!success) {
        user_log(user_log_category::system, "", "Local login authentication failed '%s':'%s'", name.c_str(),
                 realm.name.c_str());
    }
}

const user_account* check_credentials(user_realm& realm, const auth_request& request, bool& stale) {
    if (realm.salted()) {
        return request.scheme == auth_scheme::basic ? check_basic(realm, request.credentials) : nullptr;
    }
    if (request.scheme != auth_scheme::digest) {
        return nullptr;
    }
    std::string name;
    const user_account* user = check_digest(realm, request, stale, name);
    if (request.peer == LOOPBACK && !stale) {
        tell_local_login(realm, name, user);
    }
    return user;
}

bool connection_allowed(const user_realm& realm, uint32_t peer) {
    switch (realm.connection_type) {
    case CONNECT_NETWORK:
        return peer != LOOPBACK;
    case CONNECT_LOCAL:
        return peer == LOOPBACK;
    default:
        return true;
    }
}

login_state state_of(login_kind kind) {
    std::lock_guard guard(user_sem);
    if (!user_store_readable()) {
        // Whoever holds the serial line could as well take the drive out, and somebody must put it right.
        return kind == login_kind::serial ? login_state::open : login_state::unreadable;
    }
    const bool any = std::ranges::any_of(realms_of(kind), [](const char* name) {
        const user_realm* realm = find_user_realm(name);
        return realm && !realm->users.empty();
    });
    return any ? login_state::asks : login_state::open;
}

void record(const login_attempt& attempt) {
    access_log(attempt);
    ip_endpoint peer;
    if (!attempt.success && socket_peer(attempt.socket, peer) && guess_was_wrong(peer.address)) {
        socket_wait(attempt.socket, SOCKET_GONE, REFUSAL_DELAY_MS);
    }
}

// Among many guesses from one address a right one doesn't count.
bool counts(int socket, std::string_view user) {
    ip_endpoint peer;
    return !socket_peer(socket, peer) || guess_was_right(peer.address, std::string(user));
}

constexpr login_provider provider = {
    state_of,
    [](login_kind kind, const char* user) { return validate_username(kind, user); },
    [](login_kind kind, const char* user, const char* password, int socket) {
        std::string realm;
        return validate_user(kind, user, password, socket, realm);
    },
    record,
};

} // namespace

bool accounts_exist() {
    std::lock_guard guard(user_sem);
    return !user_store_readable() || any_users();
}

std::string_view entrance_of(std::string_view realm) {
    return has_realm(login_kind::ftp, realm) ? ftp_realms[0] : realm;
}

bool is_for_pages(std::string_view realm) {
    return !has_realm(login_kind::ftp, realm) && !has_realm(login_kind::telnet, realm) &&
           !has_realm(login_kind::serial, realm);
}

auth_answer check_auth(std::string_view name, const auth_request& request) {
    std::lock_guard guard(user_sem);
    auth_answer answer;
    user_realm* realm = find_user_realm(name);
    if (!user_store_readable()) {
        answer.result = auth_result::forbidden;
        answer.type = AUTH_FORBIDDEN;
        return answer;
    }
    if (!realm) {
        log_printf(LOG_DEBUG, "USERACC: check_auth, unable to find realm >%s<\n", std::string(name).c_str());
        answer.result = auth_result::unknown_realm;
        return answer;
    }
    answer.type = realm->auth_type;
    if (!connection_allowed(*realm, request.peer)) {
        answer.result = auth_result::forbidden;
        answer.wrong_place = true;
        return answer;
    }
    if (realm->auth_type == AUTH_FORBIDDEN) {
        answer.result = auth_result::forbidden;
        return answer;
    }
    if (realm->users.empty() || realm->auth_type < 0 || realm->auth_type > AUTH_DIGEST) {
        listener_note_login(realm->name, "");
        return answer;
    }
    const user_account* user = check_credentials(*realm, request, answer.stale);
    if (!user || !guess_was_right(request.peer, user->name)) {
        answer.result = auth_result::unauthorised;
        return answer;
    }
    listener_note_login(realm->name, user->name);
    answer.user = user->name;
    answer.live_cams = user->live_cams;
    answer.replay_cams = user->replay_cams;
    answer.sees_all = realm->sees_all(*user, safe_get_cam_mask().bits());
    return answer;
}

bool validate_username(login_kind kind, std::string_view user) {
    std::lock_guard guard(user_sem);
    bool any_users = !user_store_readable();
    for (const char* name : realms_of(kind)) {
        if (user_realm* realm = find_user_realm(name)) {
            if (realm->find(user)) {
                listener_note_login(realm->name, std::string(user)); // a key may do instead of a password
                return true;
            }
            any_users |= !realm->users.empty();
        }
    }
    return let_in_without_account(kind, any_users);
}

bool validate_user(login_kind kind, std::string_view user, std::string_view password, int socket,
                   std::string& accepting) {
    std::lock_guard guard(user_sem);
    const bool anonymous = kind == login_kind::ftp && user == "anonymous";
    bool any_users = !user_store_readable();
    accepting.clear();
    for (const char* name : realms_of(kind)) {
        user_realm* realm = find_user_realm(name);
        if (!realm || realm->users.empty()) {
            continue;
        }
        any_users = true;
        if (anonymous ? realm->find(user) && password != "anonymous"
                      : check_plain(*realm, user, password) != nullptr) {
            accepting = counts(socket, user) ? realm->name : "";
            listener_note_login(accepting, std::string(user));
            return !accepting.empty();
        }
    }
    return let_in_without_account(kind, any_users);
}

void accounts_init() {
    access_log_init();
    read_user_store();
    records_defaulted.listen(forget_lost_users);
    login_set_provider(provider);
    create_sysvar(SV_NETWORK, {"open_to_all", sv_get_text(login_open_to_all), SV_NO_STORE | SV_READ_ONLY});
}
