#include "services/gsm.h"

#include "base/number.h"
#include "base/text.h"
#include "drivers/uart.h"
#include "net/line/modems.h"
#include "os/clock.h"
#include "os/log.h"

#include <algorithm>

namespace {

constexpr int SLOWLY_MS = 100;
constexpr int SENDING_MS = 30000; // the network may take its time
constexpr int PROMPT_TICKS = 1000;
constexpr auto CARD_WAKES = std::chrono::seconds(1);
constexpr char END_OF_TEXT = 0x1A;
constexpr int UNKNOWN_SIGNAL = 99;

std::string without_quotes(std::string text) {
    str_strip_set(text, "\"");
    return text;
}

// The last two tell the reason: "+CMS ERROR: 500"
bool is_error(const std::string& line) {
    return line.starts_with("ERROR") || line.starts_with("+CMS ERROR") || line.starts_with("+CME ERROR");
}

} // namespace

gsm_modem::ending gsm_modem::ask(const std::string& command, std::vector<std::string>& lines,
                                 int patience_ms) {
    cw_uart_flush_input(port);
    lines.clear();
    if (modem_send(port, command + "\r") != 0) {
        return ending::silence;
    }
    for (std::string line; modem_read_line(port, line, patience_ms);) {
        if (line == "OK") {
            return ending::ok;
        }
        if (is_error(line)) {
            lines.push_back(line);
            return ending::error;
        }
        if (!line.empty() && line != command) { // it may echo
            lines.push_back(line);
        }
    }
    return ending::silence;
}

// "AT+CSQ" is answered by "+CSQ: 31,0"; the modem may have other news at the same time.
std::string gsm_modem::ask_value(const std::string& name, const char* question) {
    std::vector<std::string> lines;
    ask("AT" + name + question, lines);
    const auto found =
        std::ranges::find_if(lines, [&](const std::string& line) { return line.starts_with(name + ":"); });
    return found == lines.end() ? "" : found->substr(name.size() + 1);
}

bool gsm_modem::tell(const std::string& command) {
    std::vector<std::string> lines;
    return ask(command, lines) == ending::ok;
}

bool gsm_modem::find() {
    if (!modem_has(port, modem_signal::ready)) {
        return false;
    }
    cw_uart_flush_input(port);
    if (modem_send(port, "AT\r", SLOWLY_MS) != 0 || modem_wait_ok(port) != 0) {
        return false;
    }
    log_printf(LOG_DEBUG, "SMS_DRV: Found a modem\n");
    return modem_init(port, "HAYES") == 0;
}

gsm_modem::service gsm_modem::set_up(const std::string& pin, const std::string& service_centre) {
    if (const service entered = enter_pin(pin); entered != service::ready) {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to enter PIN number\n");
        return entered;
    }
    if (!ask_value("+CMGF", "?").ends_with(" 1") && !tell("AT+CMGF=1")) {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to set text format\n");
        return service::not_ready;
    }
    if (!choose_centre(service_centre)) {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to set service number\n");
        return service::not_ready;
    }
    log_printf(LOG_DEBUG, "SMS_DRV: GSM module initialised\n");
    return service::ready;
}

gsm_modem::service gsm_modem::enter_pin(const std::string& pin) {
    const std::string state = ask_value("+CPIN", "?");
    if (state.ends_with("READY")) {
        return service::ready;
    }
    if (!state.ends_with("SIM PIN")) {
        return service::not_ready;
    }
    if (pin.empty()) {
        log_printf(LOG_DEBUG, "SMS_DRV: PIN code not set\n");
        return service::not_ready;
    }
    if (!tell("AT+CPIN=" + pin.substr(0, 4))) {
        return service::pin_refused;
    }
    os_sleep_for(CARD_WAKES);
    return service::ready;
}

// Keeps the modem's own when the settings name none.
bool gsm_modem::choose_centre(const std::string& centre) {
    const std::string answer = ask_value("+CSCA", "?"); // "+491710760000",145
    const size_t quote = answer.find('"');
    const std::string current =
        quote == answer.npos ? ""
                             : answer.substr(quote + 1, answer.find_first_of("\",", quote + 1) - quote - 1);
    if (centre.empty() && current.empty()) {
        log_printf(LOG_DEBUG, "SMS_DRV: service centre number not set\n");
        return false;
    }
    return centre.empty() || without_quotes(centre) == current || tell("AT+CSCA=" + centre);
}

// The first line end is the command's own; another one without a prompt is that of an error.
bool gsm_modem::wait_for_prompt() {
    int lines = 0;
    for (int character; (character = cw_uart_getc_timeout(port, PROMPT_TICKS)) >= 0;) {
        if (character == '>') {
            return true;
        }
        if (character == '\n' && ++lines == 2) {
            return false;
        }
    }
    log_printf(LOG_DEBUG, "SMS_DRV: timeout waiting for prompt\n");
    return false;
}

gsm_modem::sending gsm_modem::send(const std::string& number, const std::string& text,
                                   std::string& response) {
    const size_t first = number.starts_with('"') ? 1 : 0;
    const bool international = number.size() > first && number[first] == '+';
    cw_uart_flush_input(port);
    modem_send(port, "AT+CMGS=" + number + (international ? ",145\r" : ",129\r"));
    if (!wait_for_prompt()) {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to return > prompt\n");
        modem_read_line(port, response, 1000);
        return sending::refused;
    }
    modem_send(port, text + END_OF_TEXT);
    for (std::string line; modem_read_line(port, line, SENDING_MS);) {
        if (is_error(line)) {
            response = line;
            return sending::refused;
        }
        if (line == "OK") {
            return sending::sent;
        }
        response = line.starts_with("+CMGS") ? line : response;
    }
    return sending::unconfirmed;
}

bool gsm_modem::read_messages(std::vector<gsm_message>& messages) {
    messages.clear();
    cw_uart_flush_input(port);
    modem_send(port, "AT+CMGL=\"ALL\"\r");
    bool in_message = false;
    for (std::string line; modem_read_line(port, line);) {
        if (line.starts_with("+CMGL")) { // +CMGL: 3,"REC UNREAD","+49...",...
            const std::vector<std::string_view> fields =
                str_split(std::string_view(line).substr(line.find(':') + 1), ",");
            const bool received = fields.size() > 1 && fields[1].starts_with("\"REC");
            in_message = received;
            if (received) {
                messages.push_back({leading_number(fields[0]).value_or(-1), {}});
            }
        } else if (line.empty()) {
            in_message = false;
        } else if (in_message) {
            messages.back().lines.push_back(line);
        } else if (line == "OK") {
            return true;
        } else if (messages.empty() && is_error(line)) { // else it is a line of somebody's text
            return false;
        }
    }
    return false;
}

bool gsm_modem::remove(int location) {
    return tell("AT+CMGD=" + std::to_string(location));
}

bool gsm_modem::read_signal(gsm_signal& signal) {
    constexpr const char* bands[] = {"<0.2%",      "0.2% - 0.4%", "0.4% - 0.8%",  "0.8% - 1.6%",
                                     "1.6 - 3.2%", "3.2% - 6.4%", "6.4% - 12.8%", ">12.8%"};
    const std::string answer = ask_value("+CSQ", "");
    std::string_view rest = answer;
    const std::optional<int> level = take_number(rest);
    if (!level) {
        return false;
    }
    rest.remove_prefix(rest.starts_with(','));
    const int errors = take_number(rest).value_or(UNKNOWN_SIGNAL);
    signal.level =
        *level < 0 || *level >= UNKNOWN_SIGNAL ? "Unknown" : std::to_string(2 * *level - 113) + " dBm";
    signal.errors = errors >= 0 && errors < int(std::size(bands)) ? bands[errors] : "Unknown";
    return true;
}
