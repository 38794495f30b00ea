// 100,000 lines a second from four threads: how long a call takes, and whether a reader gets every line.

#include "os/log.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <thread>
#include <unistd.h>
#include <vector>

using std::chrono::steady_clock;

namespace {

constexpr int THREADS = 4;
constexpr int LINES = 100000; // of each thread
constexpr std::chrono::microseconds INTERVAL(40);

void write_lines(std::vector<double>& calls) {
    auto due = steady_clock::now();
    for (int i = 0; i < LINES; i++) {
        const auto start = steady_clock::now();
        log_printf(LOG_DEBUG, "BENCH: picture %d of camera %d is %u bytes\n", i, 3, 51234u);
        calls.push_back(std::chrono::duration<double, std::micro>(steady_clock::now() - start).count());
        due += INTERVAL;
        if (i % 25 == 0) {
            std::this_thread::sleep_until(due);
        }
    }
}

} // namespace

int main() {
    logger_init("/tool/nil");
    logger_enable_output(true);
    logger_pipe* reader = logger_attach(LOG_DEBUG);
    std::atomic<int> received = 0;
    std::thread reading([&] {
        char buffer[4096];
        while (received < THREADS * LINES) {
            const size_t length = logger_read(reader, buffer, sizeof buffer);
            received += int(std::count(buffer, buffer + length, '\n'));
        }
    });

    std::vector<double> calls[THREADS];
    std::vector<std::thread> writers;
    const auto start = steady_clock::now();
    for (auto& own : calls) {
        own.reserve(LINES);
        writers.emplace_back([&own] { write_lines(own); });
    }
    for (std::thread& writer : writers) {
        writer.join();
    }
    const double seconds = std::chrono::duration<double>(steady_clock::now() - start).count();
    std::this_thread::sleep_for(std::chrono::seconds(1));

    std::vector<double> all;
    for (const auto& own : calls) {
        all.insert(all.end(), own.begin(), own.end());
    }
    std::sort(all.begin(), all.end());
    std::printf("%.0f lines a second, %d lost\n", double(all.size()) / seconds, THREADS * LINES - received);
    std::printf("a call takes %.1f us, 99 %% under %.1f us, 99.99 %% under %.1f us\n", all[all.size() / 2],
                all[all.size() * 99 / 100], all[all.size() * 9999 / 10000]);
    std::fflush(stdout);
    _exit(received < THREADS * LINES);
}
