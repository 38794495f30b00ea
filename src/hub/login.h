#pragma once

// Who may come in. The accounts module answers; before it has started, nobody has an account yet.

#include "os/notice.h"

#include <atomic>
#include <cstdint>
#include <string>

enum class login_kind { web, telnet, ftp, ssh, serial };

enum class login_state {
    open,       // the realm has no users
    asks,       // it has some: a name and a password are needed
    unreadable, // its accounts could not be read: nobody comes in
};

struct login_attempt {
    login_kind kind;
    const char* user;
    const char* password;
    int socket; // -1: a serial line
    bool success;
};

struct login_provider {
    login_state (*state)(login_kind kind);
    bool (*known)(login_kind kind, const char* user);
    bool (*check)(login_kind kind, const char* user, const char* password, int socket);
    void (*record)(const login_attempt& attempt);
};

void login_set_provider(const login_provider& provider); // not copied

login_state login_required(login_kind kind);
extern notice<> first_web_account; // from now on, the pages ask

// An account was changed or deleted, by its realm and name: whoever is in must log in again. Without a name
// the realm has got its first one, and those must who came in while nobody had any.
extern notice<const std::string&, const std::string&> account_changed;

extern std::atomic<uint32_t> unit_let_in; // the address of the other unit that may use this one; 0: none
bool login_known(login_kind kind, const char* user);
bool login_check(login_kind kind, const char* user, const char* password, int socket); // -1: a serial line
void login_record(const login_attempt& attempt);                                       // in the access logs

// What anybody on the network may use without an account, such as "web pages and console"; empty when that is
// nothing, or only this machine can reach the unit.
std::string login_open_to_all();
