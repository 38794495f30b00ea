// Each connection belongs to one writer. A sender only appends to the connection's queue and, when the writer
// sleeps, wakes it. Locks are taken in this order: connection, writer.

#include "net/push.h"

#include "board/sockets.h"
#include "hub/sysvar.h"
#include "net/listener.h"
#include "net/zqsock.h"
#include "os/clock.h"
#include "os/thread.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <unordered_map>

namespace {

using namespace std::chrono_literals;

constexpr int WRITERS = 4;
constexpr size_t MAX_PIECES = 16;
constexpr int MOST_UNSENT = 65536; // else the host keeps megabytes, and a slow viewer sees the past

constexpr uint32_t USUAL_PATIENCE = 5;
std::atomic<uint32_t> push_timeout; // instead, when the mode isn't 0
std::atomic<uint32_t> push_mode;

std::chrono::seconds viewers_patience() {
    return std::chrono::seconds(push_mode ? push_timeout.load() : USUAL_PATIENCE);
}

class push_writer;

} // namespace

struct push_queue {
    size_t most;
    std::deque<std::shared_ptr<const push_message>> waiting = {};
};

struct push_record {
    uintptr_t id; // never used again
    int socket;
    std::shared_ptr<tls_session> tls;
    push_writer* writer;
    std::chrono::seconds patience;
    std::atomic<size_t> sent = 0;
    std::atomic<unsigned> dropped = 0;
    std::atomic<bool> ended = false;

    std::mutex lock;
    std::condition_variable changed;
    push_queue usual;
    push_queue ahead;
    push_queue* sending = nullptr; // its first message is being sent,
    size_t offset = 0;             // and so much of it has left
    bool scheduled = false;        // the writer knows that there is something to send
    bool watched = true;           // the writer hears when the viewer leaves
    bool finishing = false;
    os_clock::time_point blocked_since = os_clock::time_point::max();

    bool has_message() {
        sending = sending                  ? sending
                  : !ahead.waiting.empty() ? &ahead
                  : !usual.waiting.empty() ? &usual
                                           : nullptr;
        return sending;
    }

    void end() {
        ended = true;
        usual.waiting.clear();
        ahead.waiting.clear();
        sending = nullptr;
        changed.notify_all();
    }
};

namespace {

// The bytes of a message from an offset on
size_t remaining_pieces(const push_message& message, size_t offset,
                        std::array<std::string_view, MAX_PIECES>& pieces) {
    size_t count = 0;
    const auto add = [&](std::string_view piece) {
        const size_t skipped = std::min(offset, piece.size());
        offset -= skipped;
        if (skipped < piece.size() && count < MAX_PIECES) {
            pieces[count++] = piece.substr(skipped);
        }
    };
    add(message.header);
    std::ranges::for_each(message.pieces, add);
    return count;
}

class push_writer {
  public:
    void start(const char* name) {
        zqthread_create(
            name, [this] { run(); }, 8);
    }

    void add(const std::shared_ptr<push_record>& record) {
        std::lock_guard guard(lock);
        records[record->id] = record;
        poller.watch(record->socket, SOCKET_GONE, reinterpret_cast<void*>(record->id));
    }

    void remove(const push_record& record) {
        std::lock_guard guard(lock);
        poller.forget(record.socket);
        records.erase(record.id);
    }

    void schedule(const std::shared_ptr<push_record>& record) {
        std::lock_guard guard(lock);
        ready.push_back(record);
        if (asleep) {
            asleep = false;
            poller.wake();
        }
    }

  private:
    void run() {
        std::array<socket_poller::event, 64> events;
        std::vector<std::shared_ptr<push_record>> work;
        while (true) {
            const int found = poller.wait(events, sleep_time());
            work.clear();
            {
                std::lock_guard guard(lock);
                asleep = false;
                work.swap(ready);
                for (const socket_poller::event& event : std::span(events).first(size_t(found))) {
                    const auto found_record = records.find(reinterpret_cast<uintptr_t>(event.tag));
                    if (found_record != records.end()) { // else it was removed meanwhile
                        push_record& record = *found_record->second;
                        record.watched = false;
                        record.ended = record.ended || event.events & SOCKET_GONE;
                        work.push_back(found_record->second);
                    }
                }
            }
            for (const auto& record : work) {
                write(*record);
            }
            cut_off_stuck();
        }
    }

    int sleep_time() {
        std::lock_guard guard(lock);
        asleep = ready.empty();
        return asleep ? 1000 : 0;
    }

    void write(push_record& record) {
        std::lock_guard guard(record.lock);
        while (!record.ended && record.has_message()) {
            uint32_t wanted = 0;
            const ssize_t sent = send_some(record, *record.sending->waiting.front(), wanted);
            if (sent > 0) {
                record.sent += size_t(sent);
                record.offset += size_t(sent);
                record.blocked_since = os_clock::time_point::max();
            } else if (sent == 0) {
                record.sending->waiting.pop_front();
                record.sending = nullptr;
                record.offset = 0;
            } else if (wanted != 0) {
                record.blocked_since = std::min(record.blocked_since, os_clock::now());
                watch(record, wanted | SOCKET_GONE);
                return;
            } else {
                record.ended = true;
            }
        }
        record.scheduled = false;
        if (record.ended || record.finishing) {
            record.end();
        } else if (!record.watched) {
            watch(record, SOCKET_GONE);
        }
    }

    void watch(push_record& record, uint32_t events) {
        record.watched = true;
        poller.watch(record.socket, events, reinterpret_cast<void*>(record.id));
    }

    // 0: nothing of the message is left.
    static ssize_t send_some(push_record& record, const push_message& message, uint32_t& wanted) {
        std::array<std::string_view, MAX_PIECES> pieces;
        const size_t count = remaining_pieces(message, record.offset, pieces);
        if (count == 0) {
            return 0;
        }
        if (record.tls) {
            return record.tls->send(pieces[0], wanted);
        }
        const ssize_t sent = host_socket_send(record.socket, std::span(pieces).first(count));
        wanted = sent < 0 && host_socket_cause() == socket_cause::again ? SOCKET_WRITE : 0;
        return sent;
    }

    void cut_off_stuck() {
        const auto now = os_clock::now();
        if (now - last_check < std::chrono::seconds(1)) {
            return;
        }
        last_check = now;
        std::vector<std::shared_ptr<push_record>> all;
        {
            std::lock_guard guard(lock);
            for (const auto& [id, record] : records) {
                all.push_back(record);
            }
        }
        for (const auto& record : all) {
            std::lock_guard guard(record->lock);
            const auto patience = record->patience > 0s ? record->patience : viewers_patience();
            if (record->blocked_since < now - patience) {
                record->end();
            }
        }
    }

    socket_poller poller;
    os_clock::time_point last_check;
    std::mutex lock;
    std::unordered_map<uintptr_t, std::shared_ptr<push_record>> records;
    std::vector<std::shared_ptr<push_record>> ready;
    bool asleep = false;
};

push_writer& next_writer() {
    static std::array<push_writer, WRITERS>& writers = *[] {
        auto* made = new std::array<push_writer, WRITERS>; // never destroyed: its threads run until the end
        for (size_t i = 0; i < made->size(); ++i) {
            (*made)[i].start(("push" + std::to_string(i)).c_str());
        }
        return made;
    }();
    static std::atomic<size_t> next = 0;
    return writers[next++ % WRITERS];
}

} // namespace

push_connection::push_connection(int socket, int max_waiting, int max_ahead, std::chrono::seconds patience)
    : record(std::make_shared<push_record>()) {
    zq_is_connected(socket); // sends what this task has still collected
    host_socket_no_delay(socket, true);
    host_socket_limit_unsent(socket, MOST_UNSENT);
    static std::atomic<uintptr_t> last_id = 0;
    record->id = ++last_id;
    record->socket = socket;
    record->tls = sock_ssl(socket);
    record->writer = &next_writer();
    record->patience = patience;
    record->usual.most = size_t(std::max(max_waiting, 1));
    record->ahead.most = size_t(max_ahead);
    record->writer->add(record);
}

push_connection::~push_connection() {
    {
        std::lock_guard guard(record->lock); // the writer may just be sending
        record->end();
    }
    record->writer->remove(*record);
}

bool push_connection::send(std::shared_ptr<const push_message> message) {
    return send(std::move(message), record->usual);
}

bool push_connection::send_ahead(std::shared_ptr<const push_message> message) {
    return send(std::move(message), record->ahead);
}

bool push_connection::send(std::shared_ptr<const push_message>&& message, push_queue& queue) {
    std::lock_guard guard(record->lock);
    if (record->ended || record->finishing) {
        return false;
    }
    if (queue.waiting.size() >= queue.most) {
        ++record->dropped;
        return false;
    }
    queue.waiting.push_back(std::move(message));
    schedule();
    return true;
}

void push_connection::schedule() {
    if (!record->scheduled) {
        record->scheduled = true;
        record->writer->schedule(record);
    }
}

bool push_connection::has_room() const {
    std::lock_guard guard(record->lock);
    return record->usual.waiting.size() < record->usual.most;
}

void push_connection::finish(std::shared_ptr<const push_message> last) {
    std::lock_guard guard(record->lock);
    record->finishing = true;
    if (last && !record->ended) {
        record->usual.waiting.push_back(std::move(last));
        schedule();
    }
    if (!record->scheduled) {
        record->end();
    }
}

bool push_connection::wait_end(int timeout_ms) {
    const only_waiting waiting;
    std::unique_lock guard(record->lock);
    const auto ended = [this] { return record->ended.load(); };
    if (timeout_ms < 0) {
        record->changed.wait(guard, ended);
        return true;
    }
    return record->changed.wait_for(guard, std::chrono::milliseconds(timeout_ms), ended);
}

bool push_connection::ended() const {
    return record->ended;
}

size_t push_connection::sent_bytes() const {
    return record->sent;
}

size_t push_connection::unsent_bytes() const {
    return size_t(std::max(host_socket_unsent(record->socket), 0));
}

unsigned push_connection::dropped() const {
    return record->dropped;
}

void push_sysvars_init() {
    create_sysvars<SV_NETWORK>({
        {"web_push_mode", push_mode, 0},
        {"web_push_timeout", push_timeout, 10, sv_within(1, 3600)},
    });
}
