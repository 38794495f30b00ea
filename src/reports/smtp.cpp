#include "reports/smtp.h"

#include "base/errors.h"
#include "base/format.h"
#include "base/text.h"
#include "net/encode.h"
#include "net/socket.h"
#include "os/log.h"

#include <chrono>
#include <vector>

namespace {

using steady = std::chrono::steady_clock;

constexpr auto PATIENCE = std::chrono::minutes(2); // for a reply; some servers look at a mail for long
constexpr size_t LONGEST_REPLY = 65536;

struct smtp_step {
    std::string command;
    const char* expected; // how a good reply begins
    const char* unsent;
    const char* refused;
    bool secret = false;
};

// Lines as the protocol wants them. One that begins with a dot would end the mail.
std::string mail_lines(std::string_view text) {
    std::string lines;
    lines.reserve(text.size() + text.size() / 32);
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        line.remove_suffix(line.ends_with('\r'));
        lines += line.starts_with('.') ? "." : "";
        lines.append(line).append("\r\n");
    }
    return lines;
}

class smtp_session {
  public:
    smtp_session(int connected, std::string& log) : socket(connected), dialogue(log) {}
    ~smtp_session() { socket_close(socket); }
    smtp_session(const smtp_session&) = delete;
    smtp_session& operator=(const smtp_session&) = delete;

    bool send(std::string_view text) {
        if (socket_send(socket, text.data(), text.size()) == ssize_t(text.size())) {
            return true;
        }
        log_printf(LOG_DEBUG, "SENDMAIL: smtp_send - send returned error %s\n",
                   sys::error_text(sys::error()));
        return false;
    }

    bool send_and_note(std::string_view text) {
        dialogue += text;
        return send(text);
    }

    bool replies(std::string_view code) {
        reply = read_reply();
        return reply.starts_with(code);
    }

    // Empty when the server goes along, else what went wrong.
    std::string take(const smtp_step& step) {
        const std::string line = one_line(step.command) + "\r\n";
        if (!(step.secret ? send(line) : send_and_note(line))) {
            return step.unsent;
        }
        return replies(step.expected) ? "" : with_reply(step.refused);
    }

    bool is_refused_for_good() const { return reply.starts_with('5'); }

    std::string with_reply(const char* problem) const {
        return problem + (reply.empty() ? "" : ": " + reply);
    }

  private:
    // The last line of the next reply; empty when none has come.
    std::string read_reply() {
        const auto end = steady::now() + PATIENCE;
        for (size_t size = 0; size < LONGEST_REPLY;) {
            const size_t length = received.find('\n');
            if (length == std::string::npos) {
                char buffer[1024];
                const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - steady::now());
                const ssize_t got =
                    left.count() > 0 ? socket_receive(socket, buffer, sizeof buffer, int(left.count())) : 0;
                if (got <= 0) {
                    return "";
                }
                size += size_t(got);
                received.append(buffer, size_t(got));
                continue;
            }
            const std::string line = one_line(std::string_view(received).substr(0, length));
            received.erase(0, length + 1);
            dialogue += line + "\r\n";
            if (line.size() == 3 || (line.size() > 3 && line[3] == ' ')) {
                return line;
            }
        }
        return "";
    }

    const int socket;
    std::string& dialogue;
    std::string received;
    std::string reply;
};

std::vector<smtp_step> steps_to_data(const smtp_mail& mail) {
    std::vector<smtp_step> steps;
    if (!mail.user.empty() && !mail.password.empty()) {
        steps = {{"AUTH LOGIN", "334", "failed to send AUTH LOGIN", "AUTH LOGIN did not respond OK"},
                 {base64_encode(mail.user), "334", "failed to send base64 smtp_username",
                  "base64 username did not respond OK", true},
                 {base64_encode(mail.password), "235", "failed to send base64 smtp_password",
                  "base64 password did not respond OK", true}};
    }
    steps.push_back(
        {"MAIL FROM:" + mail.sender, "250", "failed to send MAIL FROM", "MAIL FROM failed to return OK"});
    steps.push_back(
        {"RCPT TO: <" + mail.recipient + ">", "25", "failed to send RCPT TO", "RCPT TO failed to return OK"});
    steps.push_back({"DATA", "354", "failed to send DATA", "DATA failed to respond OK"});
    return steps;
}

std::string converse(smtp_session& session, const smtp_mail& mail, std::string& note) {
    if (!session.replies("220")) {
        return session.with_reply("Sign-on failed, no code 220");
    }
    const std::string host = one_line(mail.host);
    const char* const no_ehlo = "EHLO did not respond OK";
    if (!session.take({"EHLO " + host, "250", "failed to send EHLO", no_ehlo}).empty()) {
        note = no_ehlo;
        const std::string error =
            session.take({"HELO " + host, "250", "failed to send HELO", "HELO did not respond OK"});
        if (!error.empty()) {
            return error;
        }
    }
    for (const smtp_step& step : steps_to_data(mail)) {
        if (const std::string error = session.take(step); !error.empty()) {
            return error;
        }
    }
    if (!session.send_and_note(mail_lines(mail.text.text)) || !session.send(mail.text.picture) ||
        !session.send_and_note(mail_lines(mail.text.end))) {
        return "failed to send message";
    }
    return session.take({".", "250", "failed to send message terminator", "no response to terminator"});
}

} // namespace

smtp_result smtp_deliver(ip_endpoint server, const smtp_mail& mail, std::string& dialogue) {
    const int socket = socket_connect(server);
    if (socket < 0) {
        return {SMTP_FAILED, strprintf("send_mail_message - failed to find host (%d/%s)", sys::error(),
                                       sys::error_text(sys::error()))};
    }
    smtp_session session(socket, dialogue);
    std::string note;
    const std::string error = converse(session, mail, note);
    if (!error.empty()) {
        return {SMTP_FAILED, error, session.is_refused_for_good()};
    }
    session.take({"QUIT", "221", "", ""}); // the server has the mail, whatever it says now
    return {0, note};
}
