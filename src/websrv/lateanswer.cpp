#include "websrv/lateanswer.h"

#include "net/socket.h"
#include "net/zqsock.h"
#include "os/task.h"
#include "websrv/guessing.h"

#include <deque>
#include <mutex>
#include <utility>

namespace {

constexpr std::chrono::milliseconds DELAY(REFUSAL_DELAY_MS);
constexpr size_t MOST_WAITING = 1000; // then the oldest ends without an answer

struct late_answer {
    int socket;
    std::string text;
    os_clock::time_point due;
};

std::mutex lock;
std::deque<late_answer>& waiting = *new std::deque<late_answer>;
soon_task& sender = *new soon_task;

void end(int socket) {
    if (const std::shared_ptr<tls_session> session = sock_ssl(socket)) {
        sock_remove_ssl(socket);
        session->close();
    }
    socket_close(socket);
}

soon_task::duration send_what_is_due() {
    std::unique_lock guard(lock);
    while (!waiting.empty() && waiting.front().due <= os_clock::now()) {
        const late_answer answer = std::move(waiting.front());
        waiting.pop_front();
        guard.unlock();
        zq_write(answer.socket, answer.text); // fits into the socket's own memory
        end(answer.socket);
        guard.lock();
    }
    return waiting.empty() ? soon_task::DONE
                           : std::chrono::ceil<soon_task::duration>(waiting.front().due - os_clock::now());
}

} // namespace

void late_answers_init() {
    sender.start("late answers", send_what_is_due);
}

void answer_late(daemon_connection& connection, std::string answer) {
    std::lock_guard guard(lock);
    if (waiting.size() >= MOST_WAITING) {
        end(waiting.front().socket);
        waiting.pop_front();
    }
    waiting.push_back({std::exchange(connection.socket, -1), std::move(answer), os_clock::now() + DELAY});
    sender.run_within(DELAY);
}
