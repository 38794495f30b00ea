// The task that keeps the clock close to a time server.

#include "hub/sysvar.h"
#include "net/sntp.h"
#include "os/log.h"
#include "os/os.h"
#include "sysvars/clock.h"
#include "unit/unitclock.h"

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <mutex>

namespace {

using namespace std::chrono_literals;

constexpr auto FIRST_WAIT = 60s;
constexpr auto WAIT_AFTER_CHANGE = 10s;
constexpr int64_t TOLERANCE_MS = 2000;

std::atomic<int32_t> interval_seconds;
sv_text<128> server_name;

std::mutex settings_lock;
std::condition_variable settings_changed;
bool changed;
bool started;
OS_THREAD thread;

bool wanted() {
    return interval_seconds != 0 && !server_name.get().empty();
}

void synchronise() {
    const std::string server = server_name.get();
    sntp_answer answer;
    if (sntp_time(server.c_str(), 3, answer) != 0) {
        log_printf(LOG_DEBUG, "TIMESYNC: Failed to obtain time from SNTP server\r\n");
        return;
    }
    if (std::abs(answer.offset_ms) > TOLERANCE_MS) {
        log_printf(LOG_DEBUG, "TIMESYNC: Adjusting clock by %dms to SNTP (%u)\n",
                   int(std::abs(answer.offset_ms)), uint32_t(time_current_secs() + answer.offset_ms / 1000));
        clock_adjust(answer.offset_ms, "SNTP");
    }
}

void timesync_task(uintptr_t, uintptr_t) {
    std::chrono::seconds wait = FIRST_WAIT;
    for (;;) {
        {
            std::unique_lock lock(settings_lock);
            settings_changed.wait(lock, wanted);
            const bool woken = settings_changed.wait_for(lock, wait, [] { return changed; });
            changed = false;
            if (woken) {
                wait = WAIT_AFTER_CHANGE;
                continue;
            }
        }
        synchronise();
        wait = interval_seconds > 0 ? std::chrono::seconds(interval_seconds) : FIRST_WAIT;
    }
}

void setting_changed(int) {
    std::lock_guard guard(settings_lock);
    changed = started;
    if (!started && wanted()) {
        started = true;
        OS_THREAD_CREATE(&thread, "SNTP_TS", timesync_task, 0, 0, 8192, 8);
    }
    settings_changed.notify_all();
}

} // namespace

void timesync_sysvars_register() {
    create_sysvar("sntp_interval_secs", interval_seconds, 0, SV_NETWORK, setting_changed);
    create_sysvar("sntp_server", server_name, 0, SV_NETWORK, setting_changed);
}
