#include "net/telnet.h"

#include "base/errors.h"
#include "base/text.h"
#include "board/waits.h"
#include "hub/tool.h"
#include "net/connection.h"
#include "net/daemon.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/os.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace {

constexpr int SUBOPTION_MS = 100;
constexpr size_t MAX_SUBOPTION = 64;
constexpr int TELNET_PORT = 23;

std::atomic<telnet_console> console = nullptr;

void answer(std::initializer_list<int> bytes) {
    FILE* output = OS_THREAD_STDOUT_GET();
    for (int byte : bytes) {
        std::putc(byte, output);
    }
    std::fflush(output);
}

bool positive(int command) {
    return command == TELNET_WILL || command == TELNET_DO;
}

// What acknowledges, or for a refusal the opposite of it
int reply_to(int command, bool agree) {
    const bool asks_us = command == TELNET_DO || command == TELNET_DONT;
    if (asks_us) {
        return agree ? TELNET_WILL : TELNET_WONT;
    }
    return agree ? TELNET_DO : TELNET_DONT;
}

bool next_byte(int socket, int& byte, int timeout_ms) {
    uint8_t received;
    if (socket_receive(socket, &received, 1, timeout_ms) != 1) {
        return false;
    }
    byte = received;
    return true;
}

void ask_terminal_type() {
    answer({TELNET_IAC, TELNET_SB, TELNET_TERMINAL_TYPE, 1, TELNET_IAC, TELNET_SE});
}

void receive_known_option(telnet_state& session, int command, int option) {
    telnet_agreement& state = session.options[size_t(option)];
    if (positive(command)) {
        if (state == telnet_agreement::agreed) {
            return;
        }
        if (state == telnet_agreement::off) {
            answer({TELNET_IAC, reply_to(command, true), option});
        }
        state = telnet_agreement::agreed;
        if (option == TELNET_TERMINAL_TYPE) {
            ask_terminal_type();
        }
        return;
    }
    if (state == telnet_agreement::agreed) {
        answer({TELNET_IAC, reply_to(command, false), option});
    }
    state = telnet_agreement::off;
}

// The socket of an open "/tool/telnet/..." path. A connection that was made here ends with the last of them,
// and after it the line that was dialled for it.
class telnet_link {
  public:
    telnet_link(int connected, bool own, std::unique_ptr<profile_line> dialled)
        : socket(connected), made_here(own), line(std::move(dialled)) {}
    ~telnet_link() {
        if (made_here) {
            socket_close(socket);
        }
    }
    telnet_link(const telnet_link&) = delete;
    telnet_link& operator=(const telnet_link&) = delete;

    const int socket;
    const bool made_here;

  private:
    const std::unique_ptr<profile_line> line; // null in a network that is always there
};

class telnet_device : public tool_device {
  public:
    explicit telnet_device(std::shared_ptr<telnet_link> connection) : link(std::move(connection)) {}
    void closing() override { closed = true; } // others may still use the connection
    ssize_t read(void* buffer, size_t size) override {
        const host_waits_until limit(closed);
        return socket_receive(link->socket, buffer, size);
    }
    ssize_t write(const void* data, size_t size) override {
        const host_waits_until limit(closed);
        return socket_send(link->socket, data, size);
    }
    int ioctl(uint32_t command, void* argument) override {
        if (command != 1) {
            return -1;
        }
        *static_cast<int*>(argument) = link->socket;
        return 0;
    }

  private:
    const std::shared_ptr<telnet_link> link;
    std::atomic<bool> closed = false;
};

std::mutex links_lock;
std::map<int, std::weak_ptr<telnet_link>> links;

std::unique_ptr<tool_device> open_link(int socket, bool made_here,
                                       std::unique_ptr<profile_line> line = nullptr) {
    std::lock_guard guard(links_lock);
    std::erase_if(links, [](const auto& entry) { return entry.second.expired(); });
    std::shared_ptr<telnet_link> link = links[socket].lock();
    if (!link) {
        link = std::make_shared<telnet_link>(socket, made_here, std::move(line));
        links[socket] = link;
    }
    return std::make_unique<telnet_device>(std::move(link));
}

std::unique_ptr<tool_device> connect_to(const std::vector<std::string>& words) {
    const std::string& host = words[0];
    const std::string profile = words.size() > 1 ? words[1] : "ETHER";
    const int port = words.size() > 2 ? std::atoi(words[2].c_str()) : 0;
    if (port < 0 || port > 0xFFFF) {
        sys::set_error(sys::einval);
        return nullptr;
    }
    std::unique_ptr<profile_line> line;
    if (!net_is_ether(profile)) {
        log_printf(LOG_DEBUG, "TN_DRV: Dialling out for connection\n");
        line = std::make_unique<profile_line>(profile); // before the host is looked up over it
        if (!line->is_up()) {
            log_printf(LOG_DEBUG, "TN_DRV: Dialout (%s) failed\n", profile.c_str());
            sys::set_error(sys::enxio);
            return nullptr;
        }
    }
    ip_endpoint to{0, uint16_t(port)};
    if (net_resolve(host.c_str(), to.address) != resolve_status::found) {
        log_printf(LOG_DEBUG, "TN_DRV: Host %s not known\r\n", host.c_str());
        sys::set_error(sys::ehostunreach);
        return nullptr;
    }
    const int socket = port ? socket_connect_named(to) : socket_connect({to.address, TELNET_PORT});
    if (socket < 0) {
        log_printf(LOG_DEBUG, "TN_DRV: connection failed to %s (%d/%s)\n", host.c_str(), sys::error(),
                   sys::error_text(sys::error()));
        return nullptr;
    }
    log_printf(LOG_DEBUG, "TN_DRV: connected to socket %d\n", socket);
    return open_link(socket, true, std::move(line));
}

// name is "telnet/NUMBER" or "telnet/HOST[/PROFILE[/PORT]]", with "/" or "\".
std::unique_ptr<tool_device> open_telnet(const char* name, uint32_t) {
    const std::vector<std::string_view> pieces = str_split(name, std::strchr(name, '/') ? "/" : "\\");
    const std::vector<std::string> words(pieces.begin() + 1, pieces.end());
    if (words.empty() || words[0].empty()) {
        log_printf(LOG_DEBUG, "TN_DRV: No slashes found in path %s\n", name);
        sys::set_error(sys::enoent);
        return nullptr;
    }
    if (!str_is_digits(words[0])) {
        return connect_to(words);
    }
    const int socket = std::atoi(words[0].c_str());
    ip_endpoint peer;
    if (!socket_peer(socket, peer)) {
        sys::set_error(sys::ebadf);
        return nullptr;
    }
    return open_link(socket, false);
}

void telnet_server(daemon_connection& connection) {
    const telnet_console run = console;
    FILE* input = socket_stream(connection.socket, "r");
    FILE* output = socket_stream(connection.socket, "w");
    if (run && input && output) {
        log_printf(LOG_DEBUG, "DAEMON: Telnet server on socket %d\n", connection.socket);
        host_socket_no_delay(connection.socket, true); // each key's echo at once
        FILE* own_input = OS_THREAD_STDIN_GET();
        FILE* own_output = OS_THREAD_STDOUT_GET();
        OS_THREAD_STDIN_SET(input);
        OS_THREAD_STDOUT_SET(output);
        run(connection.socket);
        OS_THREAD_STDIN_SET(own_input);
        OS_THREAD_STDOUT_SET(own_output);
    }
    for (FILE* stream : {input, output}) {
        if (stream) {
            std::fclose(stream);
        }
    }
    socket_finish(connection.socket);
}

} // namespace

void t_server_send_option(telnet_state& session, int option, int command, bool agreed) {
    if (size_t(option) < session.options.size()) {
        session.options[size_t(option)] = !positive(command) ? telnet_agreement::off
                                          : agreed           ? telnet_agreement::agreed
                                                             : telnet_agreement::asked;
    }
    if (session.socket >= 0 && !session.silent) {
        answer({TELNET_IAC, command, option});
    }
}

void t_server_set_echo(telnet_state& session, int mode) {
    if (mode == session.echo_mode) {
        return;
    }
    session.echo_mode = mode;
    if (session.socket >= 0) {
        const bool client_echoes = mode == 1 && session.line_mode_seen;
        t_server_send_option(session, TELNET_ECHO, client_echoes ? TELNET_WONT : TELNET_WILL, true);
    }
}

void t_server_erase_char(telnet_state& session) {
    FILE* output = OS_THREAD_STDOUT_GET();
    if (session.socket < 0) {
        std::fputs("\b", output);
    } else if (session.echo_mode != 0) {
        std::fputs(session.terminal == telnet_terminal::tty     ? "\b \b"
                   : session.terminal == telnet_terminal::other ? "\x1B[D \x1B[D"
                                                                : "\b",
                   output);
    }
}

void t_server_receive_option(telnet_state& session, int command, int option) {
    session.client_answers = true;
    switch (option) {
    case TELNET_ECHO:
    case TELNET_BINARY:
    case TELNET_TERMINAL_TYPE:
        receive_known_option(session, command, option);
        return;
    case TELNET_LINE_MODE:
        session.line_mode_seen = true;
        if (const int mode = session.echo_mode; mode != 0) {
            session.echo_mode = 0;
            t_server_set_echo(session, mode);
        }
        break;
    default:
        break;
    }
    if (positive(command)) {
        answer({TELNET_IAC, reply_to(command, false), option});
    }
}

void t_server_suboption(telnet_state& session) {
    std::string data;
    int byte = 0;
    while (data.size() < MAX_SUBOPTION && next_byte(session.socket, byte, SUBOPTION_MS)) {
        data += char(byte);
        if (data.ends_with("\xFF\xF0")) {
            data.resize(data.size() - 2);
            const bool names_terminal = data.size() >= 2 && data[0] == TELNET_TERMINAL_TYPE && data[1] == 0;
            if (names_terminal) {
                session.terminal =
                    data.compare(2, 3, "tty") == 0 ? telnet_terminal::tty : telnet_terminal::other;
            }
            return;
        }
    }
    log_printf(LOG_DEBUG, "T_SERVER: error processing suboption (%d)\n", int(data.size()));
}

void telnet_set_console(telnet_console run) {
    console = run;
    daemon_serve("telnet", telnet_server);
}

void tn_drv_init() {
    tool_register("telnet", open_telnet);
}
