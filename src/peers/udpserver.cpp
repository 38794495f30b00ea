#include "peers/udpserver.h"

#include "net/socket.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"
#include "peers/history.h"
#include "peers/owner.h"
#include "peers/serving.h"

#include <algorithm>
#include <cstring>
#include <mutex>

namespace {

using namespace std::chrono_literals;

constexpr auto CLIENT_SILENCE = 15s;
constexpr size_t SPARE = 1 << 20; // for what others bring at the same time
constexpr size_t SIGN = 4;        // bytes that are repeated to show where the stream stands
constexpr size_t BATCH = 32;

size_t payload_towards(uint32_t address) {
    const int mtu = socket_path_mtu(address);
    return mtu >= 68 && mtu <= 1500 ? size_t(mtu - 29) & ~size_t(3) : 1436;
}

std::mutex lock;
std::condition_variable& changed = *new std::condition_variable;
datagram_history& history = *new datagram_history;
uint32_t client = 0; // 0: none
os_clock::time_point last_sign;
size_t payload = 0;
int output = -1;

class udp_line : public peer_line {
    bool has_room(size_t size) override {
        std::lock_guard guard(lock);
        return history.has_room(size + SPARE);
    }
    void send(std::shared_ptr<const push_message> block) override {
        std::lock_guard guard(lock);
        history.add(block->header);
        std::ranges::for_each(block->pieces, [](std::string_view piece) { history.add(piece); });
        changed.notify_one();
    }
};

// Sends some of what lies between two positions, and moves the first one on. False when there was no room.
// Under the lock, since the history must not change meanwhile.
bool send_some(uint64_t& next, uint64_t to, ip_endpoint receiver) {
    std::array<uint32_t, BATCH> positions;
    std::array<datagram_pieces, BATCH> datagrams;
    std::array<uint64_t, BATCH> ends;
    size_t count = 0;
    for (uint64_t from = next; from < to && count < BATCH;) {
        const size_t size = size_t(std::min<uint64_t>(payload, to - from));
        positions[count] = uint32_t(from) & POSITION_MASK;
        datagrams[count] = history.cut(from, size);
        datagrams[count][0] = {reinterpret_cast<const char*>(&positions[count]), sizeof positions[count]};
        from += size;
        ends[count++] = from;
    }
    const size_t sent = socket_send_many(output, std::span(datagrams).first(count), receiver);
    next = sent > 0 ? ends[sent - 1] : next;
    return sent == count;
}

void send_again(uint64_t from, uint64_t to, ip_endpoint receiver) {
    while (from < to && send_some(from, to, receiver)) {
    }
}

void take_report(const peer_resend& report, uint32_t from) {
    std::unique_lock guard(lock);
    if (client != from) {
        return;
    }
    if (report.length == RESEND_NEVER) { // but it may have been started again, and ask at once
        last_sign = os_clock::now() - CLIENT_SILENCE + 1s;
        guard.unlock();
        serving_forget(peer_transport::udp);
        return;
    }
    last_sign = os_clock::now();
    const uint64_t position = history.sent_position(report.position);
    if (!history.is_kept(position)) {
        return;
    }
    const ip_endpoint receiver{from, PEER_DATAGRAM_PORT};
    if (report.length > 0) {
        send_again(position, std::min(position + uint64_t(report.length), history.sent), receiver);
    } else if (position != history.confirmed) {
        history.confirmed = position;
    } else if (history.sent >= SIGN) {
        send_again(history.sent - SIGN, history.sent, receiver);
    }
}

int open_port(uint16_t port) {
    int socket = -1;
    while ((socket = socket_udp(port)) < 0) {
        os_sleep_for(1s);
    }
    return socket;
}

void resend_thread() {
    const int socket = open_port(PEER_RESEND_PORT);
    for (;;) {
        std::array<uint8_t, sizeof(peer_resend) + 1> datagram;
        ip_endpoint from;
        if (socket_receive_from(socket, datagram.data(), datagram.size(), from, -1) != sizeof(peer_resend)) {
            continue;
        }
        peer_resend report{};
        std::memcpy(&report, datagram.data(), sizeof report);
        const peer_command& head = report.head;
        const bool sound = head.type == IP_STREAMS_UDP_RESEND && head.magic == PEER_MAGIC &&
                           head.size == sizeof report - sizeof head;
        if (sound && ip_stream_mac_check(report.sender.mac, from.address)) {
            take_report(report, from.address);
        }
    }
}

// Until the client is silent or says that it has gone
void serve_client(uint32_t served) {
    std::unique_lock guard(lock);
    auto last_look = os_clock::now();
    bool is_owner = true;
    while (client == served && is_owner && os_clock::now() - last_sign < CLIENT_SILENCE) {
        os_wait_for(changed, guard, 1s,
                    [served] { return client != served || history.sent < history.written; });
        const bool had_room = send_some(history.sent, history.written, {served, PEER_DATAGRAM_PORT});
        guard.unlock(); // for those who bring pictures
        if (!had_room) {
            socket_wait(output, SOCKET_WRITE, 100);
        }
        if (os_clock::now() - last_look >= 1s) {
            last_look = os_clock::now();
            serving_follow(peer_transport::udp);
            is_owner = peer_owner_is_at(served);
        }
        guard.lock();
    }
    if (client == served) {
        client = 0;
    }
}

void send_thread() {
    for (;;) {
        uint32_t served = 0;
        {
            std::unique_lock guard(lock);
            changed.wait(guard, [] { return client != 0; });
            served = client;
            payload = payload_towards(served);
            history.sent = history.confirmed = history.written;
        }
        log_printf(LOG_DEBUG, "IP_STREAMS: ip_stream_udp_write_task() connected\n");
        const peer_session owned(served);
        udp_line line;
        serving_begin(peer_transport::udp, line);
        serve_client(served);
        serving_end(peer_transport::udp);
        log_printf(LOG_DEBUG, "IP_STREAMS: ip_stream_udp_write_task() ends\n");
    }
}

} // namespace

void udp_server_init() {
    output = socket_udp(0);
    zqthread_create("ip_str_udp_write", send_thread);
    zqthread_create("ip_str_udp_resend_rx", resend_thread, 8);
}

void udp_server_client(uint32_t address) {
    std::lock_guard guard(lock);
    client = address;
    last_sign = os_clock::now();
    changed.notify_one();
}
