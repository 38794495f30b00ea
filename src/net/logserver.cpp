#include "net/logserver.h"

#include "base/errors.h"
#include "base/ip4.h"
#include "hub/login.h"
#include "net/daemon.h"
#include "net/socket.h"
#include "os/log.h"
#include "sysvars/notify.h"

namespace {

constexpr int LOG_PAUSE_MS = 100;
constexpr int NOTIFY_PAUSE_MS = 500;

// Waits, and throws away what the client sends. False when it has left.
bool client_stays(int socket, int pause_ms) {
    char ignored[256];
    const ssize_t received = socket_receive(socket, ignored, sizeof ignored, pause_ms);
    return received > 0 || (received < 0 && sys::error() == sys::eagain);
}

// They tell what a burglar wants to know. True for everybody while the console has no accounts.
bool may_listen(const daemon_connection& connection) {
    constexpr uint32_t LOOPBACK = 0x7F000001;
    const uint32_t peer = connection.peer.address;
    return peer == LOOPBACK || (peer != 0 && peer == unit_let_in) ||
           login_required(login_kind::telnet) == login_state::open;
}

void refuse(const daemon_connection& connection) {
    constexpr std::string_view reason =
        "Since the console has accounts, only this machine and the unit that was let in may listen here.\r\n";
    socket_send(connection.socket, reason.data(), reason.size());
}

void debug_server(daemon_connection& connection) {
    log_printf(LOG_DEBUG, "DAEMON: launching debug server\n");
    logger_pipe* pipe = logger_attach(LOG_ERROR | LOG_DEBUG);
    if (!pipe) {
        log_printf(LOG_ERROR, "DAEMON: Error attaching to the logger\n");
        return;
    }
    char text[4096];
    bool sent = true;
    while (sent && may_listen(connection)) {
        const size_t length = logger_read_nowait(pipe, text, sizeof text);
        sent = length > 0 ? socket_send(connection.socket, text, length) >= 0
                          : client_stays(connection.socket, LOG_PAUSE_MS);
    }
    logger_detach(pipe);
    log_printf(LOG_DEBUG, "DAEMON: ending debug server\n");
}

void notify_server(daemon_connection& connection) {
    log_printf(LOG_DEBUG, "DAEMON: launching notification server\n");
    const int socket = connection.socket;
    const std::string name = ip4_text(connection.peer.address) + ":5202";
    const int handle = attach_notify_stream(name.c_str(), [socket](std::string_view text) {
        return socket_send(socket, text.data(), text.size()) >= 0;
    });
    while (handle >= 0 && !notify_stream_ended(handle) && client_stays(socket, NOTIFY_PAUSE_MS) &&
           may_listen(connection)) {
    }
    if (handle >= 0) {
        detach_notify_stream(handle);
    }
    log_printf(LOG_DEBUG, "DAEMON: ending notification server\n");
}

template <void (*serve)(daemon_connection&)> void listeners_only(daemon_connection& connection) {
    if (may_listen(connection)) {
        serve(connection);
    } else {
        refuse(connection);
    }
}

} // namespace

void logserver_init() {
    daemon_serve("debug", listeners_only<debug_server>);
    daemon_serve("notify_srv", listeners_only<notify_server>);
}
