#include "startup/upgrade.h"

#include "archive/cdrw.h"
#include "base/files.h"
#include "drives/drives.h"
#include "hub/config.h"
#include "os/log.h"

namespace {

constexpr int USB_DRIVES = 4;
constexpr char RULER[] = "MAIN: >>>>>>>>>>>---------------------------------------<<<<<<<<<<<<<<<\n";

bool has_upgrade(const std::string& drive) {
    log_printf(LOG_DEBUG, "MAIN: locate upgrade file on: /%s\n", drive.c_str());
    if (check_drive_mounted(drive) != 0) {
        return false;
    }
    sys::file_status status;
    if (sys::stat(("/" + drive + "/upgrade.shtml").c_str(), &status) == 0) {
        return true;
    }
    log_printf(LOG_DEBUG, "MAIN: >>>>>>>>>>>-------NO UPGRADE SCRIPT FOUND-------<<<<<<<<<<<<<<<\n");
    return false;
}

// A disc with an upgrade stands where the RAM disk is otherwise.
bool disc_has_upgrade() {
    constexpr const char* MOUNT = "/rdd0";
    if (!cdrw_media_present("CD0") || sys::mount("CD0", MOUNT, "ISO9660") != 0) {
        return false;
    }
    const bool found = has_upgrade("rdd0");
    if (!found) {
        sys::umount(MOUNT);
    }
    return found;
}

} // namespace

void upgrade_detect() {
    for (int number = 0; number < USB_DRIVES; ++number) {
        const std::string drive = "udd" + std::to_string(number);
        if (has_upgrade(drive)) {
            safe_mode_set(SAFE_MODE_USER_UPGRADE);
            web_drive_borrow(drive);
            log_printf(LOG_DEBUG, RULER);
            log_printf(LOG_DEBUG, "MAIN: >>>>>>>>>>>------FOUND UPGRADE UDD%d DRIVE-------<<<<<<<<<<<<<<<\n",
                       number);
            log_printf(LOG_DEBUG, "MAIN: >>>>>>>>>>>------SWITCHING TO UPGRADE MODE-------<<<<<<<<<<<<<<<\n");
            log_printf(LOG_DEBUG, RULER);
            return;
        }
    }
    log_printf(LOG_DEBUG, "MAIN: >>>>>>>>>>>------NO USB UPGRADE FOUND-----------<<<<<<<<<<<<<<<\n");
    if (!disc_has_upgrade()) {
        log_printf(LOG_DEBUG, "MAIN: >>>>>>>>>>>------NO CD UPGRADE FOUND-----------<<<<<<<<<<<<<<<\n");
        return;
    }
    safe_mode_set(SAFE_MODE_USER_UPGRADE);
    web_drive_borrow("rdd0");
    log_printf(LOG_DEBUG, "MAIN: >>>>>>>>>>>------FOUND UPGRADE CD----------------<<<<<<<<<<<<<<<\n");
    log_printf(LOG_DEBUG, "MAIN: >>>>>>>>>>>------SWITCHING TO UPGRADE MODE------<<<<<<<<<<<<<<<\n");
}
