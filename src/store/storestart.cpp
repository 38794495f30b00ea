#include "store/storestart.h"

#include "base/files.h"
#include "base/path.h"
#include "base/text.h"
#include "drives/allocation.h"
#include "drives/drives.h"
#include "drives/usbcommands.h"
#include "fs/mounts.h"
#include "os/log.h"
#include "os/task.h"
#include "os/timerfn.h"
#include "pictures/cameraxml.h"
#include "store/ageing.h"
#include "store/allocationcgi.h"
#include "store/diskcgi.h"
#include "store/drivewatch.h"
#include "store/maintenance.h"
#include "store/protection.h"
#include "store/realmentry.h"
#include "store/realms.h"
#include "store/realmsetup.h"
#include "store/rebuild.h"
#include "store/storemessages.h"
#include "store/timelist.h"
#include "store/totals.h"
#include "store/vidcfgupgrade.h"
#include "store/videocommands.h"
#include "store/vpcheck.h"
#include "store/writing.h"
#include "sysvars/clock.h"
#include "unit/unitclock.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

constexpr int ROOM_FOR_FILES = (100 << 20) / DISK_OFFSET_UNIT; // of the unit itself, on its card
constexpr int MAX_FAILURES = 3;
constexpr int32_t YEAR = 31'536'000;
constexpr int FIRST_REBUILD_MS = 3000; // the recorder comes first

soon_task& keeper = *new soon_task; // "bg_erase"; it runs as long as the program
soon_task& xml_task = *new soon_task;
std::atomic<bool> initialised = false;
std::string configuration_path;
all_domain_masks domains;

std::mutex drives_lock;
std::vector<std::string> leaving_drives; // their mounts are still listed

bool is_on(const std::string& path, const std::string& mount) {
    return equal_without_case(path_root(path), mount);
}

std::vector<named_realm> allocated_realms() {
    std::vector<named_realm> wanted;
    for (const fs_mount_info& mounted : fs_get_mounts()) {
        const std::string mount = str_copy_lower(mounted.path);
        if (drv_alloc_get(mount) & DRIVE_FOR_VIDEO) {
            wanted.push_back({mount + "/video", {}});
        }
    }
    return wanted;
}

std::vector<named_realm> configured_realms() {
    std::vector<named_realm> named;
    if (!read_video_configuration(configuration_path, named)) {
        named.push_back({"/hdd0/video", {}});
    }
    const std::string data = "/" + data_drive.get();
    if (disable_data_drive_video &&
        std::erase_if(named, [&](const named_realm& one) { return is_on(one.path, data); }) > 0) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Datadrive recording disabled on this platform\n");
    }
    return named;
}

bool has_recordings(const named_realm& realm) {
    sys::file_status status;
    return sys::stat((realm.path + "/vidctrl.dat").c_str(), &status) == 0;
}

// Whether it takes part, or may not now
bool is_settled(const std::string& path) {
    {
        std::lock_guard guard(drives_lock);
        if (std::ranges::count(leaving_drives, str_copy_lower(path_root(path))) != 0) {
            return true;
        }
    }
    const realm_pointer known = find_realm(path);
    std::lock_guard guard(store_lock);
    return known && (!known->disabled || known->reason == STORE_SWITCHED_OFF ||
                     known->avoid_until > int64_t(timerfn_now64()));
}

void bring_in(const named_realm& realm) {
    log_printf(LOG_DEBUG, "FSIMAGEP: check configuration of realm: %s\n", realm.path.c_str());
    if (vid_storage_web_override) {
        const bool has_settings = is_on(realm.path, "/" + app_drive.get());
        fs_add_full_realm(realm.path, 0, has_settings ? ROOM_FOR_FILES : 0, domain_number::primary);
    } else {
        fs_configure_realm(realm.path, realm.config);
    }
}

void bring_in_realms(bool only_recorded) {
    for (const named_realm& realm : vid_storage_web_override ? allocated_realms() : configured_realms()) {
        std::lock_guard guard(realm_setup);
        if (!is_settled(realm.path) && (!only_recorded || has_recordings(realm))) {
            bring_in(realm);
        }
    }
}

void drop_realm(const realm_pointer& dropped, store_status reason) {
    fs_leave_realm(dropped);
    disable_realm(dropped, reason);
}

// One domain can do without a realm that keeps failing while the other one records the same cameras.
void drop_failing_realms() {
    for (const realm_pointer& realm : used_realms()) {
        if (!realm->disabled && realm->failures >= MAX_FAILURES) {
            log_printf(LOG_DEBUG, "FSIMAGEP: failsafe, disable record realm %s\n", realm->drive_name.c_str());
            drop_realm(realm, STORE_WRITES_FAIL);
        }
    }
}

void drive_changed(const fs_mount_info& drive, bool mounted) {
    const std::string mount = str_copy_lower(drive.path);
    {
        std::lock_guard guard(drives_lock);
        std::erase(leaving_drives, mount);
        if (!mounted) {
            leaving_drives.push_back(mount);
        }
    }
    for (const realm_pointer& realm : used_realms()) {
        if (!equal_without_case(realm->mount, mount)) {
            continue;
        }
        if (mounted) {
            retry_realm(realm);
        } else {
            drop_realm(realm, STORE_NO_DRIVE);
        }
    }
    keeper.run_soon();
}

soon_task::duration look_after_store() {
    static uint64_t next_minute = 0;
    static const uint64_t first_rebuild = timerfn_now64() + FIRST_REBUILD_MS;
    save_realms();
    bring_in_realms(false);
    drive_watch_begin();
    if (fs_set_failsafe_mode()) {
        drop_failing_realms();
    }
    if (timerfn_now64() >= next_minute) {
        next_minute = timerfn_now64() + 60'000;
        close_waiting_partitions();
        fs_close_old_writes();
        erase_old_recordings();
        count_partitions(); // protection may have ended
    }
    return timerfn_now64() >= first_rebuild && rebuild_next_partition() ? 0s : 10s;
}

// A clock that has lost its time begins in 1970. What was recorded last is nearer.
void mend_clock() {
    if (time_current_secs() > YEAR) {
        return;
    }
    rebuild_next_partition(); // it knows best when the unit stopped
    int32_t last = 0;
    {
        std::lock_guard guard(store_lock);
        for_each_partition(domain_selector::any, [&](const realm& of, int file) {
            last = std::max(last, of.partitions[size_t(file)].record.end_time);
        });
    }
    log_printf(LOG_DEBUG, "FSIMAGEP: last recorded image at %d\n", last);
    if (last > YEAR) {
        log_printf(LOG_DEBUG, "FSIMAGEP: *********Set RTC to last recorded image time************\n");
        clock_set_rtc_logged(last, "last image");
    }
}

} // namespace

bool fs_has_all_drives() {
    return fs_away_until() == 0;
}

// A drive that was never there in this run holds nothing of it.
int32_t fs_away_until() {
    const int32_t begin = std::max(time_current_secs() - int32_t(timerfn_now64() / 1000), 1);
    const auto is_away = [](const drive_allocation& drive) {
        return drive.uses & DRIVE_FOR_VIDEO && fs_get_mounts(drive.mount).empty();
    };
    int32_t until = std::ranges::any_of(drv_allocations(), is_away) ? begin : 0;
    std::lock_guard guard(store_lock);
    for (const realm_pointer& of : realms) {
        if (of && (of->disabled || std::ranges::count(of->partitions, true, &partition_state::unread) > 0)) {
            until = std::max({until, begin, of->last_time});
        }
    }
    return until;
}

void fs_look_for_realms() {
    for (const realm_pointer& realm : used_realms()) {
        retry_realm(realm);
    }
    keeper.run_soon();
}

void store_init() {
    store_variables_init();
    totals_init();
    protection_init();
    create_sysvar(SV_SYSTEM, {"vid_storage_web_override", vid_storage_web_override, 0, fs_look_for_realms});
    vpcheck_init();
    vidcfg_upgrade_init();
    drv_alloc_cgi_init();
    disk_cgi_init();
    maintenance_init();
    store_messages_init();
    video_commands_init();
    usb_commands_init();
    drive_watch_init();
}

int fs_init_realms(const std::string& configuration) {
    log_printf(LOG_DEBUG, "FSIMAGEP: -----Initalise video realms using %s-----------\n",
               configuration.c_str());
    configuration_path = configuration;
    if (std::vector<named_realm> named;
        !vid_storage_web_override && !read_video_configuration(configuration, named)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: No config file %s, setting defaults\n", configuration.c_str());
    }
    domains = read_domain_masks();
    bring_in_realms(true);
    mend_clock();
    fs_set_failsafe_mode();
    initialised = true;
    keeper.start("bg_erase", look_after_store);
    xml_task.start("xml_task", [] {
        fs_set_camera_xml(domain_selector::any, xml_config_all());
        return soon_task::DONE;
    });
    camera_described.listen([](IMG_STRUCT*) { xml_task.run_soon(); });
    xml_task.run_soon();
    fs_mount_monitor(drive_changed, "*", "*", "*", true);
    keeper.run_within(std::chrono::milliseconds(FIRST_REBUILD_MS));
    return 0;
}

bool fs_initialised() {
    return initialised;
}

bool fs_set_failsafe_mode() {
    const auto& [first, second] = domains;
    return !first.cameras.empty() && first.cameras == second.cameras && !first.audio.empty() &&
           !second.audio.empty();
}

bool fs_domain_has_camera(domain_index domain, int camera) {
    const bool any = !domains[0].cameras.empty() || !domains[1].cameras.empty();
    return !any || domains[size_t(domain)].cameras.has(camera);
}
