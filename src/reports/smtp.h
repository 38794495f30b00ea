#pragma once

// Hands one mail to a server, over SMTP.

#include "board/sockets.h"
#include "reports/mailtext.h"

#include <string>

struct smtp_server {
    ip_endpoint place;
    std::string name; // which its certificate must have
    bool port_given = false;
    bool is_proven = false; // by its certificate, at some log-in: then none goes there unencrypted any more
};

struct smtp_mail {
    std::string host;   // this unit's name
    std::string sender; // the argument of MAIL FROM
    std::string recipient;
    std::string user; // with a password: who logs in
    std::string password;
    mail_text text;
};

struct smtp_result {
    int code = 0; // 0: the server has the mail; else as the variable "smtp_test" tells it
    std::string error{};
    bool is_final = false; // the server will never take this mail
};

enum : int { // of smtp_result
    SMTP_NO_SERVER = 500,
    SMTP_UNKNOWN_SERVER = 502,
    SMTP_LOOKUP_FAILED = 503,
    SMTP_NO_LINE = 504,
    SMTP_FAILED = 506,
};

// What both sides say is added to the dialogue, but for secrets and the picture. TLS is used where the server
// offers it.
smtp_result smtp_deliver(smtp_server& server, const smtp_mail& mail, std::string& dialogue);
