#pragma once

// What other units and people send to this one by text message: commands, and reports for the event database.

#include <functional>
#include <optional>
#include <string>
#include <string_view>

struct callback_request {
    std::string host;
    std::string profile; // that leads to it, or "ETHER"
    std::string message; // for who answers there
};

// What the settings say
struct sms_rules {
    std::string password;    // that commands carry; empty: none is obeyed
    std::string callback[2]; // the profiles that a command may name by number
    std::string link_host;   // for OPENLINK without one
    bool keeps_reports = false;
};

struct sms_actions {
    std::function<void(const callback_request& request)> call_back;
    std::function<void(const std::string& receiver)> tell_position;
    std::function<void(const std::string& host)> open_link;
    std::function<void(const std::string& line)> keep_report;
};

void sms_handle_message(std::string_view text, const sms_rules& rules, const sms_actions& actions);

std::string sms_without_password(std::string_view text); // for logs

// The line of the event database for a report such as "TIMED?Van 7&1711197319&48.1&11.5&22.4&84.4&Harbour";
// nothing for what is no report.
std::optional<std::string> sms_db_report(std::string_view word, std::string_view arguments);
