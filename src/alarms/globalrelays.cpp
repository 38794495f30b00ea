#include "alarms/globalrelays.h"

#include "alarms/alarmio.h"
#include "alarms/recordindicator.h"
#include "alarms/sitestate.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "reports/arc.h"
#include "unit/relays.h"
#include "unit/rtcvar.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <utility>

namespace {

constexpr int RELAYS = 64;
constexpr int RELAYS_OF_MODULE = 16;

constexpr uint32_t mask_bits[GLOBAL_OUTPUTS] = {0x1, 0x2, 0x4, 0x8, 0x10, 0x20, 0x40, 0x80, 0x100, 0x2};

std::atomic<uint32_t> used_outputs;
sv_array<int32_t, GLOBAL_OUTPUTS> modules; // below 0: no relay; 0: the unit's own; then expansions
sv_array<int32_t, GLOBAL_OUTPUTS> numbers; // within the module
sv_array<int32_t, RELAYS> normally_closed;

std::mutex lock;
std::array<bool, GLOBAL_OUTPUTS> wanted;
std::array<std::optional<bool>, RELAYS> driven; // empty: others may use the relay

std::optional<size_t> relay_of_output(size_t output) {
    const int module = modules[output];
    const int number = numbers[output];
    if (module < 0 || (module == 0 && number >= config.relays)) {
        return {};
    }
    const int64_t relay =
        module == 0 ? number : config.relays + RELAYS_OF_MODULE * (int64_t(module) - 1) + number;
    if (relay >= RELAYS) {
        log_printf(LOG_DEBUG,
                   "GRELAY: Invalid relay number %d for global output %d. Uses module %d relay %d.\n",
                   int(relay), int(output), module, number);
        return {};
    }
    return size_t(relay);
}

void drive(size_t relay, bool on) {
    relay_contact_put(int(relay) + 1, on);
}

void refresh() {
    std::lock_guard guard(lock);
    std::array<std::optional<bool>, RELAYS> requests;
    for (size_t output = 0; output < GLOBAL_OUTPUTS; ++output) {
        const std::optional<size_t> relay =
            used_outputs & mask_bits[output] ? relay_of_output(output) : std::nullopt;
        if (relay) {
            requests[*relay] = requests[*relay].value_or(false) || wanted[output];
        }
    }
    for (size_t relay = 0; relay < RELAYS; ++relay) {
        const bool on = requests[relay].value_or(false) != (normally_closed[relay] != 0);
        if ((requests[relay] || driven[relay]) && driven[relay] != on) {
            drive(relay, on);
        }
        driven[relay] = requests[relay] ? std::optional(on) : std::nullopt;
    }
}

void every_second(int32_t, uintptr_t) {
    grelay_set(GRELAY_CAMERA_FAILED, !(camfail_get_mask() & safe_get_live_cam_mask()).empty());
    grelay_set(GRELAY_RECORDING, record_indicated());
    grelay_set(GRELAY_NOT_RECORDING, !record_indicated());
}

// The I/O board hears of some conditions, whichever relays are used.
void tell_board(global_output output, bool on) {
    constexpr int TONES = 7, DIALLER = 9, ALARM_TONE = 4, LOUD = 2, REPORTING_OUTPUT = 5;
    if (output == GRELAY_ZONE_ALARM) {
        cbus_drive_output(TONES, on ? ALARM_TONE : 0, on ? LOUD : 0);
    } else if (output == GRELAY_REPORTING) {
        cbus_drive_output(DIALLER, REPORTING_OUTPUT, on);
    }
}

bool blinks(global_output output) {
    std::lock_guard guard(lock);
    return !wanted[output];
}

} // namespace

void grelay_init() {
    for (int output = 0; output < GLOBAL_OUTPUTS; ++output) {
        numbers[size_t(output)] = config.relays > 0 ? output % config.relays : 0;
    }
    create_sysvars<SV_SYSTEM>({
        {"global_relay_functions", sv_get([] { return uint32_t(GLOBAL_OUTPUTS); }), SV_NO_STORE},
        {"global_relay_mask", used_outputs, 0, refresh},
        {"global_relay_module", modules, 0, refresh},
        {"global_relay_number", numbers, sv_within(0, RELAYS - 1), refresh},
        {"global_relay_norm_closed", normally_closed, 0, refresh},
    });
}

void grelay_start() {
    constexpr uint32_t DRIVE_FAILURES = 0xFF00;
    wanted[GRELAY_DRIVE_FAILED] = rtcvar_get(RTC_COUNTERS) & DRIVE_FAILURES;
    refresh();
    timerfn_add_second_hook(every_second, 0);
    arc_failing.listen([](bool is_fault) { grelay_set(GRELAY_REPORTING, is_fault); });
}

void grelay_set(global_output output, bool on) {
    {
        std::lock_guard guard(lock);
        if (std::exchange(wanted[output], on) == on) {
            return;
        }
    }
    refresh();
    tell_board(output, on);
}

void grelay_set_state(int state) {
    const bool under_way = state >= SITE_SET_IN_PROGRESS && state != SITE_UNKNOWN;
    const bool override_under_way = state == SITE_OVERRIDE_IN_PROGRESS;
    grelay_set(GRELAY_SITE_SET,
               under_way ? blinks(GRELAY_SITE_SET) : state == SITE_SET || state == SITE_OVERRIDE);
    grelay_set(GRELAY_SITE_OVERRIDE,
               override_under_way ? blinks(GRELAY_SITE_OVERRIDE) : state == SITE_OVERRIDE);
}
