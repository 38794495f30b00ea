#include "unit/steadytime.h"

#include "os/timerfn.h"
#include "unit/rtcvar.h"

#include <atomic>
#include <cstdlib>
#include <utility>

namespace {

constexpr int64_t DAY_MS = 86'400'000;
constexpr int64_t JUMP_MS = 60'000;

// In ms. What a clock is ahead of the time since the start stays the same until it is set.
std::atomic<int64_t> believed = INT64_MAX - DAY_MS;
int64_t shown = 0;         // at the last check
int64_t doubted_since = 0; // by the time since the start: when the clock was last believed, or set

int64_t uptime() {
    return int64_t(timerfn_now64());
}

} // namespace

void steady_time_start() {
    const int64_t now = uptime();
    const int64_t clock = timerfn_clock();
    const int64_t last = int64_t(rtcvar_get(RTC_STEADY_TIME)) * 1000;
    const int64_t doubted = int64_t(rtcvar_get(RTC_CLOCK_DOUBTED)) * 1000;
    const bool was_off = doubted == 0 && std::abs(clock - last) < DAY_MS;
    believed = (last == 0 || was_off ? clock : last) - now;
    shown = clock - now;
    doubted_since = now - doubted; // a unit that never runs for a whole day must believe its clock, too
}

void steady_time_check() {
    const int64_t now = uptime();
    const int64_t ahead = timerfn_clock() - now;
    if (std::abs(ahead - std::exchange(shown, ahead)) > JUMP_MS) {
        doubted_since = now;
    }
    if (ahead - believed <= JUMP_MS || now - doubted_since >= DAY_MS) {
        believed = ahead;
        doubted_since = now;
    }
    rtcvar_set(RTC_CLOCK_DOUBTED, uint32_t((now - doubted_since) / 1000));
    rtcvar_set(RTC_STEADY_TIME, uint32_t((believed + now) / 1000));
}

int32_t steady_time() {
    const int64_t now = uptime();
    const int64_t ahead = timerfn_clock() - now;
    return int32_t((now + (ahead - believed > JUMP_MS ? believed.load() : ahead)) / 1000);
}
