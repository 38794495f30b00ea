#include "services/smscommands.h"

#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "net/line/dialup.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

namespace {

using fields = std::vector<std::string_view>;

std::string field(const fields& from, size_t index) {
    return index < from.size() ? std::string(from[index]) : "";
}

std::string first_word(const std::string& text) {
    return text.substr(0, text.find(' '));
}

// Becomes a part of the path "/tool/telnet/HOST/PROFILE/PORT".
bool is_name(const std::string& text) {
    return !text.empty() && text != "." && text != ".." &&
           std::ranges::none_of(text, [](char c) { return c == '/' || c == '\\' || is_control(c); });
}

// Becomes a part of a modem's command.
bool is_number(std::string_view text) {
    if (text.starts_with('"')) {
        text.remove_prefix(1);
    }
    if (text.ends_with('"')) {
        text.remove_suffix(1);
    }
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c == '+' || is_digit(c); });
}

void call_back(const fields& arguments, const sms_rules& rules, const sms_actions& actions) {
    callback_request request = {field(arguments, 1), field(arguments, 2), field(arguments, 3)};
    if (request.profile.size() == 1) {
        if (request.profile != "0" && request.profile != "1") {
            log_printf(LOG_DEBUG, "SMS: illegal profile number\n");
            return;
        }
        request.profile = rules.callback[request.profile[0] - '0'];
    }
    if (!is_name(request.host) || !is_name(request.profile)) {
        log_printf(LOG_DEBUG, "SMS: illegal host or profile\n");
        return;
    }
    std::ranges::replace_if(request.message, is_control, ' ');
    log_printf(LOG_DEBUG, "SMS: callback to %s\n", request.host.c_str());
    actions.call_back(request);
}

void tell_position(const fields& arguments, const sms_rules&, const sms_actions& actions) {
    const std::string receiver = first_word(field(arguments, 1));
    if (!is_number(receiver)) {
        log_printf(LOG_DEBUG, "SMS: illegal number for the position\n");
        return;
    }
    log_printf(LOG_DEBUG, "SMS: send position to %s\n", receiver.c_str());
    actions.tell_position(receiver);
}

void open_link(const fields& arguments, const sms_rules& rules, const sms_actions& actions) {
    log_printf(LOG_DEBUG, "SMS: open connection command\n");
    const std::string host = first_word(field(arguments, 1));
    if (!host.empty() || !rules.link_host.empty()) {
        actions.open_link(host.empty() ? rules.link_host : host);
    }
}

struct command_row {
    std::string_view word;
    const char* logged;
    void (*run)(const fields& arguments, const sms_rules& rules, const sms_actions& actions);
};
constexpr command_row commands[] = {
    {"CALLBACK", "CALLBACK", call_back},
    {"POSITION", "POSITION", tell_position},
    {"OPENLINK", "CONNECT", open_link},
};

void run_command(std::string_view word, std::string_view arguments, const sms_rules& rules,
                 const sms_actions& actions) {
    const auto command = std::ranges::find(commands, word, &command_row::word);
    if (command == std::end(commands)) {
        log_printf(LOG_DEBUG, "SMS: Rx'd message not a command\n");
        return;
    }
    const fields given = str_split(arguments, "&");
    if (rules.password.empty() || given[0] != rules.password) {
        log_printf(LOG_DEBUG, "SMS: Invalid password in %s command\n", command->logged);
        return;
    }
    command->run(given, rules, actions);
}

// Where a report's values stand among its arguments; the name comes first and a number second.
struct report_row {
    std::string_view word;
    std::array<int, 4> reals; // -1: 0.0
    int text;
    int second_text; // -1: none
};
constexpr report_row reports[] = {
    {"STARTUP", {3, 4, -1, -1}, 5, 2}, {"SHUTDOWN", {2, 3, -1, -1}, 4, -1}, {"DISTANCE", {2, 3, 4, 5}, 6, -1},
    {"TIMED", {2, 3, 4, 5}, 6, -1},    {"REPORT", {2, 3, 4, 5}, 6, -1},     {"OFFTRACK", {2, 3, 4, 5}, 6, -1},
    {"ONTRACK", {2, 3, 4, 5}, 6, -1},  {"ZONECHG", {2, 3, 4, 5}, 6, -1},    {"VMD", {2, 3, 4, 5}, 6, -1},
    {"CAMFAIL", {2, 3, 4, 5}, 6, -1},  {"ALARM", {2, 3, 4, 5}, 6, -1},
};

std::string quoted(std::string text) {
    std::erase_if(text, [](char c) { return c == '"' || is_control(c); });
    return '"' + text + '"';
}

std::string real_text(const fields& values, int index) {
    const double value = index < 0 ? 0 : std::strtod(field(values, size_t(index)).c_str(), nullptr);
    return index < 0 ? "0.0" : strprintf("%f", double(float(value)));
}

} // namespace

std::optional<std::string> sms_db_report(std::string_view word, std::string_view arguments) {
    const auto report = std::ranges::find(reports, word, &report_row::word);
    if (report == std::end(reports)) {
        return {};
    }
    const fields values = str_split(arguments, "&");
    std::string title(word);
    std::string text = field(values, size_t(report->text));
    if (word == "ALARM") { // what it is called comes last
        title = field(values, 8).empty() ? title : field(values, 8);
    } else if (report->reals[2] >= 0 && text.empty()) {
        text = "NA";
    }
    std::string line = quoted(title) + "," + quoted(field(values, 0)) + "," +
                       std::to_string(leading_number(field(values, 1)).value_or(0));
    for (const int real : report->reals) {
        line += "," + real_text(values, real);
    }
    const std::string second = report->second_text < 0 ? "" : field(values, size_t(report->second_text));
    return line + "," + quoted(text) + "," + quoted(second) + "\n";
}

std::string sms_without_password(std::string_view text) {
    const size_t begin = text.find('?');
    const std::string_view word = str_trimmed(text.substr(0, begin));
    const bool secret = std::ranges::any_of(
        commands, [&](const command_row& row) { return equal_without_case(row.word, word); });
    if (begin == text.npos || !secret) {
        return std::string(text);
    }
    const size_t end = std::min(text.find('&', begin), text.size());
    return std::string(text.substr(0, begin + 1)) + (end == begin + 1 ? "" : "****") +
           std::string(text.substr(end));
}

void sms_handle_message(std::string_view text, const sms_rules& rules, const sms_actions& actions) {
    const size_t mark = std::min(text.find('?'), text.size());
    const std::string_view word = text.substr(0, mark);
    const std::string_view arguments = text.substr(std::min(mark + 1, text.size()));
    run_command(word, arguments, rules, actions);
    if (!rules.keeps_reports) {
        log_printf(LOG_DEBUG, "SMS: SMS server not enabled\n");
    } else if (const std::optional<std::string> line = sms_db_report(word, arguments)) {
        actions.keep_report(*line);
    } else {
        log_printf(LOG_DEBUG, "SMS: Message (%s) not logged\n", sms_without_password(text).c_str());
    }
}
