#include "websrv/forwarding.h"

#include "base/errors.h"
#include "base/text.h"
#include "display/connectionstring.h"
#include "display/voutput.h"
#include "net/listener.h"
#include "net/socket.h"
#include "net/url.h"
#include "net/zqsock.h"
#include "websrv/viewers.h"

#include <algorithm>
#include <array>
#include <span>

namespace {

constexpr std::string_view OWN_ARGUMENTS[] = {
    "slaveip=", "opchan=", "proxymode=", "proxypri=", "proxyretry="};

// All that follows comes from the other unit, and is never a page of this one.
constexpr std::string_view HEAD = "HTTP/1.0 200 OK\r\n"
                                  "Content-Security-Policy: sandbox\r\n"
                                  "X-Content-Type-Options: nosniff\r\n";

std::string question(const forward_request& wanted) {
    std::string text = wanted.function + "?";
    for (const std::string& piece : wanted.pieces) {
        const auto is_own = [&piece](std::string_view name) {
            return str_nicmp(piece, name, name.size()) == 0;
        };
        if (std::ranges::none_of(OWN_ARGUMENTS, is_own)) {
            text += (text.ends_with('?') ? "" : "&") + piece;
        }
    }
    return text;
}

struct url_handle {
    url_handle() : number(url_new()) {}
    ~url_handle() { close_url(number); }
    url_handle(const url_handle&) = delete;
    url_handle& operator=(const url_handle&) = delete;
    const int number;
};

// Also while nothing comes for long: only the client knows how long he wants to wait.
ssize_t receive(int url, int client, std::span<char> room) {
    for (;;) {
        const ssize_t size = url_recv_direct(url, room.data(), room.size());
        if (size >= 0 || sys::error() != sys::eagain || !OS_SOCK_IS_CONNECTED(client)) {
            return size;
        }
    }
}

} // namespace

int forward_pictures(web_answer& to, const forward_request& wanted) {
    if (!to.client().sees_all || !voutput_knows_unit(wanted.unit)) {
        return 403;
    }
    const viewer_place place(to);
    if (!place) {
        return 503;
    }
    const std::string asked = question(wanted);
    const shown_meanwhile shown(wanted.segment, wanted.unit + "/" + asked);
    const url_handle url;
    if (open_url(url.number, str_copy_lower(wanted.unit), asked) != 0) {
        return 503;
    }
    const only_waiting waiting;
    int look = 100; // ticks between two looks at the client
    url_ioctl(url.number, URL_TIMEOUT, &look);
    const int socket = to.connection();
    std::array<char, 65536> buffer;
    for (std::string_view piece = HEAD; zq_write(socket, piece) >= 0;) {
        const ssize_t size = receive(url.number, to.socket, buffer);
        if (size <= 0) {
            break;
        }
        piece = {buffer.data(), size_t(size)};
    }
    return 200;
}
