#pragma once

// TCP and UDP for the whole firmware. Ports are the nominal ones: the unit's port offset is added to what
// listens and to connections to loopback addresses, and taken away again from what is reported. What goes to
// a loopback address leaves from the one that the unit is bound to. Who opened a socket closes it, once.
// Failures return -1 (or what is said here) and set sys::error().

#include "board/sockets.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <mutex>
#include <string>

int socket_listen(uint16_t port, int backlog); // at the address that the unit was told to serve

// Why the last call has failed, as the end of a sentence: "another program uses port 8080"
std::string socket_listen_problem(uint16_t port);

// At the address that this connection has here and any port, for more connections between the two.
int socket_listen_beside(int connection);

// Waits for a connection that the firewall lets in, or from the address that is awaited; below 0 for ever.
int socket_accept(int listener, ip_endpoint& peer, int timeout_ms = -1, uint32_t awaited = 0);

int socket_connect(ip_endpoint to, int timeout_ms = 30000);
int socket_connect_named(ip_endpoint to,
                         int timeout_ms = 30000); // to a port as a person or a peer has named it

// For somebody outside who goes through the unit: of this machine he reaches the unit alone, since other
// programs trust whoever is on it.
int socket_connect_for_guest(ip_endpoint to, int timeout_ms = 30000);
int socket_udp(uint16_t port); // 0: any port
void socket_close(int socket);

// Closes it for whoever gives up what he has sent: after a break of the line the host would still bring it,
// behind what was sent since, and a camera would begin to move after its stop.
void socket_abandon(int socket);

void socket_shutdown(int socket); // whoever waits for its peer, or for datagrams, goes on

// Asks a silent peer so often whether it is still there; three times without an answer end the connection.
void socket_keep_alive(int socket, int seconds = 60);

// Nothing follows: waits for the peer to close, at least a second if need be. Closing a socket with unread
// data would make the peer lose the last answer.
void socket_finish(int socket, int patience_ms = 0);

// The same, for what must not be lost: false when the peer has hung up before it had everything.
bool socket_finish_delivered(int socket);

// Waits until the peer has all that was sent; false when he takes nothing for half a minute, or has left.
bool socket_wait_delivered(int socket);

// Sends everything; fails when the peer takes nothing for the time.
ssize_t socket_send(int socket, const void* data, size_t size, int timeout_ms = 30000);

// The same for up to 16 pieces, one after the other.
ssize_t socket_send_pieces(int socket, std::span<const std::string_view> pieces, int timeout_ms = 30000);

// What has come, at least one byte; 0 when the peer has closed. Time 0 only looks; below 0 waits for ever.
ssize_t socket_receive(int socket, void* buffer, size_t size, int timeout_ms = -1);

ssize_t socket_send_to(int socket, const void* data, size_t size, ip_endpoint to);
ssize_t socket_receive_from(int socket, void* buffer, size_t size, ip_endpoint& from, int timeout_ms);

// Answers a datagram, or sends one to a port as somebody has named it: socket_send_to() would miss both on
// this host.
ssize_t socket_reply(int socket, const void* data, size_t size, ip_endpoint from);
ssize_t socket_reply_pieces(int socket, std::span<const std::string_view> pieces, ip_endpoint from);

// Multicast. Its ports are those on the wire, without an offset, since whoever listens is told them. It goes
// through the interface that the unit serves; where it serves all, through the one named here by its address.
int socket_udp_group(ip_endpoint group, uint32_t interface); // receives what is sent to the group
int socket_multicast_from(int socket, uint32_t interface);
uint32_t socket_served_address(uint32_t interface); // the one that others see then
ssize_t socket_send_pieces_to(int socket, std::span<const std::string_view> pieces, ip_endpoint to);

// Many datagrams in one call. What the buffer gives is valid until it is used again; nothing has come in the
// time, or the firewall let nothing through, when it is empty.
std::span<const host_datagram> socket_receive_many(int socket, host_datagram_buffer& buffer, int timeout_ms);

// How many of them there was room for. It doesn't wait.
size_t socket_send_many(int socket, std::span<const datagram_pieces> datagrams, ip_endpoint to);
int socket_path_mtu(uint32_t address);             // of the interface towards it, or -1
void socket_receive_buffer(int socket, int bytes); // what may wait there

// 1 until the other side has closed its end, even with unread bytes waiting.
int OS_SOCK_IS_CONNECTED(int socket);
int socket_wait(int socket, uint32_t events, int timeout_ms); // as host_socket_wait()
bool socket_readable(int socket, int timeout_ms);             // data, or the peer's end, is there

bool socket_peer(int socket, ip_endpoint& peer);
bool socket_local(int socket, ip_endpoint& local);
uint16_t socket_host_port(int socket); // for a port that is told to clients, which know no offset

// The connection as a stream for one direction ("r" or "w"); closing it leaves the socket open. Reading waits
// for data or the peer's end, writing until the peer has taken the data, at most 30 seconds.
FILE* socket_stream(int socket, const char* mode);

// Tells others for which peer a thread waits, and since when: all waits here and behind the zq_ calls are
// noted.
struct waiting_note {
    std::mutex lock; // whoever holds it may end the wait by a shut-down: the socket is still the same
    int socket = -1; // -1: the thread doesn't wait
    std::chrono::steady_clock::time_point since;
    std::atomic<bool> is_cut_off = false; // all that the thread sends and receives fails

    void set(int awaited);
};
void socket_note_waits(waiting_note* note); // those of the calling thread

// A name or dotted address: the unit's own host table is asked before the network.
enum class resolve_status { found = 0, unknown_name = 8, failed = 1 };
resolve_status net_resolve(const char* name, uint32_t& address);
bool net_resolve_here(const char* name, uint32_t& address); // by the unit's own table: waits for nobody

// The modules that know the rules; until they have started, everybody may connect and no name is known.
using firewall_check = bool (*)(ip_endpoint peer, uint16_t port, bool udp);
using host_lookup = bool (*)(const char* name, uint32_t& address);
void socket_set_firewall(firewall_check check);
void socket_set_host_table(host_lookup lookup);
