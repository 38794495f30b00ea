#include "websrv/datagrampush.h"

#include "net/socket.h"
#include "net/zqsock.h"
#include "os/log.h"

#include <algorithm>
#include <thread>
#include <utility>

namespace {

constexpr size_t LARGEST_PACKET = 65000;
constexpr int MOST_UNHEARD = 100; // packets, and at least for this time: a fast line has sent them in no time
constexpr auto LONGEST_SILENCE = std::chrono::seconds(10);
constexpr int FIRST_SIGN_MS = 10000;
constexpr uint8_t STILL_THERE = 0x80;

} // namespace

datagram_push::datagram_push(int connection, uint32_t viewer, const datagram_wish& wish)
    : connection(connection), wish(wish), socket(socket_udp(0)), address(viewer), port(uint16_t(wish.port)) {
    if (wish.port < 0 && !meet_viewer(viewer)) {
        socket_close(std::exchange(socket, -1));
    }
}

datagram_push::~datagram_push() {
    socket_close(socket);
}

// Behind a router only he can make the way that his pictures take.
bool datagram_push::meet_viewer(uint32_t viewer) {
    const uint16_t own = socket_host_port(socket);
    const uint8_t told[] = {uint8_t(own), uint8_t(own >> 8)};
    uint8_t answer[2];
    ip_endpoint from;
    if (zq_write(connection, told, sizeof told) < 0 ||
        socket_receive_from(socket, answer, sizeof answer, from, FIRST_SIGN_MS) < 0 ||
        from.address != viewer) {
        return false;
    }
    port = from.port;
    return true;
}

void datagram_push::send_paced(const sent_packet& packet) {
    using namespace std::chrono;
    std::this_thread::sleep_until(due);
    if (wish.bit_rate > 0) {
        const auto time = microseconds(packet.data.size() * 8'000'000 / wish.bit_rate);
        due = std::max(due, steady_clock::now()) + time;
    }
    const char head[] = {char(packet.picture), char(packet.number)};
    const std::string_view pieces[] = {{head, sizeof head}, packet.data};
    socket_reply_pieces(socket, pieces, {address, port});
}

bool datagram_push::hear_viewer() {
    uint8_t asked[2];
    if (!zq_is_connected(connection)) {
        return false;
    }
    if (zq_receive(connection, asked, sizeof asked, 0) < 0) {
        return ++unheard < MOST_UNHEARD || std::chrono::steady_clock::now() - heard < LONGEST_SILENCE;
    }
    unheard = 0;
    heard = std::chrono::steady_clock::now();
    if (asked[0] & STILL_THERE) {
        return true;
    }
    const auto missed = std::ranges::find_if(last, [&](const sent_packet& packet) {
        return !packet.data.empty() && packet.picture == asked[0] && packet.number == asked[1];
    });
    if (missed != last.end()) {
        send_paced(*missed);
    }
    return true;
}

bool datagram_push::send(std::string_view data) {
    const size_t size = std::min(wish.packet_size > 0 ? wish.packet_size : LARGEST_PACKET, LARGEST_PACKET);
    picture = (picture + 1) & 0x7F;
    for (uint8_t number = 0; !data.empty(); ++number) {
        sent_packet& packet = last[next++ % last.size()];
        packet = {picture, number, std::string(data.substr(0, size))};
        data.remove_prefix(packet.data.size());
        send_paced(packet);
        if (!hear_viewer()) {
            log_printf(LOG_DEBUG, "WEBAPI: No keep alive requests\n");
            return false;
        }
    }
    return true;
}
