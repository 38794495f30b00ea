#pragma once

// Who may do what: log-ins of web requests, telnet, FTP and the serial console, checked against the accounts.

#include "hub/login.h"
#include "websrv/userstore.h"

#include <cstdint>
#include <string>
#include <string_view>

enum class auth_scheme { none, basic, digest };

// What a web request brings along
struct auth_request {
    uint32_t peer = 0;
    std::string_view method; // "GET"
    std::string_view target; // as sent, with its query
    auth_scheme scheme = auth_scheme::none;
    std::string_view credentials{}; // what follows "Basic " or "Digest "
};

enum class auth_result { accepted, unknown_realm, unauthorised, forbidden };

struct auth_answer {
    auth_result result = auth_result::accepted;
    int type = AUTH_OPEN;
    bool stale = false;       // the answer was right, but the nonce has expired
    bool wrong_place = false; // forbidden only because of the peer's connection
    std::string user;         // who has logged in; empty where nobody has to
    uint64_t live_cams = ALL_CAMERAS;
    uint64_t replay_cams = ALL_CAMERAS;
    bool sees_all = true;
};

bool accounts_exist(); // of any kind: from now on nothing may open the unit again

// The realms of a service have one entrance. Who came in while none had an account is known by the first.
std::string_view entrance_of(std::string_view realm);

// And not for a service, to which an account's cameras mean nothing.
bool is_for_pages(std::string_view realm);

auth_answer check_auth(std::string_view realm, const auth_request& request);

// The name and password of a session, in one of the realms of its kind. The realm is told for FTP's folders.
bool validate_username(login_kind kind, std::string_view user);
bool validate_user(login_kind kind, std::string_view user, std::string_view password, int socket,
                   std::string& realm); // the socket tells where a guess comes from

void accounts_init(); // reads the accounts and answers hub/login.h from now on
void usercgi_init();  // the web functions that manage accounts
