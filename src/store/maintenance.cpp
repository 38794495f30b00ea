#include "store/maintenance.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/format.h"
#include "base/text.h"
#include "drives/allocation.h"
#include "drives/drives.h"
#include "drives/formatdrive.h"
#include "drives/usbnames.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "hub/cgi.h"
#include "hub/config.h"
#include "os/log.h"
#include "os/os.h"
#include "os/task.h"
#include "store/realms.h"
#include "store/realmsetup.h"
#include "store/writing.h"
#include "unit/eventlog.h"
#include "unit/restart.h"
#include "unit/rtcvar.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

constexpr web_argument asked[] = {{"drive"},       {"format", "0"},  {"clear", "0"},
                                  {"realms", "0"}, {"stoprec", "0"}, {"reboot", "0"}};

soon_task restart; // when nobody else does it

soon_task::duration restart_forgotten_unit() {
    errlog_printf("System-Error : drives were prepared an hour ago, restart to record again");
    system_restart(RESTART_MAINTENANCE);
}

// The volume that a drive's name stands for; nothing for any other path
std::vector<fs_mount_info> mounted_drive(const std::string& drive) {
    const bool is_plain = !drive.empty() && drive.find_first_of("*?", 0) == drive.npos;
    return is_plain ? fs_get_mounts(drive) : std::vector<fs_mount_info>();
}

bool remove_recordings(const std::string& drive) {
    log_printf(LOG_DEBUG, "WEB_GETF: system appdrive, remove video folder\n");
    const int result = fs_deltree((drive + "/video").c_str());
    return result == 0 || sys::error() == sys::enoent;
}

bool format_drive(const std::string& drive) {
    log_printf(LOG_DEBUG, "WEB_GETF: request to fast format: %s\n", drive.c_str());
    const std::vector<fs_mount_info> mounts = mounted_drive(drive);
    if (mounts.empty()) {
        return false;
    }
    std::lock_guard guard(realm_setup);
    delete_config_string(drive);
    const bool serves_application = "/" + app_drive.get() == drive;
    if (!(serves_application ? remove_recordings(drive) : format_and_mount(mounts.front().device) == 0)) {
        return false;
    }
    fs_blank_realm(drive + "/video");
    drv_dealloc(drive, DRIVE_FOR_VIDEO);
    log_printf(LOG_DEBUG, "WEB_GETF: success, blank realm: %s/video\n", drive.c_str());
    return true;
}

std::string list_realms() {
    std::string text;
    for (const fs_mount_info& mount : fs_get_mounts()) {
        text += str_copy_lower(mount.path) + ",";
    }
    for (const realm_pointer& known : used_realms()) {
        std::lock_guard guard(store_lock);
        text +=
            strprintf("%s,%s,%s,%d,%d,%d,%d,%d\n", known->path.c_str(), known->mount.c_str(),
                      known->drive_name.c_str(), known->config.nfiles, known->config.filesize,
                      known->config.part_offset, int(known->config.record_domain), known->disabled.load());
    }
    return text;
}

[[noreturn]] void restart_now(web_answer& to) {
    to.finish();
    rtcvar_clear_reboot_count();
    log_printf(LOG_DEBUG, "WEB_GETF: reboot from fdisk CGI\r\n");
    system_restart(RESTART_BY_USER);
}

int vidcfg(web_answer& to, const web_query<asked>& ask) {
    const std::string drive = str_copy_lower(ask["drive"]);
    const bool formats = ask.number("format") != 0;
    const bool clears = ask.number("clear") != 0;
    const bool restarts = ask.number("reboot") != 0;
    if (formats || clears || ask.number("stoprec") != 0) {
        recording_ends();
        fs_await_closed_writes(); // an open partition would stay
        log_printf(LOG_DEBUG, "WEB_GETF: recording stopped\n");
    }
    int status = 200;
    if (clears) {
        status = to.html(std::to_string(fs_reinitialise_realm(drive + "/video")));
    } else if (formats) {
        status = to.html(std::to_string(format_drive(drive)));
    } else if (ask.number("realms") != 0 && !restarts) {
        status = to.html(list_realms());
    } else if (!restarts && ask.number("stoprec") == 0) {
        log_printf(LOG_DEBUG, "WEB_GETF: vidcfg.cgi called but nothing to do!\n");
    }
    if (restarts) {
        restart_now(to);
    }
    return status;
}

constexpr web_argument create_asked[] = {
    {"drive"}, {"file_size", "0"}, {"disk_offset", "0"}, {"record_domain", "1"}};

int vidcfg_create(web_answer& to, const web_query<create_asked>& ask) {
    const std::string drive = str_copy_lower(ask["drive"]);
    log_printf(LOG_DEBUG, "WEB_GETF: attempting configuration of device: %s\n", drive.c_str());
    static constexpr const char* kinds[] = {"/mdd", "/hdd", "/edd", "/udd"};
    const bool suits = std::ranges::any_of(kinds, [&](const char* kind) { return drive.starts_with(kind); });
    int result = 0;
    if (suits && !mounted_drive(drive).empty()) {
        recording_ends();
        result = fs_add_full_realm(drive + "/video", int(ask.number("file_size", 0, INT32_MAX)),
                                   int(ask.number("disk_offset", 0, INT32_MAX)),
                                   domain_number(ask.number("record_domain", 1, RECORD_DOMAINS)));
    } else {
        log_printf(LOG_DEBUG, "WEB_GETF: unable to locate device %s in mount list\n", drive.c_str());
    }
    log_printf(LOG_DEBUG, "WEB_GETF: web realm allocation = %d\n", result);
    return to.html(std::to_string(result) + "\n");
}

int radar(web_answer& to, const web_query<>&) {
    return to.html("<html>\n<head>\n<body>\n\tError: No Radar\n");
}

} // namespace

void maintenance_init() {
    restart.start("DRV_ALLOC", restart_forgotten_unit);
    web_cgi_register("vidcfg.cgi", vidcfg);
    web_cgi_register("vidcfg_create.cgi", vidcfg_create);
    web_cgi_register("radar.cgi", radar, cgi_effect::reads);
}

void recording_ends() {
    const int32_t down = 0;
    system_up_state_update(&down);
    restart.run_after(1h);
}
