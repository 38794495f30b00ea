// How an OS_QUEUE compares with what a program would write by hand: the time of a hand-over between two
// threads against a bare condition variable, and the rate of a stream against a std::deque under one mutex.

#include "os/os.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <unistd.h>

namespace {

constexpr int ROUNDS = 7;
constexpr int HAND_OVERS = 30000;
constexpr int MESSAGES = 2000000;
constexpr int CAPACITY = 1024;

struct message {
    uint64_t words[4];
};

class by_hand {
  public:
    void send(const message& sent) {
        std::lock_guard guard(lock);
        messages.push_back(sent);
        filled.notify_one();
    }

    message receive() {
        std::unique_lock guard(lock);
        filled.wait(guard, [&] { return !messages.empty(); });
        const message received = messages.front();
        messages.pop_front();
        return received;
    }

  private:
    std::mutex lock;
    std::condition_variable filled;
    std::deque<message> messages;
};

class bare_condition {
  public:
    void send(const message& sent) {
        std::lock_guard guard(lock);
        slot = sent;
        full = true;
        filled.notify_one();
    }

    message receive() {
        std::unique_lock guard(lock);
        filled.wait(guard, [&] { return full; });
        full = false;
        return slot;
    }

  private:
    std::mutex lock;
    std::condition_variable filled;
    message slot = {};
    bool full = false;
};

class layer_queue {
  public:
    layer_queue() { OS_QUEUE_CREATE(&queue, "bench", buffer, CAPACITY, sizeof(message)); }
    void send(const message& sent) { OS_QUEUE_SEND_WAIT(&queue, &sent, sizeof sent); }

    message receive() {
        message received;
        OS_QUEUE_RECV_WAIT(&queue, &received, sizeof received);
        return received;
    }

  private:
    OS_QUEUE queue;
    message buffer[CAPACITY];
};

double seconds_of(const std::function<void()>& call) {
    const auto start = std::chrono::steady_clock::now();
    call();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

template <class Queue> double hand_over_time() {
    static Queue there, back;
    std::thread echo([] {
        for (int n = 0; n < HAND_OVERS; ++n) {
            back.send(there.receive());
        }
    });
    const double time = seconds_of([] {
        for (int n = 0; n < HAND_OVERS; ++n) {
            there.send({});
            back.receive();
        }
    });
    echo.join();
    return time;
}

template <class Queue> double stream_time() {
    static Queue queue;
    return seconds_of([] {
        std::thread sender([] {
            for (uint64_t n = 0; n < MESSAGES; ++n) {
                queue.send({n, 0, 0, 0});
            }
        });
        for (uint64_t n = 0; n < MESSAGES; ++n) {
            queue.receive();
        }
        sender.join();
    });
}

// Both sides take turns, so that whatever else the machine does hits them alike.
void compare(const char* what, double (*ours)(), double (*other)(), const char* wanted) {
    double our_time = 1e9, other_time = 1e9;
    for (int round = 0; round < ROUNDS; ++round) {
        our_time = std::min(our_time, ours());
        other_time = std::min(other_time, other());
    }
    printf("%s: %.2f times the time (%s)\n", what, our_time / other_time, wanted);
}

} // namespace

int main() {
    compare("hand-over, against a bare condition variable", hand_over_time<layer_queue>,
            hand_over_time<bare_condition>, "at most 1.5");
    compare("stream, against a std::deque under one mutex", stream_time<layer_queue>, stream_time<by_hand>,
            "at most 2");
    fflush(stdout);
    _exit(0);
}
