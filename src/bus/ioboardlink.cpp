#include "bus/ioboardlink.h"

#include "base/text.h"
#include "drivers/uart.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/thread.h"
#include "unit/serial.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>

using namespace std::chrono_literals;

notice<bool> io_board_answers("I/O board");

namespace {

constexpr char ESCAPE = '\033';
constexpr size_t LONGEST_LINE = 1023;
constexpr auto ANSWER_WAIT = 4s;
constexpr auto IDLE_TIME = 10s; // then the board is asked whether it is there
constexpr serial_data LINE = {38400, 8, 1, "none", "none"};
constexpr const char* HELLO = "M\\SYN";

struct queued_message {
    std::string text;
    io_board_done done;
    bool takes_any_reply = false;
};

io_board_user user;
std::atomic<int> fitted_port = 0; // 0: none

std::mutex lock;
std::condition_variable answered;
std::deque<queued_message> queue; // the first one may be on its way
bool connected = false;
bool awaiting = false;

// The link's thread alone
os_clock::time_point deadline;  // of the reply
os_clock::time_point last_used; // the line
bool told_lost = false;

int uart() {
    return fitted_port - 1;
}

void write_line(const std::string& text) {
    const std::string line = ESCAPE + text + '\n';
    cw_uart_write(uart(), line.size(), line.data());
    last_used = os_clock::now();
}

void answer(const std::string& text) {
    write_line("P\\" + text);
}

// A question that will be asked anyway needs no second time.
bool is_queued(const queued_message& message) {
    return !message.done &&
           std::any_of(queue.begin() + awaiting, queue.end(), [&](const queued_message& other) {
               return !other.done && other.text == message.text;
           });
}

bool enqueue(queued_message message) {
    std::lock_guard guard(lock);
    const bool goes_out = connected && fitted_port != 0;
    if (goes_out && is_queued(message)) {
        return true;
    }
    if (goes_out) {
        queue.push_back(std::move(message));
    } else if (queue.empty() && fitted_port != 0) {
        queue.push_back({HELLO, {}});
    }
    cw_uart_end_wait(uart());
    return goes_out;
}

// The message that the reply belongs to has been dealt with.
void finish(const std::string& reply) {
    std::unique_lock guard(lock);
    const queued_message message = std::move(queue.front());
    queue.pop_front();
    awaiting = false;
    guard.unlock();
    if (message.done) {
        message.done(reply);
    }
}

void send_next() {
    std::unique_lock guard(lock);
    if (awaiting || queue.empty()) {
        return;
    }
    awaiting = true;
    const std::string text = queue.front().text;
    guard.unlock();
    write_line(text);
    deadline = os_clock::now() + ANSWER_WAIT;
}

void take_reply(const mci_message& message) {
    if (message.fields.size() < 2) {
        answer("NOK\\UNKNOWN COMMAND");
        return;
    }
    const std::string refusal = user.reply(message);
    std::unique_lock guard(lock);
    const bool is_awaited = awaiting;
    const bool suits = refusal.empty() || (awaiting && queue.front().takes_any_reply);
    guard.unlock();
    if (!suits) {
        log_printf(LOG_DEBUG, "COMMS: command parser returned <%s> for %s\n", refusal.c_str(),
                   message.text.c_str());
        answer("NOK\\" + refusal);
    } else if (is_awaited) {
        finish(message.text);
    }
}

void take_line(const std::string& line) {
    last_used = os_clock::now();
    std::unique_lock guard(lock);
    const bool is_back = !std::exchange(connected, true);
    const bool greeted = awaiting;
    guard.unlock();
    if (is_back) {
        log_printf(LOG_DEBUG, "COMMS: connected\n");
        sysvar_changed("communicator");
        if (greeted) { // which it may not have heard
            finish("");
        }
        user.connected();
        if (std::exchange(told_lost, false)) {
            io_board_answers.tell(true);
        }
    }
    const mci_message message(line);
    if (message.fields[0] == "P") {
        take_reply(message);
    } else if (message.fields[0] == "M") {
        answer(message.fields.size() < 2 ? "NOK\\UNKNOWN COMMAND" : user.command(message));
    } else {
        answer(message.fields[0].empty() ? "NOK\\INVALID INPUT" : "NOK\\NOT LOCAL COMMAND OR RESPONSE");
    }
}

// Collects what stands between ESC and LF.
class line_reader {
  public:
    std::optional<std::string> take(char character) {
        if (character == ESCAPE) {
            line.emplace();
        } else if (character == '\n') {
            return std::exchange(line, {});
        } else if (line && line->size() == LONGEST_LINE) {
            line.reset();
        } else if (line && character != '\r') {
            line->push_back(upper_case(character));
        }
        return {};
    }

  private:
    std::optional<std::string> line;
};

// What was to be told is told when the board can be heard again.
void lose_connection() {
    std::unique_lock guard(lock);
    awaiting = false;
    if (std::exchange(connected, false)) {
        log_printf(LOG_ERROR, "COMMS: the I/O board doesn't answer\n");
        sysvar_changed("communicator");
    }
    const std::deque<queued_message> dropped = std::exchange(queue, {});
    guard.unlock();
    for (const queued_message& message : dropped) {
        if (message.done) {
            message.done("");
        }
    }
    if (io_board_fitted() && !std::exchange(told_lost, true)) {
        io_board_answers.tell(false);
    }
}

void check_times() {
    std::unique_lock guard(lock);
    const bool is_awaiting = awaiting;
    guard.unlock();
    if (is_awaiting && os_clock::now() >= deadline) {
        lose_connection();
    } else if (!is_awaiting && os_clock::now() - last_used >= IDLE_TIME) {
        enqueue({HELLO, {}});
    }
}

bool serves_board(int port) {
    serial_data settings;
    int usage = SERIAL_DISABLED;
    return ser_set_get_port(port, &settings, &usage) == 0 && usage == SERIAL_ENHANCED_COMMUNICATOR;
}

void serve(int port) {
    constexpr int SECOND = 100; // ticks
    fitted_port = port;
    sysvar_changed("communicator");
    cw_uart_open_index(uart());
    ser_set_store_port(port, &LINE, SERIAL_ENHANCED_COMMUNICATOR);
    ser_set_apply_port(port);
    line_reader reader;
    enqueue({HELLO, {}});
    while (serves_board(port)) {
        send_next();
        int wait = SECOND;
        for (int byte; (byte = cw_uart_getc_timeout(uart(), wait)) >= 0; wait = 0) {
            if (const auto line = reader.take(char(byte))) {
                take_line(*line);
            }
        }
        check_times();
    }
    log_printf(LOG_DEBUG, "COMMS: port usage changed\n");
    cw_uart_close(uart());
    fitted_port = 0;
    told_lost = false;
    lose_connection();
    sysvar_changed("communicator");
}

int find_port() {
    int port = SERIAL_PORTS;
    while (port > 0 && !serves_board(port)) {
        --port;
    }
    return port;
}

void run() {
    for (;;) {
        if (const int port = find_port()) {
            serve(port);
        }
        os_sleep_for(1s);
    }
}

} // namespace

void io_board_link_start(const io_board_user& board) {
    user = board;
    fitted_port = find_port(); // from now on outputs are kept for it
    zqthread_create("COMMS", run);
}

bool io_board_fitted() {
    return fitted_port != 0;
}

bool io_board_connected() {
    std::lock_guard guard(lock);
    return connected;
}

void io_board_send(const std::string& message, io_board_done done) {
    if (!enqueue({message, done}) && done) {
        done("");
    }
}

std::optional<std::string> io_board_ask(const std::string& message, os_clock::duration longest) {
    const auto reply = std::make_shared<std::optional<std::string>>();
    const auto done = [reply](const std::string& text) {
        std::lock_guard guard(lock);
        *reply = text;
        answered.notify_all();
    };
    if (!enqueue({message, done, true})) {
        return {};
    }
    std::unique_lock guard(lock);
    os_wait_for(answered, guard, longest, [&] { return reply->has_value(); });
    return reply->value_or("");
}
