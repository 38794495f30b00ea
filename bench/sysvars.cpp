// Setting variables as text, and what many listeners cost the one who sets.

#include "os/os.h"
#include "sysvars/notify.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <thread>
#include <unistd.h>

using clock_type = std::chrono::steady_clock;

namespace {

constexpr int VARIABLES = 1500;
constexpr int LISTENERS = 128;
constexpr int CHANGES_A_SECOND = 1000;
constexpr int SECONDS = 10;

std::atomic<int32_t> values[VARIABLES];
std::string names[VARIABLES];
std::atomic<int64_t> set_at[VARIABLES]; // microseconds
std::atomic<int64_t> slowest = 0;
std::atomic<int64_t> received = 0;

int64_t now_us() {
    return std::chrono::duration_cast<std::chrono::microseconds>(clock_type::now().time_since_epoch())
        .count();
}

void time_setting() {
    constexpr int rounds = 2000;
    const int64_t start = now_us();
    for (int round = 0; round < rounds; ++round) {
        for (const std::string& name : names) {
            set_sysvar(name.c_str(), "12345");
        }
    }
    std::printf("find among %d and set as text: %.0f ns\n", VARIABLES,
                double(now_us() - start) * 1000 / rounds / VARIABLES);
}

// The time in which 99 of 100 settings are done, in microseconds, at a steady pace.
double slowest_percent() {
    std::vector<double> times;
    auto next = clock_type::now();
    for (int change = 0; change < CHANGES_A_SECOND * SECONDS; ++change) {
        const int variable = change * 7 % VARIABLES;
        char text[16];
        std::snprintf(text, sizeof text, "%d", change);
        set_at[variable] = now_us();
        const auto start = clock_type::now();
        set_sysvar(names[variable].c_str(), text);
        times.push_back(std::chrono::duration<double, std::micro>(clock_type::now() - start).count());
        next += std::chrono::microseconds(1000000 / CHANGES_A_SECOND);
        std::this_thread::sleep_until(next);
    }
    std::sort(times.begin(), times.end());
    return times[times.size() * 99 / 100];
}

bool listen(std::string_view text) {
    const int64_t now = now_us();
    while (!text.empty()) { // "bench_0042=17"
        const int64_t age = now - set_at[std::atoi(text.data() + 6)];
        int64_t known = slowest;
        while (age > known && !slowest.compare_exchange_weak(known, age)) {
        }
        ++received;
        text.remove_prefix(text.find('\n') + 1);
    }
    return true;
}

} // namespace

int main() {
    for (int index = 0; index < VARIABLES; ++index) {
        char name[24];
        std::snprintf(name, sizeof name, "bench_%04d", index);
        names[index] = name;
        create_sysvar(SV_SYSTEM, {name, values[index], SV_NO_STORE});
    }
    notify_init();
    time_setting();
    const double alone = slowest_percent();
    for (int listener = 0; listener < LISTENERS; ++listener) {
        attach_notify_stream("bench", listen);
    }
    std::this_thread::sleep_for(std::chrono::seconds(1));
    slowest = 0;
    received = 0;
    const double listened = slowest_percent();
    std::this_thread::sleep_for(std::chrono::seconds(1));
    std::printf("%d changes a second, %d listeners: %lld values received, the latest within %.0f ms\n",
                CHANGES_A_SECOND, LISTENERS, (long long)received, double(slowest) / 1000);
    std::printf("the setter's slowest 1 %%: from %.1f us alone, %.1f us with listeners: %.1f times\n", alone,
                listened, listened / alone);
    std::fflush(stdout);
    _exit(0);
}
