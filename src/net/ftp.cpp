#include "net/ftp.h"

#include "base/errors.h"
#include "base/format.h"
#include "base/text.h"
#include "net/firewall.h"
#include "os/log.h"

#include <algorithm>
#include <chrono>

std::atomic<uint32_t> ftp_idebug;

namespace {

using steady = std::chrono::steady_clock;

int left_until(steady::time_point end) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - steady::now());
    return int(std::max<int64_t>(left.count(), 0));
}

} // namespace

int ftp_get_line(int socket, std::string& line, size_t longest, int timeout_ms, browser_sign* browser) {
    const auto end = steady::now() + std::chrono::milliseconds(timeout_ms);
    size_t length = 0;
    line.clear();
    while (true) {
        char c;
        const int left = timeout_ms < 0 ? -1 : left_until(end);
        // From a peer that never stops there would be a byte at any time.
        const ssize_t got = left == 0 ? sys::fail(sys::etimedout) : socket_receive(socket, &c, 1, left);
        if (got < 0) {
            log_printf(LOG_DEBUG, "F_SERVER: get_line - recv error on socket %d (%s)\n", socket,
                       sys::error_text(sys::error()));
            return -1;
        }
        const bool has_closed = got == 0 && length == 0;
        if (has_closed || (browser && browser->seen_in({&c, size_t(got)}))) {
            return -2;
        }
        if (got == 0 || c == '\n') {
            break;
        }
        if (c != '\r' && ++length <= longest) {
            line += c == '\\' ? '/' : c;
        }
    }
    if (length > longest) {
        log_printf(LOG_DEBUG, "F_SERVER: a line of %zu characters is too long\n", length);
        line.clear();
    }
    return int(line.size());
}

// Many clients interrupt as in telnet first, by urgent data, behind which nobody can look.
bool ftp_abort_waits(int socket) {
    constexpr std::string_view INTERRUPT = "\xFF\xF4";
    char waiting[4096];
    const ssize_t size = host_socket_look(socket, waiting, sizeof waiting);
    return std::ranges::any_of(
        str_split({waiting, size_t(std::max<ssize_t>(size, 0))}, "\n"), [](std::string_view line) {
            return line.starts_with(INTERRUPT) || equal_without_case(line.substr(0, 4), "ABOR");
        });
}

int ftp_put_line(int socket, std::string_view text) {
    if (socket_send(socket, text.data(), text.size()) >= 0) {
        return 0;
    }
    log_printf(LOG_DEBUG, "F_SERVER: ftp_put_line error %d - %s\n", sys::error(),
               sys::error_text(sys::error()));
    return -1;
}

ftp_data_port::ftp_data_port(int control) : listener(socket_listen_beside(control)) {
    ip_endpoint local;
    if (socket_peer(control, peer) && socket_local(control, own) && socket_local(listener, local)) {
        own.port = socket_host_port(listener);
        const int place = firewall_open_port(local.port);
        opened = place >= 0 ? local.port : 0;
        if (place == -2) {
            log_printf(LOG_DEBUG, "F_SERVER: Failed to open port %d in firewall\n", local.port);
        }
    }
}

ftp_data_port::~ftp_data_port() {
    if (opened != 0) {
        firewall_close_port(opened);
    }
    socket_close(listener);
}

std::string ftp_data_port::text() const {
    const uint32_t address = own.address;
    return strprintf("%u,%u,%u,%u,%u,%u", address >> 24, address >> 16 & 255, address >> 8 & 255,
                     address & 255, own.port >> 8, own.port & 255);
}

int ftp_data_port::accept() const {
    const auto end = steady::now() + std::chrono::milliseconds(FTP_DATA_MS);
    ip_endpoint from;
    int socket;
    while ((socket = socket_accept(listener, from, left_until(end), peer.address)) >= 0 &&
           from.address != peer.address) {
        socket_close(socket);
    }
    return socket;
}
