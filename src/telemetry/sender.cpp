#include "telemetry/sender.h"

#include "base/format.h"
#include "board/chips/serial.h"
#include "drivers/uart.h"
#include "os/log.h"
#include "os/thread.h"
#include "unit/serial.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>

namespace {

constexpr int MOST_WAITING = 20; // for each camera
constexpr auto LOOK_FOR_PORT = std::chrono::seconds(1);
constexpr auto LAST_WORDS = std::chrono::seconds(5); // until a port is closed: they stop its cameras
constexpr int SHARED = 0; // among the repetitions, which have their cameras' numbers

using std::chrono::microseconds;
using std::chrono::milliseconds;

bool is_stop(tlm_op operation) {
    constexpr tlm_op stops[] = {tlm_op::zoom_stop, tlm_op::focus_stop, tlm_op::iris_stop,
                                tlm_op::pan_stop,  tlm_op::tilt_stop,  tlm_op::stop_all};
    return std::ranges::find(stops, operation) != std::end(stops);
}

class telemetry_port {
  public:
    explicit telemetry_port(int uart) : uart(uart) {
        int usage = 0;
        ser_set_get_port(uart + 1, &line, &usage);
        thread.start("TLM_COM" + std::to_string(uart + 1), [this] { run(); });
    }
    ~telemetry_port() {
        {
            std::lock_guard guard(lock);
            closing = true;
            changed.notify_all();
        }
        thread.join();
        cw_uart_close(uart);
    }

    int take(int camera, tlm_op operation, const tlm_message& message) {
        std::lock_guard guard(lock);
        const bool stops = is_stop(operation);
        if (!stops && std::ranges::count(waiting, camera, &entry::camera) >= MOST_WAITING) {
            return TLM_QUEUE_FULL;
        }
        const auto is_older = [&](const entry& one) {
            return one.camera == camera &&
                   (message.complete ? one.message.complete : stops && one.message.pieces == message.pieces);
        };
        // The latest before it stays: a camera moves also when somebody only taps.
        while (std::ranges::count_if(waiting, is_older) > 1) {
            waiting.erase(std::ranges::find_if(waiting, is_older));
        }
        waiting.push_back({camera, operation, message});
        changed.notify_all();
        return TLM_SUCCESS;
    }

    void forget(int camera, uint64_t operations) {
        std::lock_guard guard(lock);
        std::erase_if(waiting, [=](const entry& one) {
            return one.camera == camera && operations >> int(one.operation) & 1;
        });
    }

    void wait_until_sent(os_clock::time_point end) {
        std::unique_lock guard(lock);
        os_wait_until(changed, guard, end, [this] { return waiting.empty() && !sending; });
    }

  private:
    struct entry {
        int camera;
        tlm_op operation;
        tlm_message message;
    };
    struct repetition {
        tlm_piece piece;
        milliseconds silence;
        os_clock::time_point due;
    };

    void run() {
        std::unique_lock guard(lock);
        while (!closing) {
            if (missed && serial_attached(uart)) {
                missed = false;
                guard.unlock();
                tlm_port_is_back.tell(uart + 1);
                guard.lock();
                continue;
            }
            if (!waiting.empty()) {
                const entry next = std::move(waiting.front());
                waiting.pop_front();
                sending = true;
                send(guard, next);
                sending = false;
                changed.notify_all();
                continue;
            }
            const auto next =
                std::ranges::min_element(repetitions, {}, [](const auto& one) { return one.second.due; });
            if (next == repetitions.end() && missed) {
                os_wait_until(changed, guard, os_clock::now() + LOOK_FOR_PORT,
                              [this] { return closing || !waiting.empty(); });
            } else if (next == repetitions.end()) {
                changed.wait(guard);
            } else if (os_clock::now() < next->second.due) {
                os_wait_until(changed, guard, next->second.due,
                              [this] { return closing || !waiting.empty(); });
            } else {
                write(guard, next->second.piece);
                next->second.due = silent_since + next->second.silence;
            }
        }
    }

    void send(std::unique_lock<std::mutex>& guard, const entry& next) {
        const tlm_message& message = next.message;
        const int owner = message.shared ? SHARED : next.camera;
        repetitions.erase(owner);
        for (const tlm_piece& piece : message.pieces) {
            write(guard, piece);
        }
        const tlm_piece& last = message.pieces.back();
        if (message.repeat_ms >= 0 && !last.bytes.empty()) {
            const milliseconds silence(message.repeat_ms);
            repetitions[owner] = {last, silence, silent_since + silence};
        }
    }

    // Returns when the last bit has left and the line has been silent for as long as it must.
    void write(std::unique_lock<std::mutex>& guard, const tlm_piece& piece) {
        if (!piece.bytes.empty()) {
            missed = missed || !serial_attached(uart);
            cw_uart_write(uart, piece.bytes.size(), piece.bytes.data());
            silent_since = os_clock::now() + time_of(piece.bytes.size());
        }
        os_wait_until(changed, guard, silent_since + milliseconds(piece.gap_ms), [this] { return closing; });
    }

    microseconds time_of(size_t bytes) const {
        const bool has_parity = std::string_view(line.parity) != "none";
        const uint64_t bits = bytes * (1 + line.data_bits + has_parity + line.stop_bits);
        return microseconds(bits * 1'000'000 / std::max(line.baud, 1u));
    }

    const int uart;
    serial_data line{};
    std::mutex lock;
    std::condition_variable changed;
    std::deque<entry> waiting;
    std::map<int, repetition> repetitions;
    os_clock::time_point silent_since;
    bool sending = false;
    bool missed = false; // the port was unplugged
    bool closing = false;
    joined_thread thread;
};

std::mutex ports_lock;
std::array<std::shared_ptr<telemetry_port>, SERIAL_PORTS>& ports =
    *new std::array<std::shared_ptr<telemetry_port>, SERIAL_PORTS>;
std::array<mask64, TLM_PROTOCOLS> serving;

std::atomic<bool> debugging = false;

std::vector<std::shared_ptr<telemetry_port>> open_among(mask64 wanted) {
    std::lock_guard guard(ports_lock);
    std::vector<std::shared_ptr<telemetry_port>> open;
    for (const int port : wanted) {
        if (port <= SERIAL_PORTS && ports[size_t(port - 1)]) {
            open.push_back(ports[size_t(port - 1)]);
        }
    }
    return open;
}

// Text as it is, all else as numbers
std::string readable(std::string_view bytes) {
    if (std::ranges::all_of(bytes, [](char c) { return c >= ' ' && c <= '~'; })) {
        return std::string(bytes);
    }
    std::string text;
    for (const char byte : bytes) {
        text += strprintf("%02x,", uint8_t(byte));
    }
    return text;
}

} // namespace

notice<int> tlm_port_is_back("telemetry port is back");

int tlm_send(const tlm_cam_t& camera, tlm_message message) {
    if (debugging) {
        for (const tlm_piece& piece : message.pieces) {
            if (piece.bytes.empty()) {
                continue; // a silence
            }
            log_printf(LOG_DEBUG, "%s: Packet %s\n", camera.row->tag, readable(piece.bytes).c_str());
        }
    }
    const mask64 wanted = tlm_ports_of(camera.protocol);
    if (wanted.empty()) {
        return TLM_NO_PORT;
    }
    int result = TLM_COMMS_FAILURE;
    for (const auto& port : open_among(wanted)) {
        const int taken = port->take(camera.number.number(), camera.operation, message);
        result = result == TLM_COMMS_FAILURE || taken != TLM_SUCCESS ? taken : result;
    }
    return result;
}

int tlm_send(const tlm_cam_t& camera, std::string bytes, int gap_ms, int repeat_ms) {
    return tlm_send(camera, tlm_message{{{std::move(bytes), gap_ms}}, repeat_ms});
}

void tlm_forget_waiting(const tlm_cam_t& camera, uint64_t operations) {
    for (const auto& port : open_among(tlm_ports_of(camera.protocol))) {
        port->forget(camera.number.number(), operations);
    }
}

bool tlm_may_use(int port) {
    serial_data line;
    int usage = SERIAL_DISABLED;
    return ser_set_get_port(port, &line, &usage) == 0 && usage == SERIAL_TELEMETRY;
}

bool tlm_open_port(int port) {
    std::lock_guard guard(ports_lock);
    const int uart = port - 1;
    if (!tlm_may_use(port) || cw_uart_is_open(uart) || !cw_uart_open_index(uart)) {
        return false;
    }
    ser_set_apply_port(port);
    ports[size_t(uart)] = std::make_shared<telemetry_port>(uart);
    return true;
}

void tlm_close_port(int port) {
    std::unique_lock guard(ports_lock);
    const std::shared_ptr<telemetry_port> closed = std::move(ports[size_t(port - 1)]);
    guard.unlock();
    if (closed) {
        closed->wait_until_sent(os_clock::now() + LAST_WORDS);
    }
}

mask64 tlm_open_ports() {
    std::lock_guard guard(ports_lock);
    mask64 open;
    for (int port = 1; port <= SERIAL_PORTS; ++port) {
        open.put(port, ports[size_t(port - 1)] != nullptr);
    }
    return open;
}

int tlm_line_status(int protocol) {
    const mask64 all = tlm_ports_of(protocol), open = all & tlm_open_ports();
    for (const int port : open) {
        if (serial_attached(port - 1)) {
            return TLM_SUCCESS;
        }
    }
    return all.empty() ? TLM_NO_PORT : TLM_COMMS_FAILURE;
}

bool tlm_port_write(int port, std::string bytes) {
    const auto open = open_among(mask64::only(port));
    return !open.empty() &&
           open[0]->take(-1, tlm_op::send_raw_command, {{{std::move(bytes)}}}) == TLM_SUCCESS;
}

void tlm_serve_protocol(int port, int protocol, bool serves) {
    std::lock_guard guard(ports_lock);
    serving[size_t(protocol)].put(port, serves);
    if (!serves && port <= SERIAL_PORTS && ports[size_t(port - 1)]) {
        const tlm_message silence{.pieces = {tlm_piece()}, .shared = true};
        ports[size_t(port - 1)]->take(SHARED, tlm_op::release, silence); // ends what all cameras heard
    }
}

mask64 tlm_ports_of(int protocol) {
    std::lock_guard guard(ports_lock);
    return serving[size_t(protocol)];
}

void tlm_wait_until_sent(milliseconds longest) {
    const auto end = os_clock::now() + longest;
    for (const auto& port : open_among(tlm_open_ports())) {
        port->wait_until_sent(end);
    }
}

void tlm_set_debug(bool on) {
    debugging = on;
}

bool tlm_get_debug() {
    return debugging;
}
