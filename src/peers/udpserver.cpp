#include "peers/udpserver.h"

#include "net/socket.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"
#include "peers/history.h"
#include "peers/owner.h"
#include "peers/pace.h"
#include "peers/serving.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <numeric>

namespace {

using namespace std::chrono_literals;

constexpr auto CLIENT_SILENCE = 15s;
constexpr size_t SIGN = 4; // bytes that are repeated to show where the stream stands
constexpr size_t BATCH = 32;
constexpr auto SEND_AGAIN = 200ms;
constexpr auto SETTLES = 300ms; // so long what waits on the way still tells of the rate before

size_t payload_towards(uint32_t address) {
    const int mtu = socket_path_mtu(address);
    return mtu >= 68 && mtu <= 1500 ? size_t(mtu - 29) & ~size_t(3) : 1436;
}

std::mutex lock;
std::condition_variable& changed = *new std::condition_variable;
datagram_history& history = *new datagram_history;
datagram_pace pace;
uint64_t known = 0;               // up to this position the client has told what has come
uint64_t paced_from = 0;          // what leaves at the present rate: from this position on,
os_clock::time_point paced_since; // and again since then
uint32_t client = 0;              // 0: none
os_clock::time_point last_sign;
size_t payload = 0;
int output = -1;

// Blocks wait here until all before them has left, so that some can go ahead.
struct waiting_blocks {
    std::deque<std::shared_ptr<const push_message>> usual, ahead;
    size_t size = 0;
};
waiting_blocks& blocks = *new waiting_blocks;

size_t size_of(const push_message& block) {
    return std::accumulate(block.pieces.begin(), block.pieces.end(), block.header.size(),
                           [](size_t sum, std::string_view piece) { return sum + piece.size(); });
}

class udp_line : public peer_line {
    size_t room() override {
        std::lock_guard guard(lock);
        return blocks.size < MOST_WAITING && img_heap_has_room(blocks.size) ? MOST_WAITING - blocks.size : 0;
    }
    size_t waiting() override {
        std::lock_guard guard(lock);
        return blocks.size + size_t(history.written - history.sent);
    }
    void send(std::shared_ptr<const push_message> block, bool ahead) override {
        std::lock_guard guard(lock);
        blocks.size += size_of(*block);
        (ahead ? blocks.ahead : blocks.usual).push_back(std::move(block));
        changed.notify_one();
    }
};

void write_next() {
    auto& from = blocks.ahead.empty() ? blocks.usual : blocks.ahead;
    if (history.sent < history.written || from.empty() || !history.has_room(size_of(*from.front()))) {
        return;
    }
    history.add(from.front()->header);
    std::ranges::for_each(from.front()->pieces, [](std::string_view piece) { history.add(piece); });
    blocks.size -= size_of(*from.front());
    from.pop_front();
}

// Sends some of what lies between two positions, and moves the first one on. False when there was no room, on
// this machine or on the way.
// Under the lock, since the history must not change meanwhile.
bool send_some(uint64_t& next, uint64_t to, ip_endpoint receiver) {
    std::array<uint32_t, BATCH> positions;
    std::array<datagram_pieces, BATCH> datagrams;
    std::array<uint64_t, BATCH> ends;
    size_t count = 0;
    const uint64_t start = next;
    const size_t room = pace.room(os_clock::now(), size_t(to - next)) / payload * payload;
    to = std::min(to, next + std::max(room, to - next == SIGN ? SIGN : 0));
    if (to <= next) {
        return false;
    }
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
    pace.sent(next - start);
    return sent == count;
}

// What the receiver misses goes before all that is new, and again only after a while: it asks more often than
// an answer can be there.
struct missing_part {
    uint64_t next, end; // of what is to be sent again
    os_clock::time_point sent;
};
std::map<uint64_t, missing_part>& missing = *new std::map<uint64_t, missing_part>; // by their beginnings

void learn(uint64_t arrived, uint64_t lost) {
    if (pace.learn(arrived, lost)) {
        paced_from = history.sent;
        paced_since = os_clock::now() + SETTLES;
    }
}

// The client tells that it has all from what is known to a position, but not what follows.
void learn_of_new(uint64_t position, uint64_t until) {
    const uint64_t from = std::max(known, paced_from), gap = std::max(from, position);
    if (os_clock::now() >= paced_since) {
        learn(gap - from, until > gap ? until - gap : 0);
    }
    known = std::max(known, until);
}

void miss(uint64_t from, uint64_t to) {
    missing_part& part = missing[from];
    if (part.next != part.end || os_clock::now() - part.sent < SEND_AGAIN) {
        return;
    }
    if (part.end > from && part.sent >= paced_since) {
        learn(0, part.end - from);
    }
    part = {from, to, {}};
}

void confirm(uint64_t position) {
    history.confirmed = position;
    for (auto part = missing.begin(); part != missing.end() && part->first < position;) {
        if (part->second.sent >= paced_since) {
            learn(part->second.next - part->first, 0);
        }
        part = missing.erase(part);
    }
}

auto next_missing() {
    return std::ranges::find_if(missing,
                                [](const auto& entry) { return entry.second.next < entry.second.end; });
}

bool has_work() {
    return blocks.size > 0 || history.sent < history.written || next_missing() != missing.end();
}

bool send_next(ip_endpoint receiver) {
    if (const auto found = next_missing(); found != missing.end()) {
        found->second.sent = os_clock::now();
        return send_some(found->second.next, found->second.end, receiver);
    }
    write_next();
    return send_some(history.sent, history.written, receiver);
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
    const uint64_t until = std::min(position + uint64_t(std::max(report.length, 0)), history.sent);
    learn_of_new(position, until);
    if (report.length > 0) {
        miss(position, until);
    } else if (position != history.confirmed) {
        confirm(position);
    } else if (history.sent >= SIGN) {
        miss(history.sent - SIGN, history.sent);
    }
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

// Until the client is silent or says that it has gone
void serve_client(uint32_t served) {
    std::unique_lock guard(lock);
    auto last_look = os_clock::now();
    bool is_owner = true;
    while (client == served && is_owner && os_clock::now() - last_sign < CLIENT_SILENCE) {
        os_wait_for(changed, guard, 1s, [served] { return client != served || has_work(); });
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

void send_thread() {
    for (;;) {
        uint32_t served = 0;
        {
            std::unique_lock guard(lock);
            changed.wait(guard, [] { return client != 0; });
            served = client;
            payload = payload_towards(served);
            history.sent = history.confirmed = known = paced_from = history.written;
            pace = {};
        }
        log_printf(LOG_DEBUG, "IP_STREAMS: ip_stream_udp_write_task() connected\n");
        const peer_session owned(served);
        udp_line line;
        serving_begin(peer_transport::udp, line);
        serve_client(served);
        serving_end(peer_transport::udp);
        {
            std::lock_guard guard(lock);
            blocks = {};
            missing.clear();
        }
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
