#include "net/ping.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "base/ip4.h"
#include "board/sockets.h"
#include "hub/command.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/os.h"
#include "os/timerfn.h"

#include <algorithm>
#include <cstdarg>
#include <span>
#include <vector>

namespace {

constexpr uint16_t IDENTIFIER = 0x1234;
constexpr size_t HEADER = 8;
constexpr size_t IP_HEADER = 20;
constexpr size_t FIRST_SIZE = 64;
constexpr size_t GROWTH = 936; // over all requests
constexpr size_t LARGEST = 1096;
constexpr uint8_t ICMP = 1;
constexpr uint8_t ECHO_REQUEST = 8;
constexpr uint8_t ECHO_REPLY = 0;

uint16_t checksum(std::span<const uint8_t> data) {
    uint32_t sum = 0;
    for (size_t i = 0; i < data.size(); i += 2) {
        sum += uint32_t(data[i]) << 8 | (i + 1 < data.size() ? data[i + 1] : 0);
    }
    while (sum >> 16) {
        sum = (sum & 0xFFFF) + (sum >> 16);
    }
    return uint16_t(~sum);
}

std::vector<uint8_t> echo_request(int number, size_t size) {
    std::vector<uint8_t> packet(HEADER + size);
    packet[0] = ECHO_REQUEST;
    store(&packet[4], IDENTIFIER);
    store(&packet[6], uint16_t(number));
    store(&packet[HEADER], timerfn_now64());
    for (uint32_t offset = sizeof(uint64_t); offset + sizeof offset <= size; offset += sizeof offset) {
        store(&packet[HEADER + offset], offset);
    }
    store_be(&packet[2], checksum(packet));
    return packet;
}

__attribute__((format(printf, 2, 3))) void print(FILE* stream, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    if (stream) {
        vfprintf(stream, format, arguments);
    }
    va_end(arguments);
}

struct ping_session {
    int socket;
    bool raw;
    ip_endpoint host;
    int timeout_ms;
    FILE* stream;
    bool verbose;

    // Raw sockets hear all that comes to this machine, also requests and what others wait for.
    bool answers_us(std::span<const uint8_t> datagram, ip_endpoint from) const {
        if (datagram[IP_HEADER] == ECHO_REPLY) {
            return from.address == host.address;
        }
        const auto cause = datagram.subspan(IP_HEADER + HEADER); // of an error: the packet that met it
        return datagram[IP_HEADER] != ECHO_REQUEST && cause.size() >= IP_HEADER && cause[9] == ICMP &&
               load_be<uint32_t>(&cause[16]) == host.address;
    }

    ssize_t receive(uint8_t (&buffer)[LARGEST], ip_endpoint& from) const {
        const uint32_t deadline = timerfn_deadline(timeout_ms);
        for (;;) {
            const int left = std::max(int(deadline - timerfn_now()), 0);
            if (host_socket_wait(socket, SOCKET_READ, left) <= 0) {
                return -1;
            }
            const ssize_t size = host_socket_receive_from(socket, buffer, sizeof buffer, from);
            if (!raw || size < ssize_t(IP_HEADER + HEADER) || answers_us({buffer, size_t(size)}, from)) {
                return size;
            }
        }
    }

    bool reply_is_good(std::span<const uint8_t> datagram, ip_endpoint from) const {
        const std::string sender = ip4_text(from.address);
        if (raw && (datagram.size() < IP_HEADER || datagram[0] >> 4 != 4)) {
            print(stream, "PING: %s: Short packet or not IP! - Len: %zu, Version: %d\r\n", sender.c_str(),
                  datagram.size(), datagram.empty() ? 0 : datagram[0] >> 4);
            return false;
        }
        const auto packet =
            datagram.subspan(raw ? std::min(datagram.size(), size_t(datagram[0] & 15) * 4) : 0);
        if (packet.size() < HEADER + sizeof(uint64_t) || packet[0] != ECHO_REPLY) {
            print(stream, "PING: %s: Invalid ICMP - type: %d\r\n", sender.c_str(),
                  packet.empty() ? -1 : packet[0]);
            return false;
        }
        const int identifier = load<uint16_t>(&packet[4]);
        if (raw && identifier != IDENTIFIER) {
            print(stream, "PING: %s: ICMP received for wrong id - sent: %x, recvd: %x\r\n", sender.c_str(),
                  IDENTIFIER, identifier);
        }
        if (verbose) {
            const uint64_t sent = load<uint64_t>(&packet[HEADER]);
            print(stream, "PING: %zu bytes from %s: icmp_seq=%d, time=%dms\r\n", packet.size() - HEADER,
                  sender.c_str(), load<uint16_t>(&packet[6]), int(timerfn_now64() - sent));
        }
        return from.address == host.address;
    }
};

bool find_host(const char* host, FILE* stream, uint32_t& address) {
    switch (net_resolve(host, address)) {
    case resolve_status::found:
        return true;
    case resolve_status::unknown_name:
        print(stream, "PING: Name %s not known\r\n", host);
        return false;
    default:
        print(stream, "PING: Couldn't resolve %s\r\n", host);
        return false;
    }
}

void ping_command(tn_session& session) {
    char host[sizeof session.line] = "";
    int count = 5;
    if (sscanf(tn_cmd_arguments(session), "%129s %d", host, &count) < 1) {
        console_printf("PING host [count]\r\n");
        return;
    }
    log_printf(LOG_DEBUG, "TN_CMD: ping_remote %s, %d\n", host, count);
    const int second = OS_TICKS_PER_SECOND();
    ping_remote(host, count, second, 5 * second, OS_THREAD_STDOUT_GET(), true);
}

} // namespace

int ping_remote(const char* host, int count, int delay_ticks, int timeout_ticks, FILE* stream, bool verbose) {
    ping_session session = {-1, false, {}, timeout_ticks * OS_MS_PER_TICK(), stream, verbose};
    session.socket = host_socket_ping(session.raw);
    if (session.socket < 0) {
        log_printf(LOG_DEBUG, "\"PING: socket\": %s\n", sys::error_text(sys::eacces));
        return -1;
    }
    int good = 0;
    int bad = 0;
    int sent = 0;
    if (find_host(host, stream, session.host.address)) {
        if (verbose) {
            print(stream, "PING: server %s\r\n", ip4_text(session.host.address).c_str());
        }
        size_t size = FIRST_SIZE;
        for (; sent < count; ++sent) {
            const std::vector<uint8_t> request = echo_request(sent, size);
            size += GROWTH / size_t(count);
            if (host_socket_send_to(session.socket, request.data(), request.size(), session.host) < 0) {
                log_printf(LOG_DEBUG, "\"PING: sendto\": %s\n", "failed");
                continue;
            }
            uint8_t buffer[LARGEST];
            ip_endpoint from;
            const ssize_t received = session.receive(buffer, from);
            if (received < 0) {
                log_printf(LOG_DEBUG, "\"PING: recvfrom\": %s\n", "no reply");
                size = FIRST_SIZE;
            } else {
                ++(session.reply_is_good({buffer, size_t(received)}, from) ? good : bad);
            }
            if (sent + 1 < count) {
                OS_THREAD_SLEEP(delay_ticks);
            }
        }
        if (verbose) {
            print(stream, "PING: Sent %d packets, received %d OK, %d bad\r\n", sent, good, bad);
        }
    }
    host_socket_close(session.socket);
    return good;
}

void ping_command_init() {
    tn_cmd_add("PING", ping_command, "<host> [count] See whether a host answers");
}
