#include "reports/unitreports.h"

#include "base/format.h"
#include "base/ip4.h"
#include "base/text.h"
#include "disks/drivemgr.h"
#include "drives/drives.h"
#include "net/netmgr.h"
#include "net/zqnet.h"
#include "recording/recordtrouble.h"
#include "reports/arc.h"
#include "reports/mail.h"
#include "reports/sms.h"
#include "sysvars/shared.h"
#include "unit/events.h"
#include "unit/unitclock.h"
#include "video/cameras.h"
#include "video/camreport.h"

namespace {

std::string stamp(int32_t now) {
    return local_time_text(now, "%c") + " " + utc_offset_text();
}

void mail_startup(int32_t now) {
    constexpr int32_t YEAR = 365 * 86400;
    std::string text =
        "System Startup<br>\r\n" + mail_line("Site-Id", safe_get_site_id()) + zqnet_addresses_html();
    if (now < YEAR) { // the clock has lost the time
        text += "RTC Clock error, reset to " + local_time_text(now, "%c") + "<br>\r\n";
    }
    send_mail({.subject = "System startup", .text = text});
}

void message_startup(int32_t now) {
    uint32_t own = 0;
    net_link_addr_get("ethernet", own);
    const std::string site = safe_get_site_id();
    const std::string address = ip4_text(own);
    sms_send(sms_for_people() ? "STARTUP, " + site + ", " + stamp(now) + ", " + address
                              : "STARTUP?" + site + "&" + std::to_string(now) + "&" + address + "&&&");
}

void message_cameras(mask64 failed) {
    const int32_t now = time_current_secs();
    const std::string site = safe_get_site_id();
    sms_send(sms_for_people() ? "CAMFAIL, " + site + ", " + stamp(now) + sms_position() +
                                    strprintf(",%x,%x", failed.high, failed.low)
                              : "CAMFAIL?" + site + "&" + std::to_string(now + safe_get_utc_offset()) +
                                    sms_position() + strprintf("&%x&%x", failed.high, failed.low));
}

std::string camera_line(const char* what, mask64 cameras) {
    if (cameras.empty()) {
        return "";
    }
    std::string text = std::string("System-Exception: Camera ") + what;
    char separator = ' ';
    for (const int camera : cameras) {
        text += separator + std::to_string(camera);
        separator = ',';
    }
    text += " at " + stamp(time_current_secs()) + "<br>\r\n";
    for (const camera_number camera : cameras.cameras()) {
        text += mail_line("Camera", safe_get_cam_title(camera));
    }
    return text;
}

void tell_cameras(const camera_report& report) {
    const auto tell_centres = [](mask64 cameras, camera_state state) {
        for (const camera_number camera : cameras.cameras()) {
            arc_report_camera(camera, state);
        }
    };
    tell_centres(report.omitted, camera_state::omitted);
    tell_centres(report.failed, camera_state::failed);
    tell_centres(report.restored, camera_state::restored);
    if ((report.failed | report.restored).empty()) {
        return;
    }
    if (sms_wanted(SMS_CAMERAS)) {
        message_cameras(camfail_get_mask());
    }
    if (mail_wanted(MAIL_CAMERAS)) {
        send_mail({.subject = "System Exception",
                   .text = mail_line("Site-Id", safe_get_site_id()) +
                           camera_line("restore", report.restored) + camera_line("fail", report.failed)});
    }
}

void mail_drive(const std::string& text) {
    send_mail({.subject = "Disk", .text = mail_line("Site-Id", safe_get_site_id()) + text});
}

void tell_recording(const std::string& state) {
    if (sms_wanted(SMS_CAMERAS) && sms_for_people()) { // programs know no such message
        sms_send("RECORDING, " + safe_get_site_id() + ", " + stamp(time_current_secs()) + ", " + state);
    }
    if (mail_wanted(MAIL_CAMERAS)) {
        send_mail({.subject = "System Exception",
                   .text = mail_line("Site-Id", safe_get_site_id()) +
                           mail_line("System-Exception", state + " at " + stamp(time_current_secs()))});
    }
}

} // namespace

void unit_reports_start() {
    const int32_t now = time_current_secs();
    if (sms_wanted(SMS_STARTUP)) {
        message_startup(now);
    }
    if (mail_wanted(MAIL_STARTUP)) {
        mail_startup(now);
    }
    arc_report_startup();
    camera_reports.listen(tell_cameras);
    drive_mail_wanted.listen(mail_drive);
    for (const replaced_disk& disk : drives_replaced()) {
        database_write(disk.event);
        mail_drive(disk.sentence);
    }
    record_trouble_changed.listen(tell_recording);
}
