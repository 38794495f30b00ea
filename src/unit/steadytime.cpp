#include "unit/steadytime.h"

#include "os/timerfn.h"
#include "unit/rtcvar.h"

#include <atomic>
#include <cstdlib>
#include <utility>

namespace {

constexpr int64_t DAY_MS = 86'400'000;
constexpr int64_t JUMP_MS = 60'000;

// Both in ms
std::atomic<int64_t> believed = INT64_MAX - DAY_MS; // what the clock is ahead of the time since the start
int64_t doubted = 0;                                // for so long it has been another

int64_t uptime() {
    return int64_t(timerfn_now64());
}

} // namespace

void steady_time_start() {
    const int64_t clock = timerfn_clock();
    const int64_t last = int64_t(rtcvar_get(RTC_STEADY_TIME)) * 1000;
    doubted = int64_t(rtcvar_get(RTC_CLOCK_DOUBTED)) * 1000;
    const bool was_off = doubted == 0 && std::abs(clock - last) < DAY_MS;
    believed = (last == 0 || was_off ? clock : last) - uptime();
}

void steady_time_check() {
    static int64_t checked = 0;
    const int64_t now = uptime();
    const int64_t ahead = timerfn_clock() - now;
    doubted += now - std::exchange(checked, now);
    if (std::abs(ahead - believed) <= JUMP_MS || doubted >= DAY_MS) {
        believed = ahead;
        doubted = 0;
    }
    rtcvar_set(RTC_CLOCK_DOUBTED, uint32_t(doubted / 1000));
    rtcvar_set(RTC_STEADY_TIME, uint32_t((believed + now) / 1000));
}

int32_t steady_time() {
    const int64_t now = uptime();
    const int64_t ahead = timerfn_clock() - now;
    return int32_t((now + (ahead - believed > JUMP_MS ? believed.load() : ahead)) / 1000);
}
