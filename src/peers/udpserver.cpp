#include "peers/udpserver.h"

#include "net/socket.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"
#include "peers/owner.h"
#include "peers/sender.h"
#include "peers/serving.h"

#include <cstring>
#include <memory>
#include <mutex>

namespace {

using namespace std::chrono_literals;

constexpr auto CLIENT_SILENCE = 15s;

size_t payload_towards(uint32_t address) {
    const int mtu = socket_path_mtu(address);
    return mtu >= 68 && mtu <= 1500 ? size_t(mtu - 29) & ~size_t(3) : 1436;
}

std::mutex lock;
std::condition_variable& changed = *new std::condition_variable;
uint32_t client = 0; // 0: none
os_clock::time_point last_sign;
int output = -1;
std::unique_ptr<datagram_sender>& sender = *new std::unique_ptr<datagram_sender>; // while a client is served

class udp_line : public peer_line {
    size_t kept() override {
        std::lock_guard guard(lock);
        return sender->kept();
    }
    line_load load() override {
        std::lock_guard guard(lock);
        return sender->load();
    }
    void send(std::shared_ptr<const push_message> block, bool ahead) override {
        std::lock_guard guard(lock);
        sender->add(std::move(block), ahead);
        changed.notify_one();
    }
};

void take_report(const peer_resend& report, uint32_t from) {
    std::unique_lock guard(lock);
    if (client != from || !sender) {
        return;
    }
    if (report.length == RESEND_NEVER) { // but it may have been started again, and ask at once
        last_sign = os_clock::now() - CLIENT_SILENCE + 1s;
        guard.unlock();
        serving_forget(peer_transport::udp);
        return;
    }
    last_sign = os_clock::now();
    sender->take_report(report.position, report.length, last_sign);
    changed.notify_one();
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

// False when there was no room, on this machine or on the way.
// Under the lock, since what is sent must not change meanwhile.
bool send_next(ip_endpoint receiver) {
    const auto datagrams = sender->next(os_clock::now());
    const size_t count = socket_send_many(output, datagrams, receiver);
    sender->have_left(count, os_clock::now());
    return count > 0 && count == datagrams.size();
}

// Until the client is silent or says that it has gone
void serve_client(uint32_t served) {
    std::unique_lock guard(lock);
    auto last_look = os_clock::now();
    bool is_owner = true;
    while (client == served && is_owner && os_clock::now() - last_sign < CLIENT_SILENCE) {
        os_wait_for(changed, guard, 1s, [served] { return client != served || sender->has_work(); });
        const bool had_room = send_next({served, PEER_DATAGRAM_PORT});
        guard.unlock(); // for those who bring pictures
        if (!had_room) {
            os_sleep_for(5ms);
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

uint32_t wait_for_client(uint64_t position) {
    std::unique_lock guard(lock);
    changed.wait(guard, [] { return client != 0; });
    sender = std::make_unique<datagram_sender>(payload_towards(client), position);
    return client;
}

uint64_t end_sender() {
    std::lock_guard guard(lock);
    const uint64_t position = sender->position();
    sender.reset();
    return position;
}

void send_thread() {
    for (uint64_t position = 0;; position = end_sender()) { // late reports of the last client mean nothing
        const uint32_t served = wait_for_client(position);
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
