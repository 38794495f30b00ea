#include "alarms/alarmoutputs.h"

#include "alarms/alarmio.h"
#include "alarms/globalrelays.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/task.h"
#include "store/protection.h"
#include "store/reading.h"
#include "unit/relays.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>
#include <vector>

notice<alarm_kind, camera_number, int> alarm_preset_wanted("alarm wants a preset");
notice<int> alarm_message_wanted("alarm wants a message");
notice<camera_wish> alarm_wishes_changed("alarm's wishes for cameras");

namespace {

constexpr int RELAYS = 64;
constexpr int ALARMS = 64;

sv_mask normally_closed;

std::mutex lock; // for these
std::array<mask64, RELAYS + 1> holders;
std::array<std::array<mask64, ALARMS + 1>, CAMERA_WISHES> wishes;

struct protected_span {
    int32_t from, to, until;
};
std::vector<protected_span> spans; // that aren't protected yet
soon_task& protector = *new soon_task;

constexpr const char* wish_names[CAMERA_WISHES] = {"masked", "on the spot monitor", "with an overlay"};

void drive(int relay, bool active) {
    relay_contact_put(relay, active != normally_closed.has(relay));
}

bool is_active(int relay) {
    return relay_close_mask.has(relay) != normally_closed.has(relay);
}

void rewire() {
    static mask64 before;
    std::lock_guard guard(lock);
    const mask64 now = normally_closed.get();
    for (const int relay : std::exchange(before, now) ^ now) {
        drive(relay, !holders[size_t(relay)].empty());
    }
}

soon_task::duration protect_spans() {
    std::unique_lock guard(lock);
    const std::vector<protected_span> taken = std::exchange(spans, {});
    guard.unlock();
    for (const protected_span& span : taken) {
        fs_protect(fs_key_time(domain_selector::primary, span.from), span.to, span.until);
    }
    return soon_task::DONE;
}

} // namespace

void alarm_outputs_init() {
    create_sysvars<SV_ZONES>({{"zone_relay_norm_closed", normally_closed, rewire}});
}

void alarm_outputs_start() {
    rewire();
    protector.start("ALM_PROTECT", protect_spans);
}

void alarm_relay_hold(int relay, int alarm) {
    if (relay < 1 || relay > RELAYS) {
        return;
    }
    std::lock_guard guard(lock);
    mask64& holding = holders[size_t(relay)];
    if (!is_active(relay)) {
        holding = {}; // whoever held it: somebody has switched it off
    }
    holding.add(alarm);
    drive(relay, true);
}

void alarm_relay_release(int relay, int alarm) {
    if (relay < 1 || relay > RELAYS) {
        return;
    }
    std::lock_guard guard(lock);
    mask64& holding = holders[size_t(relay)];
    const bool held = holding.has(alarm);
    holding.remove(alarm);
    if (held && holding.empty()) {
        drive(relay, false);
    }
}

void alarm_go_to_preset(alarm_kind kind, camera_number camera, int preset) {
    log_printf(LOG_DEBUG, "ALARMS: goto preset %d on camera %d\n", preset, camera.number());
    alarm_preset_wanted.tell(kind, camera, preset);
}

void alarm_play_message(int message) {
    constexpr int BOARD_MESSAGES = 8;
    log_printf(LOG_DEBUG, "ALARMS: play audio message %d\n", message);
    cbus_drive_output(BOARD_MESSAGES, message - 1, 0);
    alarm_message_wanted.tell(message);
}

void alarm_wish_put(camera_wish wish, int alarm, mask64 cameras) {
    {
        std::lock_guard guard(lock);
        mask64& wanted = wishes[size_t(wish)].at(size_t(alarm));
        if (std::exchange(wanted, cameras) == cameras) {
            return;
        }
    }
    const mask64 all = alarm_wishes(wish);
    log_printf(LOG_DEBUG, "ALARMS: cameras %s: %s\n", wish_names[size_t(wish)], mask64_to_list(all).c_str());
    if (wish == camera_wish::masked) {
        grelay_set(GRELAY_CAMERA_MASKED, !all.empty());
    }
    alarm_wishes_changed.tell(wish);
}

mask64 alarm_wishes(camera_wish wish) {
    std::lock_guard guard(lock);
    mask64 all;
    for (const mask64 cameras : wishes[size_t(wish)]) {
        all = all | cameras;
    }
    return all;
}

void alarm_protect(int32_t from, uint32_t seconds_after, uint32_t duration) {
    const auto in_future = [now = int64_t(time_current_secs())](uint32_t seconds) {
        return int32_t(std::min<int64_t>(now + seconds, INT32_MAX));
    };
    {
        std::lock_guard guard(lock);
        spans.push_back({from, in_future(seconds_after), in_future(duration)});
    }
    protector.run_soon();
}
