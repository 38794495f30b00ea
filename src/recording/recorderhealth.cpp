#include "recording/recorderhealth.h"

#include "hub/sysvar.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "pictures/recordprofiles.h"
#include "recording/recordtrouble.h"
#include "store/timelist.h"
#include "store/writing.h"
#include "unit/eventlog.h"
#include "unit/exceptions.h"

#include <algorithm>
#include <utility>

namespace {

constexpr uint64_t MINUTE = 60'000;
constexpr recorder_health::host_clock::duration LONGEST_LOOK = std::chrono::seconds(5);
constexpr int RESTART_MINUTES = 15;
constexpr int NO_RESTART = -1;

std::atomic<int32_t> record_fail_reboot_counter = NO_RESTART;

void set_counter(int minutes) {
    if (record_fail_reboot_counter.exchange(minutes) != minutes) {
        sysvar_changed("record_fail_reboot_counter");
    }
}

} // namespace

void recorder_health_init() {
    create_sysvar(SV_SYSTEM,
                  {"record_fail_reboot_counter", record_fail_reboot_counter, SV_READ_ONLY | SV_NO_STORE});
}

void recorder_health::stored(camera_number camera) {
    ++all_pictures;
    if (camera.is_valid()) {
        stored_lately.add(camera);
    }
}

bool recorder_health::is_minute() {
    const uint64_t now = timerfn_now64();
    if (now < next_check) {
        return false;
    }
    const bool first = next_check == 0;
    next_check = now + MINUTE;
    return !first;
}

void recorder_health::check(mask64 recorded, uint32_t lost, host_clock::time_point now) {
    // It looks every second: when the program itself stood still, no camera is to blame.
    const host_clock::duration passed = std::min(now - std::exchange(last_look, now), LONGEST_LOOK);
    const mask64 missing = recorded & ~std::exchange(stored_lately, {});
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        host_clock::duration& time = missing_for[camera.index()];
        time = missing.has(camera) ? time + passed : host_clock::duration(0);
        missed.put(camera, time > std::chrono::milliseconds(MINUTE));
    }
    record_trouble_note_unrecorded(domain, missed);
    if (!is_minute()) {
        return;
    }
    log_printf(LOG_DEBUG, "RECORD: picture count %u, fail count %u\n", all_pictures - checked_pictures,
               failures);
    checked_pictures = all_pictures;
    failures = 0;
    const write_losses losses = fs_get_write_losses(domain);
    report_losses(lost + losses.blocks);
    if (const std::string trouble = fs_get_write_trouble(domain); !trouble.empty()) {
        restart_soon(trouble);
        return;
    }
    restart_not_needed();
    check_inputs(recorded);
}

void recorder_health::check_without_store() {
    if (!is_minute() || domain != domain_number::primary) {
        return;
    }
    if (record_profiles_mask().empty() || fs_get_realms().empty()) {
        log_printf(LOG_DEBUG, "RECORD: system not configured to record...\n");
        restart_not_needed();
        return;
    }
    restart_soon(fs_get_realm_trouble(domain));
}

void recorder_health::restart_soon(const std::string& why) {
    const int left = record_fail_reboot_counter;
    if (left == NO_RESTART) {
        errlog_printf("Recording stopped in domain %d: %s", int(domain), why.c_str());
        set_last_critical_warning("Warning: Recording stopped");
    }
    const int minutes = left == NO_RESTART ? RESTART_MINUTES : left - 1;
    set_counter(minutes);
    if (minutes > 0) {
        log_printf(LOG_DEBUG, "RECORD: No pictures recorded, restart in %d minutes\n", minutes);
        return;
    }
    log_printf(LOG_DEBUG, "RECORD: No pictures recorded, system exception (no codecs)\n");
    system_exception(EXCEPTION_RECORDING_ALL);
}

void recorder_health::restart_not_needed() {
    if (domain == domain_number::primary && record_fail_reboot_counter != NO_RESTART) {
        errlog_printf("Recording goes on in domain %d", int(domain));
        set_counter(NO_RESTART);
    }
}

void recorder_health::report_losses(uint32_t lost) {
    const uint32_t before = std::exchange(known_losses, lost);
    if (lost != before) {
        errlog_printf("Recording of domain %d lost %u pictures and sounds", int(domain), lost - before);
    }
}

// What other cameras send is no fault of this unit, which a restart could cure.
void recorder_health::check_inputs(mask64 recorded) {
    mask64 now_stopped;
    for (const camera_number camera : missed.cameras()) {
        now_stopped.put(camera, get_cam_mode(camera) <= CAMERA_LOCAL);
    }
    const std::string cameras = mask64_to_list(now_stopped);
    if (now_stopped.empty() || now_stopped != stopped) {
        if (!now_stopped.empty()) {
            log_printf(LOG_DEBUG,
                       "RECORD: recording stopped on cameras %s, domain %d, test again before restarting\n",
                       cameras.c_str(), int(domain));
            set_last_critical_warning("Warning: Recording stopped on some cameras");
        }
        stopped = now_stopped;
        return;
    }
    log_printf(LOG_DEBUG, "RECORD: Codec stopped recording, system exception (1)\n");
    errlog_printf("Cameras not recording: %s, domain %d", cameras.c_str(), int(domain));
    system_exception(now_stopped == recorded ? EXCEPTION_RECORDING_ALL : EXCEPTION_RECORDING_SOME);
}
