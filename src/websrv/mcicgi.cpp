#include "websrv/mcicgi.h"

#include "base/escape.h"
#include "base/ip4.h"
#include "base/text.h"
#include "commands/mci.h"
#include "hub/cgi.h"
#include "hub/sysvar.h"
#include "hub/userlog.h"
#include "os/log.h"

#include <algorithm>
#include <vector>

namespace {

sv_text<132> response;
sv_text<1025> mci_response; // URL-encoded

constexpr size_t LONGEST_REPLY = 255;
constexpr size_t LONGEST_PAGE = 255;
constexpr int NOTHING_SENT = 3;

// A "$" before anything but a message belongs to a text, such as a password.
std::vector<std::string> split_commands(std::string_view text) {
    std::vector<std::string> commands;
    for (size_t at = 0; !text.empty(); at = 0) {
        do {
            at = std::min(text.find('$', at + 1), text.size());
        } while (at + 1 < text.size() && upper_case(text[at + 1]) != 'M');
        commands.emplace_back(text.substr(0, at));
        text.remove_prefix(std::min(at + 1, text.size()));
    }
    return commands;
}

// Everything is set in capitals but a password, which is typed as it was chosen.
std::string as_sent_on(const std::string& command) {
    const bool secret = mci_without_secrets(command) != command;
    return secret ? command : str_copy_upper(command);
}

std::string return_page(std::string page) {
    if (page == "default") {
        find_sysvar_value("webpages", page);
        page += "/mci";
    }
    std::erase_if(page, is_control); // a browser skips them: behind one, "//" would lead to another host
    std::ranges::replace(page, '\\', '/');
    str_strip_left_set(page, "/");
    return ("/" + page + ".shtml").substr(0, LONGEST_PAGE);
}

constexpr web_argument asked[] = {{"command"}, {"response", "default"}, {"raw_response", "0"}};

int run_commands(web_answer& to, const web_query<asked>& ask) {
    if (!ask["command"].empty()) {
        user_log(user_log_category::config_change, to.client().user.c_str(), "mci command \"%s\" from %s",
                 mci_commands_for_log(ask["command"]).c_str(), ip4_text(to.client().address).c_str());
    }
    int result = NOTHING_SENT;
    for (const std::string& command : split_commands(ask["command"])) {
        log_printf(LOG_DEBUG, "MCICGI: command = %s\n", mci_without_secrets(command).c_str());
        const mci_reply reply = mci_ask(as_sent_on(command));
        result = reply.result;
        const std::string line = reply.text.substr(0, std::min(reply.text.find('\n'), LONGEST_REPLY - 1) + 1);
        mci_response.set(http_url_encode(line));
        sysvar_changed("mci_response");
        log_printf(LOG_DEBUG, "MCICGI: response = %s\n", mci_response.get().c_str());
    }
    if (ask.number("raw_response") != 0) {
        return to.text("FF_RESULT:" + std::to_string(result));
    }
    return to.html("<html>\n<script>\nthis.location='" + script_encode(return_page(ask["response"])) +
                   "'\n</script>\n</html>\n");
}

} // namespace

void mci_cgi_init() {
    create_sysvars<SV_SYSTEM>({
        {"RESPONSE", response, SV_NO_STORE},
        {"mci_response", mci_response, SV_NO_STORE},
    });
    web_cgi_register("mci.cgi", run_commands);
}

std::string mci_commands_for_log(std::string_view commands) {
    std::string text;
    for (const std::string& command : split_commands(commands)) {
        text += (text.empty() ? "" : "$") + mci_without_secrets(command);
    }
    return text;
}
