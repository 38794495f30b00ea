#pragma once

// The host's IPv4 sockets, for net/ alone: everybody else uses net/socket.h, which knows the nominal ports.
// Addresses and ports are in host byte order. A call that fails returns -1 and leaves the cause in
// host_socket_cause().

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <vector>

struct ip_endpoint {
    uint32_t address = 0;
    uint16_t port = 0;
};

enum class socket_cause {
    none,
    again,
    timed_out,
    refused,
    unreachable,
    closed,
    in_use,
    no_address, // this machine has no such one
    not_allowed,
    invalid,
    no_room,
    other
};

socket_cause host_socket_cause();

int host_socket_listen(ip_endpoint at, int backlog);

// A connection is ready to be accepted once its client has sent something, or after a second.
int host_socket_wait_for_clients(int listener);

int host_socket_accept(int listener, ip_endpoint& peer);
int host_socket_connect(ip_endpoint to, int timeout_ms, uint32_t from = 0); // 0: the host chooses
int host_socket_udp(ip_endpoint at);

// For echo requests. With the right to it a raw socket, whose datagrams begin with the IP header; else the
// host's ping socket, which gives the requests an identifier of its own.
int host_socket_ping(bool& raw);

// A datagram to a port that nobody serves, which passes so many routers at most: who sends it back?
enum class probe_answer { none, router, host };
probe_answer host_socket_probe(ip_endpoint to, int routers, int timeout_ms, uint32_t& from);

int host_socket_close(int socket);   // the host goes on sending what the peer hasn't confirmed
int host_socket_abandon(int socket); // closes it, too, but nothing more is sent
int host_socket_shutdown(int socket, bool both_ways); // else only what this side sends

// Transfers never wait: they fail with "again".
ssize_t host_socket_receive(int socket, void* buffer, size_t size);
ssize_t host_socket_look(int socket, void* buffer, size_t size); // what it would give, and still does then
ssize_t host_socket_send(int socket, std::span<const std::string_view> pieces);
ssize_t host_socket_send_more(int socket, std::string_view start); // of what follows at once
ssize_t host_socket_receive_from(int socket, void* buffer, size_t size, ip_endpoint& from);
ssize_t host_socket_send_to(int socket, const void* data, size_t size, ip_endpoint to);
ssize_t host_socket_send_pieces_to(int socket, std::span<const std::string_view> pieces, ip_endpoint to,
                                   uint32_t from = 0);

// Multicast. An interface is told by its address; 0: the host chooses.
int host_socket_join(int socket, uint32_t group, uint32_t interface); // until the socket is closed
int host_socket_multicast_from(int socket, uint32_t interface);
int host_socket_multicast_hops(int socket, int hops);

inline constexpr uint32_t SOCKET_READ = 1;
inline constexpr uint32_t SOCKET_WRITE = 2;
inline constexpr uint32_t SOCKET_GONE = 4; // the peer has closed its end, or the connection broke

// Datagrams by the dozen: one call takes or sends many of them.
struct host_datagram {
    ip_endpoint from;
    std::span<const uint8_t> data;
};
class host_datagram_buffer { // of one reader
  public:
    static constexpr size_t MOST = 64;

    // What waits, valid until the next call; nothing when none waits, or the call fails.
    std::span<host_datagram> receive(int socket);

  private:
    std::vector<uint8_t> bytes;
    std::array<host_datagram, MOST> found;
};
using datagram_pieces = std::array<std::string_view, 3>;
int host_socket_send_many(int socket, std::span<const datagram_pieces> datagrams, ip_endpoint to,
                          uint32_t from = 0); // how many of them have gone
int host_socket_receive_buffer(int socket, int bytes);
int host_path_mtu(uint32_t address); // of the interface towards it, or -1

// Waits until one of the events is there and returns those that are; 0 after the time, -1 for a bad socket.
int host_socket_wait(int socket, uint32_t events, int timeout_ms);

bool host_socket_peer(int socket, ip_endpoint& peer);
bool host_socket_local(int socket, ip_endpoint& local);
int host_socket_unconfirmed(int socket); // bytes that the peer still has to confirm; -1: the connection broke
int host_socket_unsent(int socket);      // those that have not even left
int host_socket_no_delay(int socket, bool on);
int host_socket_keep_alive(int socket, int seconds); // asks a silent peer so often whether it is there
int host_socket_limit_unsent(int socket, int bytes); // what the host keeps beyond what is on its way

struct tcp_socket {
    ip_endpoint local;
    ip_endpoint peer;
    bool listens;
    int unread; // bytes that have come
    int unsent; // bytes that the peer has not confirmed
};
std::vector<tcp_socket> host_tcp_sockets(); // all of this process

std::string host_name(); // of this machine

// A set of sockets that several threads may wait on at once: each event goes to one of them.
class socket_poller {
  public:
    struct event {
        void* tag; // null: wake() was called
        uint32_t events;
    };

    socket_poller();
    ~socket_poller();
    socket_poller(const socket_poller&) = delete;
    socket_poller& operator=(const socket_poller&) = delete;

    // An event that was reported is not reported again before the next watch().
    bool watch(int socket, uint32_t events, void* tag);
    void forget(int socket);
    int wait(std::span<event> found, int timeout_ms);
    void wake(); // one waiting thread

  private:
    int poll_file;
    int wake_file;
};
