#include "peers/datagrams.h"

#include "base/random.h"
#include "net/netcommands.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/thread.h"
#include "peers/commands.h"

#include <algorithm>
#include <mutex>

struct datagram_record {
    datagram_record(uint32_t address, datagram_order::sink to) : address(address), order(std::move(to)) {}

    const uint32_t address;
    std::mutex lock;
    bool closed = false; // nothing is handed on any more
    datagram_order order;
    int dropped = 0; // on purpose, of a run that is to get lost
};

namespace {

using namespace std::chrono_literals;

constexpr int RECEIVE_BUFFER = 8 << 20; // the usual one holds a third of a large picture
constexpr int PAUSE_MS = 50, PAUSE_WITH_GAPS_MS = 10;
constexpr size_t FULL_DATAGRAM = 1400;

std::mutex lock;
std::vector<std::shared_ptr<datagram_record>>& sources = *new std::vector<std::shared_ptr<datagram_record>>;

std::vector<std::shared_ptr<datagram_record>> all_sources() {
    std::lock_guard guard(lock);
    return sources;
}

void report(int socket, const datagram_record& source, const resend_request& asked) {
    const peer_resend message{{IP_STREAMS_UDP_RESEND, sizeof message - sizeof message.head, PEER_MAGIC},
                              source.address,
                              asked.position,
                              asked.length,
                              own_sender()};
    socket_send_to(socket, &message, sizeof message, {source.address, PEER_RESEND_PORT});
}

void tell_nobody_receives(const datagram_record& source, uint32_t position) {
    const int socket = socket_udp(0);
    report(socket, source, {position, RESEND_NEVER});
    socket_close(socket);
}

// Tries out what a bad line does: now and then a datagram is lost, and some that follow it.
bool is_lost(datagram_record& source, size_t size) {
    if (!ip_debug(IP_DEBUG_UDP_LOSS)) {
        return false;
    }
    if (size < FULL_DATAGRAM) {
        source.dropped = 0;
    } else if (source.dropped > 0) {
        --source.dropped;
        return true;
    }
    if (lfsr_rand32() % 500 != 0) {
        return false;
    }
    source.dropped = size < FULL_DATAGRAM ? 0 : int(lfsr_rand32() % 10);
    return true;
}

bool receive(int socket, host_datagram_buffer& buffer, int patience_ms) {
    const auto found = socket_receive_many(socket, buffer, patience_ms);
    const auto now = os_clock::now();
    const auto known = all_sources();
    for (const host_datagram& datagram : found) {
        const auto source = std::ranges::find(known, datagram.from.address, &datagram_record::address);
        if (source != known.end()) {
            std::lock_guard guard((*source)->lock);
            if (!(*source)->closed && !is_lost(**source, datagram.data.size())) {
                (*source)->order.take(datagram.data, now);
            }
        }
    }
    return !found.empty();
}

// Returns whether anything is missing.
bool report_all(int socket) {
    bool gaps = false;
    std::vector<resend_request> requests;
    for (const auto& source : all_sources()) {
        {
            std::lock_guard guard(source->lock);
            if (source->closed) {
                continue;
            }
            source->order.collect(os_clock::now(), requests);
            gaps = gaps || source->order.has_gaps();
        }
        for (const resend_request& asked : requests) {
            report(socket, *source, asked);
        }
        requests.clear();
    }
    return gaps;
}

void receive_thread() {
    int socket = -1;
    while ((socket = socket_udp(PEER_DATAGRAM_PORT)) < 0) {
        os_sleep_for(1s);
    }
    socket_receive_buffer(socket, RECEIVE_BUFFER);
    host_datagram_buffer buffer;
    bool gaps = false;
    for (;;) {
        receive(socket, buffer, gaps ? PAUSE_WITH_GAPS_MS : PAUSE_MS);
        gaps = report_all(socket);
    }
}

} // namespace

datagram_source::datagram_source(uint32_t address, datagram_order::sink to)
    : record(std::make_shared<datagram_record>(address, std::move(to))) {
    static const bool started = zqthread_create("ip_intercepter", receive_thread, 8);
    (void)started;
    tell_nobody_receives(*record, 0); // it may still send what this unit wanted before its last start
    std::lock_guard guard(lock);
    sources.push_back(record);
}

datagram_source::~datagram_source() {
    {
        std::lock_guard guard(lock);
        std::erase(sources, record);
    }
    uint32_t position = 0;
    {
        std::lock_guard guard(record->lock); // the thread may just hand something on
        record->closed = true;
        position = record->order.position();
    }
    tell_nobody_receives(*record, position);
}

os_clock::time_point datagram_source::last_sign() const {
    std::lock_guard guard(record->lock);
    return record->order.last_sign();
}
