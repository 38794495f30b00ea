#include "video/camreport.h"

#include "board/chips/panel.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "sysvars/shared.h"
#include "unit/alarmcounts.h"
#include "unit/eeprom.h"
#include "unit/eventlog.h"
#include "unit/events.h"
#include "unit/rtcvar.h"
#include "unit/unitclock.h"
#include "video/cameras.h"

#include <array>
#include <mutex>
#include <utility>

notice<const camera_report&> camera_reports("camera reports");

namespace {

constexpr int32_t HOUR = 3600;
constexpr int FAULT_LINE = 2; // of the front panel

sv_mask reported_cameras;
sv_mask buzzer_cameras;
std::atomic<int32_t> report_limit;

std::array<failure_history, MAX_CAMERAS + 1> histories; // from 1

// Returns the cameras whose failures are told again from now on.
mask64 end_omissions(int32_t now) {
    mask64 ended;
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        const int failures = histories[size_t(camera)].end_omission(now, report_limit);
        if (failures >= 0) {
            errlog_printf("Alarm-Log: Restoring camera %d, %d activations in last %d minutes", camera,
                          failures, HOUR / 60);
            ended.put(camera, true);
        }
    }
    return ended;
}

void tell(int camera, const char* event, const char* what) {
    event_entry entry = {};
    entry.camera = uint32_t(camera);
    set_field(entry.text, event);
    entry.type = EVENT_SYSTEM;
    entry.after = 1;
    entry.status = EVENT_CLOSED;
    dbase_add_entry(entry);
    user_log(user_log_category::system, "", "camera %d %s", camera, what);
}

camera_report judge(mask64 failed, mask64 restored, int32_t now) {
    camera_report report;
    for (const int camera : failed) {
        const auto verdict = histories[size_t(camera)].failed(now, report_limit);
        report.failed.put(camera, verdict == failure_history::verdict::told);
        report.omitted.put(camera, verdict == failure_history::verdict::omitted_now);
    }
    for (const int camera : restored) {
        report.restored.put(camera, histories[size_t(camera)].restored_is_told());
    }
    return report;
}

void tell_people(const camera_report& report) {
    for (const int camera : report.failed) {
        tell(camera, "Camera fail", "failed");
    }
    for (const int camera : report.restored) {
        tell(camera, "Camera Restored", "restored");
    }
    snmp_alarms_count(COUNT_CAMERAS_FAILED, uint32_t(report.failed.count()));
    snmp_alarms_count(COUNT_CAMERAS_OMITTED, uint32_t(report.omitted.count()));
    for (const int camera : report.omitted) {
        log_printf(LOG_DEBUG, "ERRLOG: camera %d repetitive - omitted\n", camera);
    }
    camera_reports.tell(report);
}

void show_on_panel(mask64 failed) {
    panel_set_line(FAULT_LINE, failed.empty() ? "" : "Camera fail: " + mask64_to_list(failed));
    panel_set_fault(!failed.empty());
    panel_set_buzzer(!(failed & buzzer_cameras.get()).empty());
}

void every_second(int32_t now, uintptr_t) {
    static mask64 before;
    const mask64 failed = camfail_get_mask() & ~cameras_awaited();
    const mask64 live = safe_get_live_cam_mask();
    const mask64 changed = (failed ^ before) & live;
    const mask64 still_failed = end_omissions(now) & failed & before & live; // which nobody has heard of
    if (failed == before && still_failed.empty()) {
        return;
    }
    before = failed;
    rtcvar_add_cam_fail_mask(failed);
    show_on_panel(failed);
    camera_report report = judge(changed & failed, changed & ~failed, now);
    report.failed = (report.failed | still_failed) & reported_cameras.get();
    report.restored = report.restored & reported_cameras.get();
    tell_people(report);
}

} // namespace

failure_history::verdict failure_history::failed(int32_t now, int limit) {
    std::erase_if(failures, [now](int32_t time) { return now - time > HOUR || time > now; });
    failures.push_back(now);
    if (limit != 0 && int(failures.size()) >= limit) {
        const bool first = std::exchange(told, false);
        omitted_until = now + HOUR;
        if (first) {
            failures.clear();
        }
        return first ? verdict::omitted_now : verdict::omitted;
    }
    return told ? verdict::told : verdict::omitted;
}

int failure_history::end_omission(int32_t now, int limit) {
    const bool over = now > omitted_until || now < omitted_until - HOUR; // or the clock was set
    if (omitted_until == 0 || (limit != 0 && !over)) {
        return -1;
    }
    omitted_until = 0;
    told = true;
    const int count = int(failures.size());
    failures.clear();
    return count;
}

void camera_reports_init() {
    create_sysvars<SV_SYSTEM>({
        {"cam_fail_report", reported_cameras, ~0u},
        {"cam_fail_report_limit", report_limit, 3, sv_within(0, 1000)},
        {"cam_fail_buzzer", buzzer_cameras, 0},
    });
}

void camera_reports_start() {
    timerfn_add_second_hook(every_second, 0);
}
