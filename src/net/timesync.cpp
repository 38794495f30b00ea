// The task that keeps the clock close to a time server.

#include "hub/sysvar.h"
#include "net/sntp.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/task.h"
#include "sysvars/clock.h"
#include "unit/unitclock.h"

#include <chrono>
#include <cstdlib>

namespace {

using namespace std::chrono_literals;

constexpr auto FIRST_WAIT = 60s;
constexpr auto WAIT_AFTER_CHANGE = 10s;
constexpr auto TRUST = 5min; // in a server that doesn't answer
constexpr auto DOUBT = 30s;  // until a server that is far off is asked again
constexpr int64_t TOLERANCE_MS = 2000;

std::atomic<int32_t> interval_seconds;
sv_text<128> server_name;

std::atomic<os_clock::time_point> trusted_until;

soon_task synchroniser;

bool is_set() {
    return interval_seconds != 0 && !server_name.get().empty();
}

soon_task::duration synchronise() {
    const auto interval = std::chrono::seconds(interval_seconds);
    const std::string server = server_name.get();
    sntp_answer answer;
    if (sntp_time(server.c_str(), 3, answer) != 0) {
        log_printf(LOG_DEBUG, "TIMESYNC: Failed to obtain time from SNTP server\r\n");
        return interval;
    }
    trusted_until = os_clock::now() + 3 * interval + TRUST;
    if (!sntp_is_credible(answer)) {
        return DOUBT;
    }
    if (std::abs(answer.offset_ms) > TOLERANCE_MS) {
        log_printf(LOG_DEBUG, "TIMESYNC: Adjusting clock by %dms to SNTP (%u)\n",
                   int(std::abs(answer.offset_ms)), uint32_t(time_current_secs() + answer.offset_ms / 1000));
        clock_adjust(answer.offset_ms, "SNTP");
    }
    return interval;
}

soon_task::duration synchronise_if_wanted() {
    return is_set() ? synchronise() : soon_task::DONE;
}

void setting_changed() {
    static std::atomic<bool> started = false;
    if (is_set()) {
        trusted_until = os_clock::now() + TRUST;
        synchroniser.run_after(started.exchange(true) ? WAIT_AFTER_CHANGE : FIRST_WAIT);
    }
}

} // namespace

void timesync_sysvars_register() {
    synchroniser.start("SNTP_TS", synchronise_if_wanted);
    create_sysvars<SV_NETWORK>({
        {"sntp_interval_secs", interval_seconds, 3600, sv_within(0, INT32_MAX), setting_changed},
        {"sntp_server", server_name, setting_changed},
    });
}

bool has_time_server() {
    return is_set() && os_clock::now() < trusted_until.load();
}
