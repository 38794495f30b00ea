#include "store/drivewatch.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/format.h"
#include "board/hostfile.h"
#include "disks/drivemgr.h"
#include "drives/allocation.h"
#include "drives/diskmonitor.h"
#include "drives/drives.h"
#include "fs/fileapi.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/task.h"
#include "store/realmsetup.h"
#include "unit/eventlog.h"
#include "unit/events.h"

using namespace std::chrono_literals;

namespace {

constexpr int MOST_DRIVES = 32;
constexpr int32_t SYSTEM_UP = 10;
constexpr double GIB = 1 << 30;

enum check_result : int32_t { NO_DRIVE = -1, WORKS = 0, FAILS = 1 };

std::atomic<int32_t> verbose;
std::atomic<int32_t> check_frequency; // seconds between two checks
std::atomic<int32_t> monitoring;
sv_array<int32_t, MOST_DRIVES> failures; // by the order of the files, as all that follows
sv_array<int32_t, MOST_DRIVES> sticky_failures;
sv_text<32, MOST_DRIVES> names;
sv_text<16, MOST_DRIVES> sizes; // GiB

soon_task watch; // "DRV_ALLOCMON"
std::atomic<bool> has_begun = false;

check_result check(const std::string& mount) {
    sys::file_status status;
    const bool works = check_drive_mounted(mount.substr(1)) == 0 && fs_is_realm_drive(mount) &&
                       sys::stat((mount + "/video").c_str(), &status) == 0 &&
                       fs_get_write_error(mount.c_str()) != sys::eio;
    if (verbose) {
        log_printf(LOG_DEBUG,
                   works ? "DRV_ALLOC: realm is mounted: %s\n" : "DRV_ALLOC: realm is missing/failed: %s\n",
                   mount.c_str());
    }
    return works ? WORKS : FAILS;
}

void tell_name(int index, const std::string& mount) {
    const int64_t size = mount.empty() ? -1 : fs_get_total_size(mount.c_str());
    if (names.get(index) != mount || size > 0) {
        names.set(mount, index);
        sizes.set(size > 0 ? strprintf("%.2f", double(size) / GIB) : "0", index);
    }
}

// The other drives record on, so nobody would notice.
void tell_people(const std::string& sentence) {
    errlog_printf("%s", sentence.c_str());
    host_say(sentence + ".");
    database_write(sentence);
    drive_mail_wanted.tell(sentence);
}

bool tell_result(int index, check_result result) {
    const int32_t before = failures[size_t(index)].exchange(result);
    if (before == result) {
        return false;
    }
    if (result == FAILS) {
        ++sticky_failures[size_t(index)];
        sysvar_changed("drv_alloc_sticky_failures");
        tell_people(drive_title(names.get(index)) + " can't be used");
    } else if (before == FAILS && result == WORKS) {
        tell_people(drive_title(names.get(index)) + " works again");
    }
    return true;
}

soon_task::duration check_drives() {
    if (!monitoring) {
        return 5s;
    }
    // It starts, or its drives are being changed.
    if (system_up_state() != SYSTEM_UP || !disk_monitor_wait(0)) {
        return 5s;
    }
    std::vector<drive_allocation> drives = drv_allocations();
    std::erase_if(drives, [](const drive_allocation& drive) { return !(drive.uses & DRIVE_FOR_VIDEO); });
    drives.resize(MOST_DRIVES);
    bool changed = false;
    for (int index = 0; index < MOST_DRIVES; ++index) {
        const std::string& mount = drives[size_t(index)].mount;
        tell_name(index, mount);
        changed |= tell_result(index, mount.empty() ? NO_DRIVE : check(mount));
    }
    if (changed) {
        for (const char* variable : {"drv_alloc_failures", "drv_alloc_names", "drv_alloc_sizes"}) {
            sysvar_changed(variable);
        }
    }
    return std::chrono::seconds(check_frequency);
}

std::string mounted_video_drives() {
    std::string list;
    for (const drive_allocation& drive : drv_allocations()) {
        const std::string name = drive.mount.substr(1);
        if (drive.uses & DRIVE_FOR_VIDEO && check_drive_mounted(name) == 0) {
            list += (list.empty() ? "" : ",") + name;
        }
    }
    return list;
}

// Whatever is written clears all of them, but for what was saved and comes back at the start.
void drv_alloc_clear_sticky() {
    if (system_up_state() == SYSTEM_UP) {
        for (auto& count : sticky_failures) {
            count = 0;
        }
    }
}

} // namespace

void drive_watch_init() {
    constexpr sv_flag shown = SV_NO_STORE | SV_READ_ONLY;
    create_sysvars<SV_DISK>({
        {"drv_alloc_idebug", verbose, 0},
        {"drv_alloc_check_frequency", check_frequency, 60, sv_within(1, 86400).cut()},
        {"drv_alloc_monitoring", monitoring, 1, sv_on_off},
        {"drv_alloc_failures", failures, int(NO_DRIVE), shown},
        {"drv_alloc_sticky_failures", sticky_failures, 0, SV_INDEXED_WHOLE, drv_alloc_clear_sticky},
        {"drv_alloc_names", names, shown},
        {"drv_alloc_sizes", sizes, shown},
        {"video_disk_string", sv_get_text(mounted_video_drives), SV_NO_STORE},
    });
    watch.start("DRV_ALLOCMON", check_drives);
}

void drive_watch_begin() {
    if (!has_begun.exchange(true)) {
        watch.run_soon();
    }
}
