#include "net/zqsock.h"

#include "base/errors.h"
#include "net/socket.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <shared_mutex>
#include <unordered_map>

namespace {

constexpr int WRITE_TIME_MS = 30000;
constexpr size_t LARGE_PIECE = 16384;
constexpr size_t LARGE_FILE = 65536;

std::shared_mutex sessions_lock;
std::unordered_map<int, std::shared_ptr<tls_session>> sessions;
std::atomic<size_t> session_count = 0;

constexpr int NO_SOCKET = -1;
thread_local zq_collect* collecting = nullptr;

bool wait_until(int socket, uint32_t wanted, int timeout_ms) {
    const int events = wanted ? socket_wait(socket, wanted, timeout_ms) : -1;
    if (events <= 0) {
        sys::set_error(events < 0 ? sys::econnreset : sys::eagain);
    }
    return events > 0;
}

ssize_t write_now(int socket, std::string_view data) {
    const std::shared_ptr<tls_session> session = sock_ssl(socket);
    if (!session) {
        return socket_send(socket, data.data(), data.size(), WRITE_TIME_MS);
    }
    const size_t size = data.size();
    while (!data.empty()) {
        uint32_t wanted = 0;
        const ssize_t sent = session->send(data, wanted);
        if (sent > 0) {
            data.remove_prefix(size_t(sent));
        } else if (!wait_until(socket, wanted, WRITE_TIME_MS)) {
            return -1;
        }
    }
    return ssize_t(size);
}

} // namespace

void sock_assign_ssl(int socket, std::shared_ptr<tls_session> session) {
    std::lock_guard guard(sessions_lock);
    sessions[socket] = std::move(session);
    session_count = sessions.size();
}

void sock_remove_ssl(int socket) {
    std::lock_guard guard(sessions_lock);
    sessions.erase(socket);
    session_count = sessions.size();
}

std::shared_ptr<tls_session> sock_ssl(int socket) {
    if (session_count == 0) {
        return nullptr;
    }
    std::shared_lock guard(sessions_lock);
    const auto found = sessions.find(socket);
    return found == sessions.end() ? nullptr : found->second;
}

ssize_t zq_write(int socket, std::string_view text) {
    if (collecting && collecting->target() == socket) {
        return collecting->add(text) ? ssize_t(text.size()) : -1;
    }
    return write_now(socket, text);
}

ssize_t zq_write_pieces(int socket, std::span<const std::string_view> pieces) {
    if (!collecting && !sock_ssl(socket)) {
        return socket_send_pieces(socket, pieces, WRITE_TIME_MS);
    }
    const zq_collect together(socket);
    ssize_t total = 0;
    for (const std::string_view piece : pieces) {
        if (zq_write(socket, piece) < 0) {
            return -1;
        }
        total += ssize_t(piece.size());
    }
    return total;
}

ssize_t zq_write_file(int socket, std::string_view header, const memory_file& contents) {
    const std::string_view bytes = contents.view();
    if (bytes.size() < LARGE_FILE || collecting || sock_ssl(socket)) {
        const std::array<std::string_view, 2> pieces = {header, bytes};
        return zq_write_pieces(socket, pieces);
    }
    if (host_socket_send_more(socket, header) != ssize_t(header.size())) {
        return -1;
    }
    for (size_t offset = 0; offset < bytes.size();) {
        const ssize_t sent = contents.send(socket, offset);
        if (sent > 0) {
            offset += size_t(sent);
        } else if (host_socket_cause() != socket_cause::again ||
                   !wait_until(socket, SOCKET_WRITE, WRITE_TIME_MS)) {
            return -1;
        }
    }
    return ssize_t(header.size() + bytes.size());
}

ssize_t zq_write(int socket, const void* data, size_t size) {
    return zq_write(socket, std::string_view(static_cast<const char*>(data), size));
}

ssize_t zq_receive(int socket, void* buffer, size_t size, int timeout_ms) {
    if (collecting && collecting->target() == socket) {
        collecting->flush();
    }
    const std::shared_ptr<tls_session> session = sock_ssl(socket);
    if (!session) {
        return socket_receive(socket, buffer, size, timeout_ms);
    }
    while (true) {
        uint32_t wanted = 0;
        const ssize_t received = session->receive(buffer, size, wanted);
        if (received >= 0 || !wait_until(socket, wanted, timeout_ms)) {
            return received;
        }
    }
}

ssize_t zq_read(int socket, void* buffer, size_t size) {
    return zq_receive(socket, buffer, size, -1);
}

bool zq_is_connected(int socket) {
    if (collecting && collecting->target() == socket) {
        collecting->flush();
    }
    return OS_SOCK_IS_CONNECTED(socket);
}

void zq_finish(int socket, int patience_ms) {
    if (collecting && collecting->target() == socket) {
        collecting->flush();
    }
    if (const std::shared_ptr<tls_session> session = sock_ssl(socket)) {
        session->close();
    }
    socket_finish(socket, patience_ms);
}

zq_collect::zq_collect(int connected) : socket(connected), outer(collecting) {
    if (!outer || outer->target() != connected) { // else the outer one goes on, and keeps the order
        collecting = this;
    }
}

zq_collect::zq_collect(std::string& text) : socket(NO_SOCKET), kept(&text), outer(collecting) {
    collecting = this;
}

zq_collect::~zq_collect() {
    if (collecting == this) {
        flush();
        collecting = outer;
    }
}

bool zq_collect::add(std::string_view text) {
    if (kept) {
        *kept += text;
        return true;
    }
    if (waiting.size() + text.size() < LARGE_PIECE) {
        waiting += text;
        return !broken;
    }
    if (!flush()) {
        return false;
    }
    if (text.size() < LARGE_PIECE) {
        waiting = text;
        return true;
    }
    broken = write_now(socket, text) < 0;
    return !broken;
}

bool zq_collect::flush() {
    if (!waiting.empty() && !broken) {
        broken = write_now(socket, waiting) < 0;
    }
    waiting.clear();
    return !broken;
}
