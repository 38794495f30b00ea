#include "net/sntp.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "hub/command.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/thread.h"
#include "sysvars/clock.h"
#include "unit/unitclock.h"

#include <array>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <random>

namespace {

using steady = std::chrono::steady_clock;

constexpr uint16_t SNTP_PORT = 123;
constexpr int64_t SECONDS_TO_1970 = 2208988800;
constexpr uint32_t FRACTION_PER_MS = 4294967;

constexpr uint8_t CLIENT_REQUEST = 0x23; // version 4, mode 3
constexpr uint8_t SERVER_REPLY = 0x0C;   // version 1, mode 4
constexpr uint8_t SERVER_MODE = 4;
constexpr uint8_t UNSYNCHRONISED = 3;
constexpr uint8_t STRATUM = 3;
constexpr uint8_t PRECISION = 0xF6; // 2^-10 s

// Offsets in a packet
enum sntp_field : size_t {
    STRATUM_BYTE = 1,
    PRECISION_BYTE = 3,
    REFERENCE = 16,
    ORIGINATE = 24,
    RECEIVE = 32,
    TRANSMIT = 40
};
using sntp_packet = std::array<uint8_t, 48>;

int64_t unit_time() {
    int32_t seconds;
    int32_t milliseconds;
    time_secs_ms(&seconds, &milliseconds);
    return int64_t(seconds) * 1000 + milliseconds;
}

void put_time(sntp_packet& packet, sntp_field field, int64_t time) {
    store_be(&packet[field], uint32_t(time / 1000 + SECONDS_TO_1970));
    store_be(&packet[field + 4], uint32_t(time % 1000) * FRACTION_PER_MS);
}

// Seconds below 2^31 belong to the time after February 2036.
int64_t get_time(const sntp_packet& packet, sntp_field field) {
    const uint32_t seconds = load_be<uint32_t>(&packet[field]);
    const int64_t era = seconds >> 31 ? 0 : int64_t(1) << 32;
    return (seconds + era - SECONDS_TO_1970) * 1000 + load_be<uint32_t>(&packet[field + 4]) / FRACTION_PER_MS;
}

bool is_zero(const sntp_packet& packet, sntp_field field) {
    return load_be<uint32_t>(&packet[field]) == 0 && load_be<uint32_t>(&packet[field + 4]) == 0;
}

// Not that of a clock which was never set, nor one that the unit's clock can't show
bool is_usable_time(const sntp_packet& packet, sntp_field field) {
    const int64_t time = get_time(packet, field);
    return !is_zero(packet, field) && time >= 0 && time / 1000 <= LATEST_TIME;
}

void answer_request(sntp_packet& packet) {
    if (!is_zero(packet, TRANSMIT)) {
        memcpy(&packet[ORIGINATE], &packet[TRANSMIT], 8);
    }
    const int64_t now = unit_time();
    packet[0] = SERVER_REPLY;
    packet[STRATUM_BYTE] = STRATUM;
    packet[PRECISION_BYTE] = PRECISION; // the client's own makes strict ones refuse the time
    for (const sntp_field field : {REFERENCE, RECEIVE, TRANSMIT}) {
        put_time(packet, field, now);
    }
}

void sntp_server(uint16_t port) {
    const int socket = socket_udp(port);
    if (socket < 0) {
        const int error = sys::error();
        log_printf(LOG_DEBUG, "SNTP: sntp_server, Bind failed (errno=%d/%s)\n", error,
                   sys::error_text(error));
        return;
    }
    log_printf(LOG_DEBUG, "SNTP: sntp server starting.\n");
    for (;;) {
        uint8_t datagram[64];
        ip_endpoint client;
        const ssize_t size = socket_receive_from(socket, datagram, sizeof datagram, client, -1);
        sntp_packet packet;
        if (size != ssize_t(packet.size())) {
            log_printf(LOG_DEBUG, "SNTP: sntp_server, recvfrom returned %zd, expected %zu\n", size,
                       packet.size());
            continue;
        }
        memcpy(packet.data(), datagram, packet.size());
        answer_request(packet);
        const ssize_t sent = socket_reply(socket, packet.data(), packet.size(), client);
        if (sent != ssize_t(packet.size())) {
            log_printf(LOG_DEBUG, "SNTP: sntp_server() Error UDP wrote %zd/%zu bytes (errno=%d)\n", sent,
                       packet.size(), sys::error());
        }
    }
}

bool find_server(const char* server, uint32_t& address) {
    const resolve_status status = net_resolve(server, address);
    if (status == resolve_status::unknown_name) {
        log_printf(LOG_DEBUG, "SNTP: sntp_time: Name %s not known\n", server);
    } else if (status != resolve_status::found) {
        log_printf(LOG_DEBUG, "SNTP: sntp_time: Couldn't resolve %s\n", server);
    }
    return status == resolve_status::found;
}

// Anybody can send under the server's address, but only who has seen the request can bring back its time.
bool is_answer(const sntp_packet& reply, const sntp_packet& request) {
    return memcmp(&reply[ORIGINATE], &request[TRANSMIT], 8) == 0;
}

// Only the asked server's answer counts, whatever the firewall says of it; other datagrams don't shorten the
// wait.
bool exchange(int socket, ip_endpoint server, const sntp_packet& request, int timeout_seconds,
              sntp_packet& reply) {
    const ssize_t sent = socket_send_to(socket, request.data(), request.size(), server);
    if (sent != ssize_t(request.size())) {
        log_printf(LOG_DEBUG, "SNTP: sntp_time() Error UDP wrote %zd/%zu bytes (errno=%d)\n", sent,
                   request.size(), sys::error());
    }
    const auto deadline = steady::now() + std::chrono::seconds(timeout_seconds);
    for (;;) {
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(deadline - steady::now());
        if (left.count() <= 0 || host_socket_wait(socket, SOCKET_READ, int(left.count())) <= 0) {
            log_printf(LOG_DEBUG, "SNTP: Timed out with no response in %d secs\n", timeout_seconds);
            return false;
        }
        ip_endpoint from;
        const ssize_t size = host_socket_receive_from(socket, reply.data(), reply.size(), from);
        if (from.address == server.address && size == ssize_t(reply.size()) && is_answer(reply, request)) {
            return true;
        }
    }
}

bool acceptable(const sntp_packet& reply) {
    return (reply[0] & 7) == SERVER_MODE && reply[0] >> 6 != UNSYNCHRONISED && reply[STRATUM_BYTE] != 0 &&
           is_usable_time(reply, RECEIVE) && is_usable_time(reply, TRANSMIT);
}

// The time of a request, to the second; the rest can't be guessed. Servers bring back what stands in
// TRANSMIT, but older units what stands in ORIGINATE.
sntp_packet new_request() {
    sntp_packet request = {CLIENT_REQUEST};
    put_time(request, ORIGINATE, unit_time());
    store_be(&request[ORIGINATE + 4], uint32_t(std::random_device{}()));
    memcpy(&request[TRANSMIT], &request[ORIGINATE], 8);
    return request;
}

void measure(const sntp_packet& reply, int64_t sent, int64_t arrived, sntp_answer& answer) {
    static std::mutex lock;
    static int64_t last_transmit;
    static int64_t last_originate;

    const int64_t received = get_time(reply, RECEIVE);
    const int64_t transmitted = get_time(reply, TRANSMIT);
    answer.offset_ms = (received - sent + transmitted - arrived + 1) / 2;
    answer.round_trip_ms = arrived - sent - (transmitted - received);
    log_printf(LOG_DEBUG, "SNTP: error %f, rtt %f\n", double(answer.offset_ms) / 1000,
               double(answer.round_trip_ms) / 1000);

    std::lock_guard guard(lock);
    answer.transmit_step = last_transmit ? int32_t(transmitted - last_transmit) : 0;
    answer.originate_step = last_originate ? int32_t(sent - last_originate) : 0;
    last_transmit = transmitted;
    last_originate = sent;
}

void sntp_command(tn_session& session) {
    char server[sizeof session.line] = "";
    char adjust[sizeof session.line] = "";
    if (sscanf(tn_cmd_arguments(session), "%129s %129s", server, adjust) < 1) {
        console_printf("Please specify an SNTP server (IP or FQDN)\r\n");
        return;
    }
    sntp_answer answer;
    if (sntp_time(server, 5, answer) != 0) {
        console_printf("Failed to obtain time from SNTP server\r\n");
        return;
    }
    if (answer.offset_ms == 0) {
        console_printf("Clock correct (using server %s)\r\n", server);
        return;
    }
    console_printf("Clock error %.2f\r\n", double(answer.offset_ms) / 1000);
    const int32_t seconds = int32_t(answer.offset_ms / 1000);
    if (seconds != 0 && strcasecmp(adjust, "adjust") == 0) {
        clock_adjust(int64_t(seconds) * 1000, "SNTP");
        console_printf("Clock adjusted by %d seconds (using SNTP server %s)\r\n", seconds, server);
    }
}

} // namespace

int sntp_time(const char* server, int timeout_seconds, sntp_answer& answer) {
    ip_endpoint to = {0, SNTP_PORT};
    if (!find_server(server, to.address)) {
        return -1;
    }
    const int socket = socket_udp(0);
    if (socket < 0) {
        log_printf(LOG_DEBUG, "SNTP: Error opening SNTP socket\n");
        return -1;
    }
    const sntp_packet request = new_request();
    sntp_packet reply;
    const auto begin = steady::now();
    const bool answered = exchange(socket, to, request, timeout_seconds, reply);
    const int64_t arrived = unit_time();
    const auto passed = std::chrono::duration_cast<std::chrono::milliseconds>(steady::now() - begin);
    socket_close(socket);
    if (!answered || !acceptable(reply)) {
        return -1;
    }
    measure(reply, arrived - passed.count(), arrived, answer); // the clock may have been set meanwhile
    return 0;
}

bool sntp_is_credible(const sntp_answer& answer) {
    constexpr int64_t DAY_MS = 86'400'000;
    constexpr int64_t TOLERANCE_MS = 2000;
    const bool is_second = answer.transmit_step != 0;
    return std::abs(answer.offset_ms) < DAY_MS ||
           (is_second && std::abs(int64_t(answer.transmit_step) - answer.originate_step) < TOLERANCE_MS);
}

void sntp_server_start(uint16_t port) {
    log_printf(LOG_DEBUG, "SNTP: start SNTP server.\n");
    zqthread_create(
        "sntpserv", [port] { sntp_server(port); }, 3);
}

void sntp_command_init() {
    tn_cmd_add("SNTP", sntp_command, "<server> [adjust] Compare the clock with a time server's");
}
