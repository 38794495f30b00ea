// The web functions that show and change accounts. No answer ever holds a password.

#include "base/escape.h"
#include "base/format.h"
#include "base/mask64.h"
#include "base/text.h"
#include "hub/cgi.h"
#include "hub/sysvar.h"
#include "net/socket.h"
#include "video/cameras.h"
#include "websrv/accounts.h"
#include "websrv/guessing.h"
#include "websrv/webfile.h"

#include <algorithm>

namespace {

bool plain_name(std::string_view text, size_t longest) {
    return !text.empty() && text.size() <= longest && std::ranges::none_of(text, is_control);
}

uint64_t read_cameras(std::string_view text) {
    return mask64_from_hex(text.substr(0, 16)).bits();
}

// Whether the pages' accounts leave somebody who may change things: who lacks a camera can't.
bool leaves_an_owner(const std::vector<user_realm>& realms) {
    const uint64_t cameras = safe_get_cam_mask().bits();
    const auto web = std::ranges::find_if(
        realms, [](const user_realm& realm) { return equal_without_case(realm.name, "Web"); });
    return web == realms.end() || web->users.empty() ||
           std::ranges::any_of(web->users,
                               [&](const user_account& user) { return web->sees_all(user, cameras); });
}

// Whether somebody who only looked may change things now, because the one who had all rights is gone or has
// fewer. When nobody is left, everybody may: that is for the owner to choose.
bool raises_a_viewer(const std::vector<user_realm>& before) {
    const uint64_t cameras = safe_get_cam_mask().bits();
    return std::ranges::any_of(before, [&](const user_realm& old) {
        const user_realm& now = *find_user_realm(old.name); // none ever goes
        return is_for_pages(old.name) && std::ranges::any_of(old.users, [&](const user_account& user) {
                   return !old.sees_all(user, cameras) && now.sees_all(user, cameras) &&
                          std::ranges::find(now.users, user) != now.users.end();
               });
    });
}

struct account_name {
    std::string realm, user; // as account_changed tells them
};

struct outcome {
    bool done = false;
    std::vector<account_name> leaving; // told when the accounts' lock is free
};

std::vector<account_name> changed_since(const std::vector<user_realm>& before) {
    std::vector<account_name> changed;
    for (const user_realm& old : before) { // none ever goes
        const std::vector<user_account>& users = find_user_realm(old.name)->users;
        for (const user_account& user : old.users) {
            if (std::ranges::find(users, user) == users.end()) {
                changed.push_back({old.name, user.name});
            }
        }
        if (old.users.empty() && !users.empty()) {
            changed.push_back({std::string(entrance_of(old.name)), ""});
        }
    }
    return changed;
}

// Every change lasts or doesn't happen. Null, or why it doesn't.
const char* save(const std::vector<user_realm>& before, outcome& result) {
    const bool lacks_owner =
        raises_a_viewer(before) || (leaves_an_owner(before) && !leaves_an_owner(user_realms));
    if (!lacks_owner && write_users()) {
        sysvar_changed("open_to_all");
        result = {true, changed_since(before)};
        return nullptr;
    }
    user_realms = before;
    return lacks_owner ? "One account must see all cameras that a unit can have: the others only look."
                       : "Request submission failed.";
}

int send_outcome(web_answer& to, std::string_view format, const char* title, const char* text,
                 const outcome& result) {
    for (const account_name& account : result.leaving) {
        account_changed.tell(account.realm, account.user);
    }
    if (str_icmp(format, "csv") == 0) {
        return to.text(result.done ? "OK" : "FAIL");
    }
    return to.html(message_page(title, text, "/settings/users.html", "Back"));
}

size_t limit(int64_t length, size_t count) {
    return length > 0 ? std::min(size_t(length), count) : count;
}

constexpr web_argument user_list[] = {{"realm"}, {"listlength", "0"}, {"format", "csv"}};

// Nobody waits for a slow client: the accounts are locked while the text is made, not while it is sent.
std::string user_details(const web_query<user_list>& ask) {
    std::lock_guard guard(user_sem);
    const user_realm* realm = find_user_realm(ask["realm"]);
    if (!realm) {
        return "Invalid realm.";
    }
    const bool csv = str_icmp(ask["format"], "csv") == 0;
    std::vector<user_account> users = realm->users;
    users.resize(limit(ask.number("listlength"), users.size()));
    int number = users.empty() ? 0 : 1;
    if (users.empty()) {
        users.push_back({"-", "", "", 0, 0});
    }
    std::string text;
    for (const user_account& user : users) {
        const std::string cameras =
            strprintf("%08x%08x,%08x%08x", uint32_t(user.live_cams >> 32), uint32_t(user.live_cams),
                      uint32_t(user.replay_cams >> 32), uint32_t(user.replay_cams));
        if (csv) {
            text += strprintf("%d,%.32s,%s\n", number, user.name.c_str(), cameras.c_str());
        } else {
            text += strprintf("\tthis[%d] = new user_entry(%d,\"%s\",\"%s\",\"%s\")\n", number, number,
                              script_encode(user.name).c_str(), cameras.substr(0, 16).c_str(),
                              cameras.substr(17).c_str());
        }
        ++number;
    }
    if (!csv) {
        text = "users = new user_array()\n\nfunction user_array()\n{\n" + text +
               strprintf("\tthis.length = %d\n\treturn this\n}\n", int(users.size()));
    }
    return text;
}

constexpr web_argument realm_list[] = {{"listlength", "0"}, {"format", "csv"}};

std::string realm_details(const web_query<realm_list>& ask) {
    std::lock_guard guard(user_sem);
    const bool csv = str_icmp(ask["format"], "csv") == 0;
    const size_t most = limit(ask.number("listlength"), user_realms.size());
    std::string text;
    int number = 0;
    for (const user_realm& realm : user_realms) {
        if (realm.auth_type == AUTH_OPEN || realm.auth_type == AUTH_FORBIDDEN || size_t(number) == most) {
            continue;
        }
        ++number;
        if (csv) {
            text += strprintf("%d,%.32s,%d,%d,%d\n", number, realm.name.c_str(), realm.auth_type,
                              realm.connection_type, realm.camera_protection);
        } else {
            text += strprintf("\tthis[%d] = new realm_entry(%d,\"%s\",%d,%d,%d)\n", number, number,
                              script_encode(realm.name).c_str(), realm.auth_type, realm.connection_type,
                              realm.camera_protection);
        }
    }
    if (!csv) {
        text = "realms = new realm_array()\n\nfunction realm_array()\n{\n" + text +
               strprintf("\tthis.length = %d\n\treturn this\n}\n", number);
    }
    return text;
}

int realm_list_cgi(web_answer& to, const web_query<realm_list>& ask) {
    return to.text(realm_details(ask));
}

int user_list_cgi(web_answer& to, const web_query<user_list>& ask) {
    return to.text(user_details(ask));
}

constexpr web_argument password_change[] = {
    {"realm"}, {"user"}, {"oldpassword"}, {"newpassword"}, {"format", "html"}};

// Asked for the old password, it could be guessed here, too.
const char* change_password(const web_query<password_change>& ask, uint32_t peer, outcome& result,
                            bool& guessed) {
    std::lock_guard guard(user_sem);
    const std::string& name = ask["user"];
    const std::string& old_password = ask["oldpassword"];
    const std::string& new_password = ask["newpassword"];
    user_realm* realm = find_user_realm(ask["realm"]);
    if (!realm) {
        return "Invalid submission.";
    }
    if (name.empty()) {
        return "A user name must be supplied.";
    }
    user_account* user = realm->find(name);
    const std::string given =
        user && realm->salted() ? password_hash(*realm, *user, old_password) : old_password;
    guessed = !user || str_icmp(given, user->password) != 0 || !guess_was_right(peer, user->name);
    if (guessed) {
        return "The supplied username/password combination was invalid.";
    }
    if (realm->salted() ? new_password.empty()
                        : new_password.size() != HASH_LENGTH || !str_is_hex(new_password)) {
        return "The new password is invalid.";
    }
    const std::string hash =
        realm->salted() ? password_hash(*realm, *user, new_password) : str_copy_lower(new_password);
    if (hash == user->password) {
        result.done = true;
        return "Account details unchanged.";
    }
    const std::vector<user_realm> before = user_realms;
    user->password = hash;
    const char* problem = save(before, result);
    return problem ? problem : "The password has been changed.";
}

int pwd_change(web_answer& to, const web_query<password_change>& ask) {
    outcome result;
    bool guessed = false;
    const char* text = change_password(ask, to.client().address, result, guessed);
    if (guessed) {
        login_record({login_kind::web, ask["user"].c_str(), "", to.socket, false});
    }
    return send_outcome(to, ask["format"], "Password Change", text, result);
}

struct admin_request {
    std::string_view realm, user, new_name, password;
    std::string_view live_cams, replay_cams;
    bool remove;
    const web_client& client;
};

// Who is limited to some cameras manages only his own account: else the limit would last no longer than he
// wants.
bool may_manage(const admin_request& request) {
    const bool own =
        request.user == request.client.user && equal_without_case(request.realm, request.client.realm);
    return request.client.sees_all || (own && !request.remove);
}

const char* add_user(user_realm& realm, const admin_request& request, outcome& result) {
    if (!plain_name(request.new_name, MAX_USER_NAME)) {
        return "The new username is invalid.";
    }
    if (realm.find(request.new_name)) {
        return "Username already in use.";
    }
    if (!plain_name(request.password, SIZE_MAX)) {
        return "A password must be supplied when adding a user or changing a username.";
    }
    const std::vector<user_realm> before = user_realms;
    const bool first = realm.users.empty(); // the owner
    const auto cameras = [first](std::string_view asked) {
        return first && asked.empty() ? ALL_CAMERAS : read_cameras(asked);
    };
    user_account user{std::string(request.new_name), "", "", cameras(request.live_cams),
                      cameras(request.replay_cams)};
    set_password(realm, user, request.password);
    realm.users.push_back(std::move(user));
    const char* problem = save(before, result);
    return problem ? problem : "The account has been added.";
}

const char* change_user(user_realm& realm, user_account& user, const admin_request& request,
                        outcome& result) {
    user_account changed = user;
    const bool renamed = !request.new_name.empty() && request.new_name != user.name;
    if (renamed) {
        if (!plain_name(request.new_name, MAX_USER_NAME)) {
            return "The new username is invalid.";
        }
        if (realm.find(request.new_name)) {
            return "Username already in use.";
        }
        if (request.password.empty()) {
            return "A password must be supplied when adding a user or changing a username.";
        }
        changed.name = request.new_name;
    }
    if (!request.password.empty()) {
        if (!plain_name(request.password, SIZE_MAX)) {
            return "A valid password must be supplied.";
        }
        set_password(realm, changed, request.password);
    }
    changed.live_cams = request.live_cams.empty() ? user.live_cams : read_cameras(request.live_cams);
    changed.replay_cams = request.replay_cams.empty() ? user.replay_cams : read_cameras(request.replay_cams);
    const uint64_t more = (changed.live_cams & ~user.live_cams) | (changed.replay_cams & ~user.replay_cams);
    if (more != 0 && !request.client.sees_all) {
        return "Invalid submission.";
    }
    const bool details =
        renamed || changed.live_cams != user.live_cams || changed.replay_cams != user.replay_cams;
    if (!details && changed.password == user.password) {
        result.done = true;
        return "Account details unchanged.";
    }
    const std::vector<user_realm> before = user_realms;
    user = std::move(changed);
    const char* problem = save(before, result);
    return problem   ? problem
           : details ? "The account details have been changed."
                     : "The password has been changed.";
}

const char* administrate(const admin_request& request, outcome& result) {
    std::lock_guard guard(user_sem);
    // The realms of the other services are there as soon as somebody gets an account in them.
    static constexpr std::string_view services[] = {"Telnet", "FTP", "Admin FTP", "Serial"};
    const bool service = std::ranges::find(services, request.realm) != std::end(services);
    if (!find_user_realm(request.realm) && !(service && request.user.empty())) {
        return "Invalid submission.";
    }
    user_realm& realm = get_user_realm(request.realm);
    if (request.user.empty()) {
        return add_user(realm, request, result);
    }
    user_account* user = realm.find(request.user);
    if (!user) {
        return "User not found.";
    }
    if (!request.remove) {
        return change_user(realm, *user, request, result);
    }
    const std::vector<user_realm> before = user_realms;
    realm.users.erase(realm.users.begin() + (user - realm.users.data()));
    const char* problem = save(before, result);
    return problem ? problem : "The account has been deleted.";
}

constexpr web_argument administration[] = {{"realm"},          {"user"},     {"username"},   {"password"},
                                           {"format", "html"}, {"livecams"}, {"replaycams"}, {"delete", "0"}};

int user_admin(web_answer& to, const web_query<administration>& ask) {
    const admin_request request = {
        ask["realm"],    ask["user"],       ask["username"],           ask["password"],
        ask["livecams"], ask["replaycams"], ask.number("delete") != 0, to.client()};
    if (!may_manage(request)) {
        return 403;
    }
    outcome result;
    const bool was_open = login_required(login_kind::web) == login_state::open;
    const char* text = administrate(request, result);
    if (was_open && login_required(login_kind::web) != login_state::open) {
        first_web_account.tell();
    }
    return send_outcome(to, ask["format"], "User Admin", text, result);
}

} // namespace

void usercgi_init() {
    web_cgi_register("useradmin.cgi", user_admin, cgi_effect::changes, cgi_mark::harmless);
    web_cgi_register("pwdchange.cgi", pwd_change, cgi_effect::changes, cgi_mark::harmless);
    web_cgi_register("realmdetails.cgi", realm_list_cgi, cgi_effect::reads);
    web_cgi_register("userdetails.cgi", user_list_cgi, cgi_effect::reads);
}
