#include "drives/drives.h"

#include "base/text.h"
#include "board/hostfile.h"
#include "board/options.h"
#include "disks/device.h"
#include "disks/drivemgr.h"
#include "disks/hostdisk.h"
#include "disks/quirks.h"
#include "disks/ramdisk.h"
#include "disks/usbdisks.h"
#include "drives/diskmonitor.h"
#include "drives/formatdrive.h"
#include "fs/fat/fat.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "fs/smallfs.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "os/log.h"
#include "os/task.h"
#include "os/thread.h"
#include "unit/eventlog.h"
#include "unit/records.h"
#include "unit/restart.h"

#include <algorithm>

drive_name app_drive, data_drive, pc_app_drive, log_drive, dbase_drive, ftp_drive, nvr_drive, web_drive,
    temp_drive;

namespace {

constexpr int64_t FLASH_DRIVE_SIZE = 32 << 20;
constexpr int PAGE_BLOCKS = 8;

std::vector<replaced_disk> replaced;
sv_text<33> default_file_name;
sv_array<int32_t, 2> ramdisk_size = {4096, 0}; // KiB

struct role {
    const char* variable;
    const char* path;
    drive_name* drive;
    char (boot_data::*saved)[8];
};

constexpr role roles[] = {
    {"app_drive", "/appdrive", &app_drive, &boot_data::app_drive},
    {"data_drive", "/datadrive", &data_drive, &boot_data::data_drive},
    {"pc_app_drive", "/pcappdrive", &pc_app_drive, &boot_data::pc_app_drive},
    {"log_drive", "/logdrive", &log_drive, &boot_data::log_drive},
    {"dbase_drive", "/dbasedrive", &dbase_drive, &boot_data::dbase_drive},
    {"ftp_drive", "/ftpdrive", &ftp_drive, &boot_data::ftp_drive},
    {"nvr_drive", "/nvrdrive", &nvr_drive, &boot_data::nvr_drive},
    {"web_drive", "/webdrive", &web_drive, &boot_data::web_drive},
    {"temp_drive", "/tempdrive", &temp_drive, &boot_data::temp_drive},
};

void set_logical_name(const std::string& name, const std::string& target) {
    if (int error = fs_set_logname(name.c_str(), target.c_str())) {
        log_printf(LOG_DEBUG, "DRIVES: setup_bootdata_lognames, failed to set logname %s = %s, %s\n",
                   name.c_str(), target.c_str(), sys::error_text(error));
    }
}

void name_role(const role& r) {
    std::string path = "/" + r.drive->get();
    if (path == "/") {
        fs_set_logname(r.path, nullptr);
        return;
    }
    fs_canonical_path(path.c_str(), path); // people may call the drive by its letter
    r.drive->set(path.substr(1));
    set_logical_name(r.path, path);
}

void load_roles() {
    const boot_data saved = boot_data_in_force();
    for (const role& r : roles) {
        r.drive->set(field_text(saved.*r.saved));
        name_role(r);
    }
}

void save_role(const role& r) {
    name_role(r);
    boot_data_edit([&](boot_data& data) { set_field(data.*r.saved, r.drive->get()); });
}

// A drive that isn't there would take everything on it away, the pages to set it right among them.
bool suits_role(const role& r, const std::string& drive) {
    return drive.empty() ? r.drive != &app_drive : check_drive_mounted(drive) == 0;
}

// The letters under which other systems know the drives.
void set_letter_names() {
    for (int disk = 0; disk < 20; ++disk) {
        set_logical_name(std::string("/") + char('C' + disk), "/hdd" + std::to_string(disk));
    }
    set_logical_name("/A", "/rdd0");
    set_logical_name("/X", "/udd0");
    set_logical_name("/Y", "/udd1");
    set_logical_name("/W", "/mdd0");
}

bool make_image(disk_bay bay, int number, const image_option& image, std::string& problem) {
    soon_task patience;
    patience.start("PATIENCE", [&] {
        host_say("Preparing the disk " + image.file + ", which takes some minutes when it is slow");
        return soon_task::DONE;
    });
    patience.run_within(std::chrono::seconds(5));
    return disk_make(image.file, image.size, problem, [&](std::shared_ptr<disk_image> disk) {
        std::string name = host_disk_name(bay, number);
        int error = host_disk_install(name, bay, number, std::move(disk));
        error = error ? error : format_medium(name);
        fs_device_remove(name.c_str());
        return error == 0;
    });
}

// Room for days of recordings, when the host can spare it
int64_t usual_disk_size() {
    constexpr int64_t GIB = 1 << 30;
    return std::clamp(host_free_space(options.data) / 3 / GIB, int64_t(4), int64_t(32)) * GIB;
}

// Of a folder that was copied without it, or in which somebody deleted it; or it comes late, and has all the
// recordings. The unit works without, too.
bool replace_disk(disk_bay bay, int number, const image_option& image) {
    std::string problem;
    const bool made = make_image(bay, number, image, problem);
    const std::string said = made ? "A new disk was made, since " + image.file + " was missing: it is empty"
                                  : image.file + " is missing, and no new disk could be made: " + problem;
    host_say(said + ".");
    errlog_printf("%s", said.c_str());
    replaced.push_back({made ? "A new, empty disk was made" : "A disk is missing", said});
    return true;
}

bool make_missing_image(disk_bay bay, int number, const image_option& image, std::string& problem) {
    if (image.file.empty() || host_is_taken(image.file)) {
        return true;
    }
    if (image.usual && !options.new_folder) { // a new card would have no accounts
        return bay != disk_bay::hard_disk || replace_disk(bay, number, {image.file, usual_disk_size()});
    }
    if (image.usual && image.size == 0) {
        return make_image(bay, number, {image.file, usual_disk_size()}, problem);
    }
    if (image.size == 0 && options.new_folder) {
        problem = image.file + " doesn't exist: add a size to have it made, as in " + image.file + ":4G.";
        return false;
    }
    if (options.new_folder) {
        return make_image(bay, number, image, problem);
    }
    return image.size == 0 || replace_disk(bay, number, image); // without a size it is waited for
}

bool make_missing_images(std::string& problem) {
    for (auto& [number, image] : options.disks) {
        if (!make_missing_image(disk_bay::hard_disk, number, image, problem)) {
            return false;
        }
    }
    return make_missing_image(disk_bay::card, 0, options.card, problem);
}

void disk_changed(const disk_event& event) {
    if (event.bay == disk_bay::usb) {
        if (event.present) {
            usb_disk_attach(event.disk);
        } else {
            usb_disk_detach(event.disk);
        }
        return;
    }
    std::string name = host_disk_name(event.bay, event.number);
    if (event.present) {
        host_disk_install(name, event.bay, event.number, event.disk);
    } else {
        fs_device_remove(name.c_str());
    }
}

void watch_bays() {
    for (;;) {
        const disk_event event = disk_next_event();
        if (event.bay == disk_bay::card && event.present && safe_mode() == SAFE_MODE_DISK_ERROR) {
            system_restart(RESTART_BY_USER); // at once: settings and accounts lie on the card
        }
        disk_changed(event);
    }
}

// The flash drive: small, fixed, without partitions.
int mount_flash_drive() {
    const image_option image = {options.data + "/flash/nvd0.img", FLASH_DRIVE_SIZE, true};
    std::string problem;
    if (options.new_folder && !host_exists(image.file) && !make_image(disk_bay::flash, 0, image, problem)) {
        return sys::eio;
    }
    auto disk = disk_image::open(image.file, problem);
    if (!disk) {
        return sys::enodev;
    }
    std::string name = host_disk_name(disk_bay::flash, 0);
    int error = host_disk_install(name, disk_bay::flash, 0, std::move(disk));
    return error ? error : mount_device(name);
}

void start_flash_drive() {
    if (int error = mount_flash_drive()) {
        log_printf(LOG_DEBUG, "MAIN: mount flash drive (error %d)\n", error);
        return;
    }
    set_logical_name("/application", "/nvd0/bin");
    set_logical_name("/z", "/nvd0");
    device_quirks_load("/nvd0");
}

void unmount_all() {
    auto mounts = fs_get_mounts();
    for (auto mount = mounts.rbegin(); mount != mounts.rend(); ++mount) {
        if (!mount->device.empty()) {
            sys::umount(mount->path.c_str());
        }
    }
}

std::string mounted_drives() {
    std::string list;
    for (const fs_mount_info& mount : fs_get_mounts("/?DD*")) {
        list += (list.empty() ? "" : ",") + str_copy_lower(mount.path.substr(1));
    }
    return list;
}

} // namespace

bool init_file_systems(std::string& problem) {
    fs_init();
    rtfs_fs_register();
    fs_filesys_register(device_file_system());
    fs_filesys_register(update_file_system());
    sys::mount("", "/DEVICE", "DEV_FS");
    sys::mount("", "/SAFE_UPD", "UPDATE_FS");
    set_letter_names();
    load_roles();

    ram_disk_install(0);
    open_device ram_disk;
    media_information media;
    if (ram_disk.open("DR0") == 0 && ram_disk.ioctl(IOC_GET_MEDIAINFO, &media) == 0) {
        log_printf(LOG_DEBUG, "ram disk size = %d blocks\r\n", int(media.capacity / 512));
    }

    std::vector<disk_event> present;
    if (!make_missing_images(problem) || !disks_start(present, problem)) {
        return false;
    }
    start_flash_drive();
    disk_monitor_start();
    for (const disk_event& event : present) {
        disk_changed(event);
    }
    zqthread_create("DISK_BAYS", watch_bays);
    stop_hook_add("drives", unmount_all);
    drive_mgr_start();
    return true;
}

void drives_sysvars_init() {
    records_defaulted.listen([] {
        load_roles();
        for (const role& r : roles) {
            sysvar_changed(r.variable);
        }
    });
    for (const role& r : roles) {
        const sv_test test = {[&r](const std::string& drive) { return suits_role(r, drive); }};
        create_sysvar(SV_DISK, {r.variable, *r.drive, SV_NO_STORE, test, [&r] { save_role(r); }});
    }
    create_sysvars<SV_DISK>({
        {"default_file_name", default_file_name},
        {"ramdisk_size", ramdisk_size, sv_within(0, 1 << 20)},
        {"disk_string", sv_get_text(mounted_drives), SV_NO_STORE},
        {"plugged_folder", sv_get_text([] { return options.plugged; }), SV_READ_ONLY | SV_NO_STORE},
    });
    drives_changed.listen([] { sysvar_changed("disk_string"); });
}

void default_log_drives() {
    for (const role& r : roles) {
        if (r.drive != &dbase_drive && r.drive != &log_drive) {
            continue;
        }
        if (!r.drive->get().empty()) {
            log_printf(LOG_DEBUG, "DRIVES: %s = [%s]\n", r.variable, r.drive->get().c_str());
            continue;
        }
        log_printf(LOG_DEBUG, "DRIVES: %s not set, defaulting to data_drive\n", r.variable);
        r.drive->set(data_drive.get());
        save_role(r);
    }
}

void ram_disks_configure() {
    if (int kilobytes = ramdisk_size[0]; kilobytes > 0) {
        config_ramdisk(0, kilobytes * 2 / PAGE_BLOCKS, PAGE_BLOCKS);
    }
}

void web_drive_borrow(const std::string& drive) {
    web_drive.set(drive);
    set_logical_name("/webdrive", "/" + drive);
}

const std::vector<replaced_disk>& drives_replaced() {
    return replaced;
}

int check_drive_mounted(const std::string& drive) {
    volume_information information;
    return sys::path_ioctl(("/" + drive).c_str(), FS_GET_INFORMATION, &information) < 0 ? -1 : 0;
}

disk_presence find_hard_disks() {
    std::vector<fs_device_info> disks = fs_device_list(DEVICE_ANY_DISK, true);
    std::erase_if(disks, [](const auto& disk) { return (disk.type & DEVICE_BUS_MASK) != DEVICE_BUS_IDE; });
    const bool all_mounted = std::ranges::all_of(disks, is_device_mounted, &fs_device_info::name);
    return disks.empty() ? disk_presence::none : all_mounted ? disk_presence::mounted : disk_presence::unused;
}
