#include "reports/smtp.h"

#include "base/encode.h"
#include "base/errors.h"
#include "base/format.h"
#include "base/text.h"
#include "net/socket.h"
#include "net/zqsock.h"
#include "os/log.h"
#include "unit/eventlog.h"

#include <chrono>
#include <utility>
#include <vector>

namespace {

using steady = std::chrono::steady_clock;

constexpr auto PATIENCE = std::chrono::minutes(2); // for a reply; some servers look at a mail for long
constexpr int HANDSHAKE_MS = 30000;
constexpr size_t LONGEST_REPLY = 65536;
constexpr uint16_t TLS_PORT = 465; // where TLS comes before anything else

enum class about { sender, password, mail };

struct smtp_step {
    std::string command;
    const char* expected; // how a good reply begins
    const char* unsent;
    const char* refused;
    about subject = about::sender;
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
    ~smtp_session() {
        sock_remove_ssl(socket);
        socket_close(socket);
    }
    smtp_session(const smtp_session&) = delete;
    smtp_session& operator=(const smtp_session&) = delete;

    bool send(std::string_view text) {
        if (zq_write(socket, text) == ssize_t(text.size())) {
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

    // From now on all is encrypted. Empty, or what went wrong. A password goes only to the server that was
    // named.
    std::string encrypt(const std::string& server, bool must_be_sure) {
        received.clear(); // whatever came before could be anybody's
        const auto session = std::make_shared<tls_session>(socket, tls_identity::nobody());
        session->be_client_of(server);
        if (!session->handshake(HANDSHAKE_MS)) {
            return "no TLS with " + server;
        }
        sock_assign_ssl(socket, session);
        const std::string doubt = session->doubt();
        dialogue += "--- encrypted" + (doubt.empty() ? "" : ", but " + doubt) + "\r\n";
        return must_be_sure && !doubt.empty() ? "the certificate of " + server + " proves nothing: " + doubt
                                              : "";
    }

    bool offers_tls() const { return has_tls; }

    bool replies(std::string_view code) {
        reply = read_reply();
        return reply.starts_with(code);
    }

    // Empty when the server goes along, else what went wrong.
    std::string take(const smtp_step& step) {
        const std::string line = one_line(step.command) + "\r\n";
        if (!(step.subject == about::password ? send(line) : send_and_note(line))) {
            return step.unsent;
        }
        if (replies(step.expected)) {
            return "";
        }
        // A full mailbox gets room, and a log-in that is missing (530 to 538) can be entered.
        is_final = step.subject == about::mail && reply.starts_with('5') && !reply.starts_with("552") &&
                   !reply.starts_with("53");
        return with_reply(step.refused);
    }

    bool is_refused_for_good() const { return is_final; }

    std::string with_reply(const char* problem) const {
        return problem + (reply.empty() ? "" : ": " + reply);
    }

  private:
    // The last line of the next reply; empty when none has come.
    std::string read_reply() {
        const auto end = steady::now() + PATIENCE;
        has_tls = false;
        for (size_t size = 0; size < LONGEST_REPLY;) {
            const size_t length = received.find('\n');
            if (length == std::string::npos) {
                char buffer[1024];
                const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - steady::now());
                const ssize_t got =
                    left.count() > 0 ? zq_receive(socket, buffer, sizeof buffer, int(left.count())) : 0;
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
            has_tls |= equal_without_case(line.substr(std::min<size_t>(line.size(), 4)), "STARTTLS");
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
    bool has_tls = false; // stands in the latest reply
    bool is_final = false;
};

std::vector<smtp_step> steps_to_data(const smtp_mail& mail) {
    std::vector<smtp_step> steps;
    if (!mail.user.empty() && !mail.password.empty()) {
        steps = {{"AUTH LOGIN", "334", "failed to send AUTH LOGIN", "AUTH LOGIN did not respond OK"},
                 {base64_encode(mail.user), "334", "failed to send base64 smtp_username",
                  "base64 username did not respond OK", about::password},
                 {base64_encode(mail.password), "235", "failed to send base64 smtp_password",
                  "base64 password did not respond OK", about::password}};
    }
    steps.insert(steps.end(),
                 {{"MAIL FROM:" + mail.sender, "250", "failed to send MAIL FROM",
                   "MAIL FROM failed to return OK", about::mail},
                  {"RCPT TO: <" + mail.recipient + ">", "25", "failed to send RCPT TO",
                   "RCPT TO failed to return OK", about::mail},
                  {"DATA", "354", "failed to send DATA", "DATA failed to respond OK", about::mail}});
    return steps;
}

// Both sides say who they are.
std::string greet(smtp_session& session, const smtp_mail& mail, std::string& note) {
    const std::string host = one_line(mail.host);
    const char* const no_ehlo = "EHLO did not respond OK";
    if (session.take({"EHLO " + host, "250", "failed to send EHLO", no_ehlo}).empty()) {
        return "";
    }
    note = no_ehlo;
    return session.take({"HELO " + host, "250", "failed to send HELO", "HELO did not respond OK"});
}

// Old servers can't encrypt. Whoever uses one ought to know what that means.
void tell_readable_password(const std::string& server) {
    static std::string told;
    if (std::exchange(told, server) != server) {
        errlog_printf("Mail: %s doesn't encrypt, so the mail password can be read on its way",
                      one_line(server).c_str());
    }
}

std::string converse(smtp_session& session, smtp_server& server, const smtp_mail& mail, std::string& note) {
    const bool logs_in = !mail.user.empty() && !mail.password.empty();
    bool encrypted = server.port_given && server.place.port == TLS_PORT;
    if (const std::string error = encrypted ? session.encrypt(server.name, logs_in) : ""; !error.empty()) {
        return error;
    }
    if (!session.replies("220")) {
        return session.with_reply("Sign-on failed, no code 220");
    }
    if (const std::string error = greet(session, mail, note); !error.empty()) {
        return error;
    }
    if (!encrypted && session.offers_tls()) {
        std::string error =
            session.take({"STARTTLS", "220", "failed to send STARTTLS", "STARTTLS did not respond OK"});
        error = error.empty() ? session.encrypt(server.name, logs_in) : error;
        error = error.empty() ? greet(session, mail, note) : error;
        if (!error.empty()) {
            return error;
        }
        encrypted = true;
    }
    if (logs_in && !encrypted && server.is_proven) {
        return server.name + " no longer encrypts. Somebody may be in between, so the password stays here.";
    }
    if (logs_in && !encrypted) {
        tell_readable_password(server.name);
    }
    server.is_proven |= logs_in && encrypted;
    for (const smtp_step& step : steps_to_data(mail)) {
        if (const std::string error = session.take(step); !error.empty()) {
            return error;
        }
    }
    if (!session.send_and_note(mail_lines(mail.text.text)) || !session.send(mail.text.picture) ||
        !session.send_and_note(mail_lines(mail.text.end))) {
        return "failed to send message";
    }
    return session.take(
        {".", "250", "failed to send message terminator", "no response to terminator", about::mail});
}

} // namespace

smtp_result smtp_deliver(smtp_server& server, const smtp_mail& mail, std::string& dialogue) {
    int socket = server.port_given ? socket_connect_named(server.place) : socket_connect(server.place);
    if (socket < 0 && sys::error() == sys::econnrefused) {
        socket = socket_connect_named(server.place); // perhaps it is that of this machine
    }
    if (socket < 0) {
        return {SMTP_FAILED, strprintf("send_mail_message - failed to find host (%d/%s)", sys::error(),
                                       sys::error_text(sys::error()))};
    }
    smtp_session session(socket, dialogue);
    std::string note;
    const std::string error = converse(session, server, mail, note);
    if (!error.empty()) {
        return {SMTP_FAILED, error, session.is_refused_for_good()};
    }
    session.take({"QUIT", "221", "", ""}); // the server has the mail, whatever it says now
    return {0, note};
}
