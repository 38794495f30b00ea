#include "board/sockets.h"

#include "board/waits.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <linux/errqueue.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/ip_icmp.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/select.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

namespace {

sockaddr_in to_host(ip_endpoint point) {
    sockaddr_in name{};
    name.sin_family = AF_INET;
    name.sin_addr.s_addr = htonl(point.address);
    name.sin_port = htons(point.port);
    return name;
}

ip_endpoint from_host(const sockaddr_in& name) {
    return {ntohl(name.sin_addr.s_addr), ntohs(name.sin_port)};
}

int set_option(int socket, int level, int option, int value) {
    return setsockopt(socket, level, option, &value, sizeof value);
}

// A thread that may have to end looks again and again whether it has to.
int poll_while_wanted(pollfd& entry, int timeout_ms) {
    constexpr int LOOK_MS = 100;
    if (timeout_ms == 0 || !host_waits_until::are_limited()) {
        return poll(&entry, 1, timeout_ms);
    }
    int found = 0;
    for (int left = timeout_ms; found == 0 && left != 0;) {
        if (host_waits_until::are_over()) {
            return poll(nullptr, 0, 1); // who waits in a loop doesn't keep a core busy
        }
        const int part = left < 0 ? LOOK_MS : std::min(left, LOOK_MS);
        found = poll(&entry, 1, part);
        left -= left < 0 ? 0 : part;
    }
    return found;
}

// Closes the socket and leaves the cause of its failure.
int give_up(int socket, int cause) {
    close(socket);
    errno = cause;
    return -1;
}

int bound_socket(int type, ip_endpoint at) {
    const int socket = ::socket(AF_INET, type | SOCK_CLOEXEC, 0);
    if (socket < 0) {
        return -1;
    }
    // With this option the host may also choose a port that another socket has.
    set_option(socket, SOL_SOCKET, SO_REUSEADDR, at.port != 0);
    const sockaddr_in name = to_host(at);
    const int result = bind(socket, reinterpret_cast<const sockaddr*>(&name), sizeof name);
    return result == 0 ? socket : give_up(socket, errno);
}

// Tells a datagram from which of the host's addresses it leaves.
class source_address {
  public:
    explicit source_address(uint32_t address) : wanted(address != 0) {
        auto* part = reinterpret_cast<cmsghdr*>(control);
        part->cmsg_level = IPPROTO_IP;
        part->cmsg_type = IP_PKTINFO;
        part->cmsg_len = CMSG_LEN(sizeof(in_pktinfo));
        in_pktinfo info{};
        info.ipi_spec_dst.s_addr = htonl(address);
        std::memcpy(CMSG_DATA(part), &info, sizeof info);
    }
    void put_into(msghdr& message) {
        message.msg_control = wanted ? control : nullptr;
        message.msg_controllen = wanted ? sizeof control : 0;
    }

  private:
    bool wanted;
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(in_pktinfo))] = {};
};

ssize_t send_pieces(int socket, std::span<const std::string_view> pieces, sockaddr_in* to, uint32_t from) {
    std::array<iovec, 16> vectors;
    const size_t count = std::min(pieces.size(), vectors.size());
    for (size_t i = 0; i < count; ++i) {
        vectors[i] = {const_cast<char*>(pieces[i].data()), pieces[i].size()};
    }
    msghdr message{};
    message.msg_name = to;
    message.msg_namelen = to ? sizeof *to : 0;
    message.msg_iov = vectors.data();
    message.msg_iovlen = count;
    source_address source(from);
    source.put_into(message);
    return sendmsg(socket, &message, MSG_NOSIGNAL);
}

bool named(int (*call)(int, sockaddr*, socklen_t*), int socket, ip_endpoint& point) {
    sockaddr_in name{};
    socklen_t size = sizeof name;
    if (call(socket, reinterpret_cast<sockaddr*>(&name), &size) != 0 || name.sin_family != AF_INET) {
        return false;
    }
    point = from_host(name);
    return true;
}

// There may be thousands of clients, and some libraries can't wait for descriptors from FD_SETSIZE on.
int leave_low_ones_free(int socket) {
    const int high = fcntl(socket, F_DUPFD_CLOEXEC, FD_SETSIZE);
    if (high < 0) {
        return socket; // as many as this process may have
    }
    close(socket);
    return high;
}

} // namespace

socket_cause host_socket_cause() {
    switch (errno) {
    case 0:
        return socket_cause::none;
    case EAGAIN:
    case EINTR:
    case EINPROGRESS:
        return socket_cause::again;
    case ETIMEDOUT:
        return socket_cause::timed_out;
    case ECONNREFUSED:
        return socket_cause::refused;
    case ENETUNREACH:
    case EHOSTUNREACH:
        return socket_cause::unreachable;
    case EPIPE:
    case ECONNRESET:
    case ECONNABORTED:
    case ENOTCONN:
        return socket_cause::closed;
    case EADDRINUSE:
        return socket_cause::in_use;
    case EADDRNOTAVAIL:
        return socket_cause::no_address;
    case EBADF:
    case ENOTSOCK:
    case EINVAL:
        return socket_cause::invalid;
    case EACCES:
        return socket_cause::not_allowed;
    case EMFILE:
    case ENFILE:
    case ENOBUFS:
    case ENOMEM:
        return socket_cause::no_room;
    default:
        return socket_cause::other;
    }
}

int host_socket_listen(ip_endpoint at, int backlog) {
    const int socket = bound_socket(SOCK_STREAM | SOCK_NONBLOCK, at);
    return socket < 0 || listen(socket, backlog) == 0 ? socket : give_up(socket, errno);
}

int host_socket_wait_for_clients(int listener) {
    return set_option(listener, IPPROTO_TCP, TCP_DEFER_ACCEPT, 1);
}

int host_socket_accept(int listener, ip_endpoint& peer) {
    sockaddr_in name{};
    socklen_t size = sizeof name;
    const int socket =
        accept4(listener, reinterpret_cast<sockaddr*>(&name), &size, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (socket < 0) {
        return -1;
    }
    peer = from_host(name);
    return leave_low_ones_free(socket);
}

int host_socket_connect(ip_endpoint to, int timeout_ms, uint32_t from) {
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (socket < 0) {
        return -1;
    }
    if (from != 0) {
        const sockaddr_in own = to_host({from, 0});
        set_option(socket, IPPROTO_IP, IP_BIND_ADDRESS_NO_PORT, 1);
        if (bind(socket, reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0) {
            return give_up(socket, errno);
        }
    }
    const sockaddr_in name = to_host(to);
    int cause = connect(socket, reinterpret_cast<const sockaddr*>(&name), sizeof name) == 0 ? 0 : errno;
    if (cause == EINPROGRESS) {
        socklen_t size = sizeof cause;
        if (host_socket_wait(socket, SOCKET_WRITE, timeout_ms) <= 0) {
            cause = ETIMEDOUT;
        } else {
            getsockopt(socket, SOL_SOCKET, SO_ERROR, &cause, &size);
        }
    }
    return cause == 0 ? socket : give_up(socket, cause);
}

int host_socket_udp(ip_endpoint at) {
    return bound_socket(SOCK_DGRAM, at);
}

int host_socket_ping(bool& raw) {
    const int socket = ::socket(AF_INET, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_ICMP);
    raw = socket >= 0;
    return raw ? socket : ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_ICMP);
}

probe_answer host_socket_probe(ip_endpoint to, int routers, int timeout_ms, uint32_t& from) {
    const int socket = bound_socket(SOCK_DGRAM, {});
    if (socket < 0) {
        return probe_answer::none;
    }
    set_option(socket, IPPROTO_IP, IP_TTL, routers);
    set_option(socket, IPPROTO_IP, IP_RECVERR, 1);
    const sockaddr_in name = to_host(to);
    sendto(socket, "", 1, 0, reinterpret_cast<const sockaddr*>(&name), sizeof name);
    pollfd waiting = {socket, 0, 0}; // errors are always reported
    poll(&waiting, 1, timeout_ms);

    alignas(cmsghdr) char control[512];
    msghdr message{};
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    const bool answered = recvmsg(socket, &message, MSG_ERRQUEUE | MSG_DONTWAIT) >= 0;
    close(socket);
    for (cmsghdr* part = answered ? CMSG_FIRSTHDR(&message) : nullptr; part;
         part = CMSG_NXTHDR(&message, part)) {
        if (part->cmsg_level != IPPROTO_IP || part->cmsg_type != IP_RECVERR) {
            continue;
        }
        auto* error = reinterpret_cast<sock_extended_err*>(CMSG_DATA(part));
        if (error->ee_origin == SO_EE_ORIGIN_ICMP) {
            from = from_host(*reinterpret_cast<sockaddr_in*>(SO_EE_OFFENDER(error))).address;
            return error->ee_type == ICMP_TIME_EXCEEDED ? probe_answer::router : probe_answer::host;
        }
    }
    return probe_answer::none;
}

int host_socket_close(int socket) {
    return close(socket);
}

// The reset would take from the peer what it has confirmed but not yet read, so it has to be worth it.
int host_socket_abandon(int socket) {
    if (host_socket_unconfirmed(socket) > 0) {
        const linger none = {1, 0};
        setsockopt(socket, SOL_SOCKET, SO_LINGER, &none, sizeof none);
    }
    return close(socket);
}

int host_socket_shutdown(int socket, bool both_ways) {
    return shutdown(socket, both_ways ? SHUT_RDWR : SHUT_WR);
}

ssize_t host_socket_receive(int socket, void* buffer, size_t size) {
    return recv(socket, buffer, size, 0);
}

ssize_t host_socket_look(int socket, void* buffer, size_t size) {
    return recv(socket, buffer, size, MSG_PEEK | MSG_DONTWAIT);
}

ssize_t host_socket_send(int socket, std::span<const std::string_view> pieces) {
    return send_pieces(socket, pieces, nullptr, 0);
}

ssize_t host_socket_send_more(int socket, std::string_view start) {
    return send(socket, start.data(), start.size(), MSG_NOSIGNAL | MSG_MORE);
}

ssize_t host_socket_receive_from(int socket, void* buffer, size_t size, ip_endpoint& from) {
    sockaddr_in name{};
    socklen_t name_size = sizeof name;
    const ssize_t received =
        recvfrom(socket, buffer, size, MSG_DONTWAIT, reinterpret_cast<sockaddr*>(&name), &name_size);
    from = from_host(name);
    return received;
}

ssize_t host_socket_send_to(int socket, const void* data, size_t size, ip_endpoint to) {
    const std::string_view piece(static_cast<const char*>(data), size);
    return host_socket_send_pieces_to(socket, {&piece, 1}, to);
}

ssize_t host_socket_send_pieces_to(int socket, std::span<const std::string_view> pieces, ip_endpoint to,
                                   uint32_t from) {
    sockaddr_in name = to_host(to);
    return send_pieces(socket, pieces, &name, from);
}

int host_socket_join(int socket, uint32_t group, uint32_t interface) {
    const ip_mreq membership = {{htonl(group)}, {htonl(interface)}};
    return setsockopt(socket, IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership, sizeof membership);
}

int host_socket_multicast_from(int socket, uint32_t interface) {
    const in_addr address = {htonl(interface)};
    return setsockopt(socket, IPPROTO_IP, IP_MULTICAST_IF, &address, sizeof address);
}

int host_socket_multicast_hops(int socket, int hops) {
    return set_option(socket, IPPROTO_IP, IP_MULTICAST_TTL, hops);
}

std::span<host_datagram> host_datagram_buffer::receive(int socket) {
    constexpr size_t LONGEST = 2048; // a longer one is cut
    bytes.resize(MOST * LONGEST);
    std::array<mmsghdr, MOST> messages{};
    std::array<iovec, MOST> pieces;
    std::array<sockaddr_in, MOST> names;
    for (size_t i = 0; i < MOST; ++i) {
        pieces[i] = {bytes.data() + i * LONGEST, LONGEST};
        messages[i].msg_hdr.msg_iov = &pieces[i];
        messages[i].msg_hdr.msg_iovlen = 1;
        messages[i].msg_hdr.msg_name = &names[i];
        messages[i].msg_hdr.msg_namelen = sizeof names[i];
    }
    const int count = recvmmsg(socket, messages.data(), MOST, MSG_DONTWAIT, nullptr);
    for (int i = 0; i < count; ++i) {
        found[size_t(i)] = {from_host(names[size_t(i)]),
                            {bytes.data() + size_t(i) * LONGEST, messages[size_t(i)].msg_len}};
    }
    return std::span(found).first(size_t(std::max(count, 0)));
}

int host_socket_send_many(int socket, std::span<const datagram_pieces> datagrams, ip_endpoint to,
                          uint32_t from) {
    constexpr size_t MOST = 64;
    std::array<mmsghdr, MOST> messages{};
    std::array<std::array<iovec, std::tuple_size_v<datagram_pieces>>, MOST> pieces;
    sockaddr_in name = to_host(to);
    source_address source(from);
    const size_t count = std::min(datagrams.size(), MOST);
    for (size_t i = 0; i < count; ++i) {
        std::ranges::transform(datagrams[i], pieces[i].begin(), [](std::string_view piece) {
            return iovec{const_cast<char*>(piece.data()), piece.size()};
        });
        msghdr& message = messages[i].msg_hdr;
        message.msg_name = &name;
        message.msg_namelen = sizeof name;
        message.msg_iov = pieces[i].data();
        message.msg_iovlen = pieces[i].size();
        source.put_into(message);
    }
    return sendmmsg(socket, messages.data(), unsigned(count), MSG_DONTWAIT | MSG_NOSIGNAL);
}

int host_socket_receive_buffer(int socket, int bytes) {
    const int forced = set_option(socket, SOL_SOCKET, SO_RCVBUFFORCE, bytes); // needs the right to it
    return forced == 0 ? 0 : set_option(socket, SOL_SOCKET, SO_RCVBUF, bytes);
}

int host_path_mtu(uint32_t address) {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const sockaddr_in name = to_host({address, 1});
    int mtu = -1;
    socklen_t size = sizeof mtu;
    if (connect(socket, reinterpret_cast<const sockaddr*>(&name), sizeof name) != 0 ||
        getsockopt(socket, IPPROTO_IP, IP_MTU, &mtu, &size) != 0) {
        mtu = -1;
    }
    close(socket);
    return mtu;
}

int host_socket_wait(int socket, uint32_t events, int timeout_ms) {
    pollfd entry{socket, 0, 0};
    entry.events = short((events & SOCKET_READ ? POLLIN : 0) | (events & SOCKET_WRITE ? POLLOUT : 0) |
                         (events & SOCKET_GONE ? POLLRDHUP : 0));
    const int found = poll_while_wanted(entry, timeout_ms);
    if (found < 0 && errno != EINTR) {
        return -1;
    }
    if (found <= 0) {
        return 0;
    }
    if (entry.revents & POLLNVAL) {
        errno = EBADF;
        return -1;
    }
    const bool gone = entry.revents & (POLLRDHUP | POLLHUP | POLLERR);
    return int((entry.revents & POLLIN ? SOCKET_READ : 0) | (entry.revents & POLLOUT ? SOCKET_WRITE : 0) |
               (gone ? SOCKET_GONE : 0));
}

bool host_socket_peer(int socket, ip_endpoint& peer) {
    return named(getpeername, socket, peer);
}

bool host_socket_local(int socket, ip_endpoint& local) {
    return named(getsockname, socket, local);
}

int host_socket_unconfirmed(int socket) {
    int bytes = 0;
    ip_endpoint peer;
    return ioctl(socket, TIOCOUTQ, &bytes) == 0 && host_socket_peer(socket, peer) ? bytes : -1;
}

int host_socket_unsent(int socket) {
    int bytes = 0;
    return ioctl(socket, SIOCOUTQNSD, &bytes) == 0 ? bytes : -1;
}

int host_socket_no_delay(int socket, bool on) {
    return set_option(socket, IPPROTO_TCP, TCP_NODELAY, on);
}

int host_socket_keep_alive(int socket, int seconds) {
    return set_option(socket, IPPROTO_TCP, TCP_KEEPIDLE, seconds) == 0 &&
                   set_option(socket, IPPROTO_TCP, TCP_KEEPINTVL, seconds) == 0 &&
                   set_option(socket, IPPROTO_TCP, TCP_KEEPCNT, 3) == 0
               ? set_option(socket, SOL_SOCKET, SO_KEEPALIVE, 1)
               : -1;
}

int host_socket_limit_unsent(int socket, int bytes) {
    return set_option(socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, bytes);
}

std::vector<tcp_socket> host_tcp_sockets() {
    const auto option = [](int socket, int name) {
        int value = 0;
        socklen_t size = sizeof value;
        return getsockopt(socket, SOL_SOCKET, name, &value, &size) == 0 ? value : 0;
    };
    std::vector<tcp_socket> sockets;
    std::error_code ignored;
    for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd", ignored)) {
        const int socket = std::atoi(file.path().filename().c_str());
        tcp_socket found{};
        if (option(socket, SO_TYPE) != SOCK_STREAM || !named(getsockname, socket, found.local)) {
            continue;
        }
        found.listens = option(socket, SO_ACCEPTCONN);
        if (found.listens || named(getpeername, socket, found.peer)) {
            ioctl(socket, found.listens ? 0 : FIONREAD, &found.unread);
            ioctl(socket, found.listens ? 0 : TIOCOUTQ, &found.unsent);
            sockets.push_back(found);
        }
    }
    return sockets;
}

std::string host_name() {
    char name[HOST_NAME_MAX + 1] = "";
    gethostname(name, sizeof name);
    return name;
}

socket_poller::socket_poller()
    : poll_file(epoll_create1(EPOLL_CLOEXEC)), wake_file(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    epoll_event event{};
    event.events = EPOLLIN | EPOLLET;
    epoll_ctl(poll_file, EPOLL_CTL_ADD, wake_file, &event);
}

socket_poller::~socket_poller() {
    close(wake_file);
    close(poll_file);
}

bool socket_poller::watch(int socket, uint32_t events, void* tag) {
    epoll_event event{};
    event.events = EPOLLONESHOT | (events & SOCKET_READ ? uint32_t(EPOLLIN) : 0) |
                   (events & SOCKET_WRITE ? uint32_t(EPOLLOUT) : 0) |
                   (events & SOCKET_GONE ? uint32_t(EPOLLRDHUP) : 0);
    event.data.ptr = tag;
    return epoll_ctl(poll_file, EPOLL_CTL_MOD, socket, &event) == 0 ||
           (errno == ENOENT && epoll_ctl(poll_file, EPOLL_CTL_ADD, socket, &event) == 0);
}

void socket_poller::forget(int socket) {
    epoll_ctl(poll_file, EPOLL_CTL_DEL, socket, nullptr);
}

int socket_poller::wait(std::span<event> found, int timeout_ms) {
    std::array<epoll_event, 64> events;
    const int limit = int(std::min(found.size(), events.size()));
    const int count = epoll_wait(poll_file, events.data(), limit, timeout_ms);
    for (int i = 0; i < count; ++i) {
        const uint32_t seen = events[i].events;
        found[i] = {events[i].data.ptr, (seen & EPOLLIN ? SOCKET_READ : 0) |
                                            (seen & EPOLLOUT ? SOCKET_WRITE : 0) |
                                            (seen & (EPOLLRDHUP | EPOLLHUP | EPOLLERR) ? SOCKET_GONE : 0)};
    }
    return std::max(count, 0);
}

void socket_poller::wake() {
    eventfd_write(wake_file, 1);
}
