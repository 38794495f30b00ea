#include "net/socket.h"

#include "base/errors.h"
#include "base/ip4.h"
#include "board/interfaces.h"
#include "board/options.h"
#include "board/resolver.h"
#include "net/waitany.h"
#include "os/timerfn.h"

#include <algorithm>
#include <array>
#include <thread>

namespace {

using steady = std::chrono::steady_clock;

constexpr std::chrono::seconds TO_DELIVER(30);

std::atomic<firewall_check> firewall = nullptr;
std::atomic<host_lookup> host_table = nullptr;
thread_local waiting_note* note = nullptr;

constexpr int error_numbers[] = {
    0,              // none
    sys::eagain,    // again
    sys::etimedout, // timed_out
    sys::econnrefused,
    sys::ehostunreach,
    sys::econnreset, // closed
    sys::eaddrinuse,
    sys::enxio,
    sys::eacces,
    sys::einval,
    sys::enomem,
    sys::eio,
};

template <class T> T checked(T result) {
    if (result < 0) {
        sys::set_error(error_numbers[int(host_socket_cause())]);
    }
    return result;
}

uint32_t bind_address() {
    return ip4_address(options.bind).value_or(0);
}

bool loopback(uint32_t address) {
    return address >> 24 == 127;
}

// Units on one machine know each other by their loopback addresses. 0: the host chooses.
uint32_t source_towards(uint32_t address) {
    return loopback(address) && loopback(bind_address()) ? bind_address() : 0;
}

// 0 stays "any port"
bool host_port(uint16_t nominal, uint16_t& port) {
    const int sum = nominal == 0 ? 0 : nominal + options.port_offset;
    port = uint16_t(sum);
    return sum <= 0xFFFF;
}

uint16_t nominal_port(uint16_t port) {
    return port >= options.port_offset ? uint16_t(port - options.port_offset) : port;
}

bool on_this_machine(uint32_t address) {
    return address == 0 || loopback(address) ||
           std::ranges::any_of(host_interfaces(), [address](const host_interface& one) {
               return std::ranges::find(one.addresses, address, &host_interface::address::own) !=
                      one.addresses.end();
           });
}

bool served_by_unit(ip_endpoint place) {
    return std::ranges::any_of(host_tcp_sockets(), [place](const tcp_socket& own) {
        return own.listens && own.local.port == place.port &&
               (own.local.address == 0 || own.local.address == place.address);
    });
}

bool permitted(ip_endpoint peer, uint16_t port, bool udp) {
    const firewall_check check = firewall;
    return !check || check(peer, port, udp);
}

int remaining(steady::time_point deadline) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - steady::now()).count();
    return int(std::max<int64_t>(left, 0));
}

// Tries first: mostly there is no need to wait.
template <class CALL> ssize_t when_ready(int socket, uint32_t wanted, int timeout_ms, CALL call) {
    while (true) {
        const ssize_t result = call();
        if (note && note->is_cut_off) { // else a shut-down would pass for the end of a file
            return sys::fail(sys::econnreset);
        }
        if (result >= 0 || host_socket_cause() != socket_cause::again) {
            return checked(result);
        }
        const int events = timeout_ms == 0 ? 0 : socket_wait(socket, wanted, timeout_ms);
        if (events <= 0) {
            return events < 0 ? checked(-1) : sys::fail(sys::eagain);
        }
    }
}

void take_off(std::span<std::string_view> pieces, size_t sent) {
    for (std::string_view& piece : pieces) {
        const size_t size = std::min(sent, piece.size());
        piece.remove_prefix(size);
        sent -= size;
    }
}

size_t pieces_done(std::span<const std::string_view> pieces) {
    const auto next = std::ranges::find_if(pieces, [](std::string_view piece) { return !piece.empty(); });
    return size_t(next - pieces.begin());
}

ssize_t stream_read(void* cookie, char* buffer, size_t size) {
    const ssize_t received = socket_receive(int(reinterpret_cast<intptr_t>(cookie)), buffer, size);
    return received < 0 ? -1 : received;
}

ssize_t stream_write(void* cookie, const char* data, size_t size) {
    return socket_send(int(reinterpret_cast<intptr_t>(cookie)), data, size) < 0 ? 0 : ssize_t(size);
}

} // namespace

int socket_listen(uint16_t port, int backlog) {
    uint16_t bound;
    if (!host_port(port, bound)) {
        return sys::fail(sys::einval);
    }
    return checked(host_socket_listen({bind_address(), bound}, backlog));
}

std::string socket_listen_problem(uint16_t port) {
    const std::string shown = std::to_string(port + options.port_offset);
    switch (sys::error()) {
    case sys::enxio:
        return "this machine has no address " + options.bind;
    case sys::eacces:
        return "only root may open port " + shown;
    case sys::einval:
        return "there is no port " + shown;
    default:
        return "another program uses port " + shown;
    }
}

int socket_listen_beside(int connection) {
    ip_endpoint own;
    return checked(host_socket_local(connection, own) ? host_socket_listen({own.address, 0}, 2) : -1);
}

int socket_accept(int listener, ip_endpoint& peer, int timeout_ms, uint32_t awaited) {
    const auto deadline = steady::now() + std::chrono::milliseconds(timeout_ms);
    while (true) {
        const int socket = host_socket_accept(listener, peer);
        if (socket < 0) {
            if (host_socket_cause() != socket_cause::again) {
                return checked(socket);
            }
            const int events = socket_wait(listener, SOCKET_READ, timeout_ms < 0 ? -1 : remaining(deadline));
            if (events <= 0) {
                return events < 0 ? checked(-1) : sys::fail(sys::eagain);
            }
            continue;
        }
        ip_endpoint local;
        if (peer.address == awaited || (socket_local(socket, local) && permitted(peer, local.port, false))) {
            return socket;
        }
        socket_close(socket);
    }
}

int socket_connect(ip_endpoint to, int timeout_ms) {
    if (loopback(to.address) && !host_port(to.port, to.port)) {
        return sys::fail(sys::einval);
    }
    return checked(host_socket_connect(to, timeout_ms, source_towards(to.address)));
}

int socket_connect_named(ip_endpoint to, int timeout_ms) {
    return checked(host_socket_connect(to, timeout_ms));
}

int socket_connect_for_guest(ip_endpoint to, int timeout_ms) {
    ip_endpoint place = to;
    const bool exists = !loopback(to.address) || host_port(to.port, place.port);
    const bool may_reach = exists && (!on_this_machine(to.address) || served_by_unit(place));
    return may_reach ? socket_connect(to, timeout_ms) : sys::fail(sys::eacces);
}

int socket_udp(uint16_t port) {
    uint16_t bound;
    if (!host_port(port, bound)) {
        return sys::fail(sys::einval);
    }
    // A socket that only asks must reach hosts beyond the address that the servers are bound to.
    return checked(host_socket_udp({port == 0 ? 0 : bind_address(), bound}));
}

void socket_keep_alive(int socket, int seconds) {
    host_socket_keep_alive(socket, seconds);
}

void socket_close(int socket) {
    if (socket >= 0) {
        host_socket_close(socket);
    }
}

void socket_abandon(int socket) {
    if (socket >= 0) {
        host_socket_abandon(socket);
    }
}

void socket_shutdown(int socket) {
    host_socket_shutdown(socket, true);
}

void socket_finish(int socket, int patience_ms) {
    host_socket_shutdown(socket, false);
    const auto deadline = steady::now() + std::chrono::milliseconds(std::max(patience_ms, 1000));
    char unread[4096];
    while (socket_receive(socket, unread, sizeof unread, remaining(deadline)) > 0) {
    }
}

bool socket_finish_delivered(int socket) {
    constexpr int PATIENCE_MS = 2000; // some peers leave it to us to close
    const auto deadline = steady::now() + TO_DELIVER;
    int left;
    while ((left = host_socket_unconfirmed(socket)) > 0 && steady::now() < deadline) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    if (left != 0) {
        return false;
    }
    host_socket_shutdown(socket, false);
    char unread[4096];
    ssize_t received;
    while ((received = socket_receive(socket, unread, sizeof unread, PATIENCE_MS)) > 0 &&
           steady::now() < deadline) {
    }
    return received >= 0 || sys::error() != sys::econnreset;
}

bool socket_wait_delivered(int socket) {
    auto deadline = steady::now() + TO_DELIVER;
    int left = host_socket_unconfirmed(socket);
    while (left > 0 && steady::now() < deadline) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        const int before = std::exchange(left, host_socket_unconfirmed(socket));
        if (left < before) {
            deadline = steady::now() + TO_DELIVER;
        }
    }
    return left == 0;
}

ssize_t socket_send(int socket, const void* data, size_t size, int timeout_ms) {
    const std::string_view piece(static_cast<const char*>(data), size);
    return socket_send_pieces(socket, {&piece, 1}, timeout_ms);
}

ssize_t socket_send_pieces(int socket, std::span<const std::string_view> pieces, int timeout_ms) {
    std::array<std::string_view, 16> copies;
    std::span rest = std::span(copies).first(std::min(pieces.size(), copies.size()));
    std::ranges::copy(pieces.first(rest.size()), rest.begin());
    size_t total = 0;
    while (!(rest = rest.subspan(pieces_done(rest))).empty()) {
        const ssize_t sent =
            when_ready(socket, SOCKET_WRITE, timeout_ms, [&] { return host_socket_send(socket, rest); });
        if (sent < 0) {
            return sys::error() == sys::eagain ? sys::fail(sys::etimedout) : sent;
        }
        total += size_t(sent);
        take_off(rest, size_t(sent));
    }
    return ssize_t(total);
}

ssize_t socket_receive(int socket, void* buffer, size_t size, int timeout_ms) {
    return when_ready(socket, SOCKET_READ, timeout_ms,
                      [&] { return host_socket_receive(socket, buffer, size); });
}

ssize_t socket_send_to(int socket, const void* data, size_t size, ip_endpoint to) {
    const std::string_view piece(static_cast<const char*>(data), size);
    return socket_send_pieces_to(socket, {&piece, 1}, to);
}

ssize_t socket_reply(int socket, const void* data, size_t size, ip_endpoint from) {
    return checked(host_socket_send_to(socket, data, size, from));
}

ssize_t socket_reply_pieces(int socket, std::span<const std::string_view> pieces, ip_endpoint from) {
    return checked(host_socket_send_pieces_to(socket, pieces, from));
}

ssize_t socket_receive_from(int socket, void* buffer, size_t size, ip_endpoint& from, int timeout_ms) {
    ip_endpoint local;
    socket_local(socket, local);
    const auto deadline = steady::now() + std::chrono::milliseconds(timeout_ms);
    while (true) {
        const int events = host_socket_wait(socket, SOCKET_READ, timeout_ms < 0 ? -1 : remaining(deadline));
        if (events <= 0) {
            return events < 0 ? checked(-1) : sys::fail(sys::eagain);
        }
        if (events & SOCKET_GONE) {
            return sys::fail(sys::econnreset);
        }
        const ssize_t received = host_socket_receive_from(socket, buffer, size, from);
        if (received < 0) {
            if (host_socket_cause() != socket_cause::again) {
                return checked(received);
            }
        } else if (permitted(from, local.port, true)) {
            return received;
        }
    }
}

std::span<const host_datagram> socket_receive_many(int socket, host_datagram_buffer& buffer, int timeout_ms) {
    std::span<host_datagram> found = buffer.receive(socket);
    if (found.empty() && host_socket_wait(socket, SOCKET_READ, timeout_ms) > 0) {
        found = buffer.receive(socket);
    }
    ip_endpoint local;
    if (found.empty() || !socket_local(socket, local)) {
        return {};
    }
    const auto refused = std::ranges::remove_if(found, [&local](const host_datagram& datagram) {
        return !permitted(datagram.from, local.port, true);
    });
    return found.first(found.size() - refused.size());
}

size_t socket_send_many(int socket, std::span<const datagram_pieces> datagrams, ip_endpoint to) {
    if (loopback(to.address) && !host_port(to.port, to.port)) {
        return 0;
    }
    return size_t(std::max(host_socket_send_many(socket, datagrams, to, source_towards(to.address)), 0));
}

int socket_path_mtu(uint32_t address) {
    return host_path_mtu(address);
}

void socket_receive_buffer(int socket, int bytes) {
    host_socket_receive_buffer(socket, bytes);
}

int socket_udp_group(ip_endpoint group, uint32_t interface) {
    const int socket = checked(host_socket_udp(group));
    if (socket >= 0 &&
        checked(host_socket_join(socket, group.address, socket_served_address(interface))) < 0) {
        socket_close(socket);
        return -1;
    }
    return socket;
}

int socket_multicast_from(int socket, uint32_t interface) {
    return checked(host_socket_multicast_from(socket, socket_served_address(interface)));
}

uint32_t socket_served_address(uint32_t interface) {
    const uint32_t served = bind_address();
    return served != 0 ? served : interface;
}

ssize_t socket_send_pieces_to(int socket, std::span<const std::string_view> pieces, ip_endpoint to) {
    if (loopback(to.address) && !host_port(to.port, to.port)) {
        return sys::fail(sys::einval);
    }
    return checked(host_socket_send_pieces_to(socket, pieces, to, source_towards(to.address)));
}

int OS_SOCK_IS_CONNECTED(int socket) {
    return socket >= 0 && host_socket_wait(socket, SOCKET_GONE, 0) == 0;
}

void waiting_note::set(int awaited) {
    std::lock_guard guard(lock);
    socket = awaited;
    since = steady::now();
}

int socket_wait(int socket, uint32_t events, int timeout_ms) {
    if (note) {
        note->set(socket);
    }
    const int found = host_socket_wait(socket, events, timeout_ms);
    if (note) {
        note->set(-1);
    }
    return found;
}

void socket_wait_any(std::span<const socket_interest> sockets, int timeout_ms) {
    if (note) {
        note->set(sockets.front().socket);
    }
    host_socket_wait_any(sockets, timeout_ms);
    if (note) {
        note->set(-1);
    }
}

void socket_note_waits(waiting_note* own) {
    note = own;
}

bool socket_readable(int socket, int timeout_ms) {
    return socket_wait(socket, SOCKET_READ, timeout_ms) > 0;
}

bool socket_peer(int socket, ip_endpoint& peer) {
    return host_socket_peer(socket, peer);
}

bool socket_local(int socket, ip_endpoint& local) {
    if (!host_socket_local(socket, local)) {
        return false;
    }
    local.port = nominal_port(local.port);
    return true;
}

uint16_t socket_host_port(int socket) {
    ip_endpoint local;
    return host_socket_local(socket, local) ? local.port : 0;
}

FILE* socket_stream(int socket, const char* mode) {
    const cookie_io_functions_t calls = {stream_read, stream_write, nullptr, nullptr};
    FILE* stream = fopencookie(reinterpret_cast<void*>(intptr_t(socket)), mode, calls);
    if (stream && *mode == 'r') {
        std::setvbuf(stream, nullptr, _IONBF, 0); // so that socket_readable() tells of every waiting byte
    }
    return stream;
}

bool net_resolve_here(const char* name, uint32_t& address) {
    if (const auto dotted = ip4_address(name)) {
        address = *dotted;
        return true;
    }
    const host_lookup lookup = host_table;
    return lookup && lookup(name, address);
}

resolve_status net_resolve(const char* name, uint32_t& address) {
    if (net_resolve_here(name, address)) {
        return resolve_status::found;
    }
    switch (host_resolve(name, address)) {
    case resolve_result::found:
        return resolve_status::found;
    case resolve_result::unknown:
        return resolve_status::unknown_name;
    default:
        return resolve_status::failed;
    }
}

void socket_set_firewall(firewall_check check) {
    firewall = check;
}

void socket_set_host_table(host_lookup lookup) {
    host_table = lookup;
}
