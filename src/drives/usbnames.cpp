#include "drives/usbnames.h"

#include "base/number.h"
#include "base/text.h"
#include "disks/partition.h"
#include "disks/transfer.h"
#include "drives/allocation.h"
#include "drives/diskmonitor.h"
#include "drives/drives.h"
#include "fs/mounts.h"
#include "os/log.h"
#include "unit/records.h"

#include <algorithm>
#include <array>

namespace {

constexpr size_t LONGEST = 100;
constexpr int64_t LEAST_GAP = 100 * 512;
constexpr int MOUNT_MS = 60'000;

using block = std::array<char, 512>;

bool is_printable(char c) {
    return c >= ' ' && c <= '~';
}

std::string unit_serial() {
    const std::string serial = field_text(cal_data_in_force().pcb_serial);
    return serial.empty() ? "NOPCBSERIAL" : serial;
}

bool is_mounted(const std::string& mount) {
    return check_drive_mounted(mount.substr(1)) == 0;
}

// Opens the disk and finds the place of the string on it.
bool open_gap(const std::string& name, open_device& device, int64_t& place) {
    partition_info info;
    if (read_partitions(name, info) != 0 || info.hole.size < LEAST_GAP) {
        return false;
    }
    place = info.hole.start;
    return device.open(name) == 0;
}

int write_block(const std::string& mount, const block& data) {
    const std::vector<usb_drive> drives = mounted_usb_drives();
    const auto drive = std::ranges::find(drives, mount, &usb_drive::mount);
    if (drive == drives.end()) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: write_config_string - no matching mountname, invalid device\n");
        return -1;
    }
    open_device device;
    int64_t place = 0;
    if (!open_gap(drive->device, device, place)) {
        log_printf(LOG_DEBUG,
                   "DRV_ALLOC: Cannot write serial string for device %s - no partition hole available\n",
                   drive->device.c_str());
        return -1;
    }
    int error = write_all(device, place, data.data(), data.size());
    error = error ? error : int(-device.ioctl(IOC_SYNC_CACHE));
    if (error) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: Error writing to device %s (dstat %d)\n", device.name(), error);
    }
    return error ? -1 : 0;
}

// The path that this unit has reserved for the disk; empty without one.
std::string reserved_path(const std::string& device) {
    std::string text;
    if (read_config_string(device, text) != 0) {
        return "";
    }
    const size_t mark = std::min(text.rfind('_'), text.size());
    const std::string serial = text.substr(0, mark);
    const std::string path = "/" + text.substr(std::min(mark + 1, text.size()));
    if (serial != unit_serial()) {
        log_printf(LOG_DEBUG,
                   "DRV_ALLOC: Config string does not apply to this unit (config serial no %s, this serial "
                   "no %s)\n",
                   serial.c_str(), unit_serial().c_str());
        return "";
    }
    if (!is_usb_name(path)) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: Mount name %s from config string not found in allocation table\n",
                   path.c_str());
        return "";
    }
    return path;
}

// Names with a use are kept for the drives that have them reserved.
std::string drv_alloc_choose_mount_name(const std::string& device, const std::string& usual) {
    const std::string reserved = reserved_path(device);
    if (!reserved.empty() && !is_mounted(reserved)) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: re-assign mount name to %s\n", reserved.c_str());
        return reserved;
    }
    const auto is_free = [](const std::string& path) {
        return !path.empty() && drv_alloc_get(path) == 0 && !is_mounted(path);
    };
    if (is_free(usual)) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: set allocation name to default name (%s)\n", usual.c_str());
        return usual;
    }
    const auto free = std::ranges::find_if(usb_names, is_free);
    if (free == usb_names.end()) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: Could not re-assign mount name - USB allocation table full\n");
        return "";
    }
    log_printf(LOG_DEBUG, "DRV_ALLOC: Mount name re-assigned to %s\n", *free);
    return *free;
}

} // namespace

std::vector<usb_drive> mounted_usb_drives() {
    std::vector<usb_drive> drives;
    for (const fs_mount_info& mount : fs_get_mounts("*", "DU*")) {
        usb_drive drive;
        fs_get_phys_devname(mount.device.c_str(), drive.device);
        drive.number = leading_number(std::string_view(drive.device).substr(2)).value_or(0);
        drive.mount = str_copy_lower(mount.path);
        if (std::ranges::find(drives, drive.device, &usb_drive::device) == drives.end()) {
            drives.push_back(std::move(drive));
        }
    }
    std::ranges::sort(drives, {}, &usb_drive::number);
    return drives;
}

int write_config_string(const std::string& mount, const std::string& text) {
    block data{};
    if (text.size() > LONGEST || !std::ranges::all_of(text, is_printable)) {
        return -1;
    }
    std::ranges::copy(text, data.begin());
    return write_block(mount, data);
}

int read_config_string(const std::string& name, std::string& text) {
    open_device device;
    int64_t place = 0;
    block data{};
    text.clear();
    if (!open_gap(name, device, place)) {
        log_printf(LOG_DEBUG,
                   "DRV_ALLOC: Cannot read config string from device %s - no partition hole available\n",
                   name.c_str());
        return -1;
    }
    if (read_all(device, place, data.data(), data.size()) != 0) {
        return -1;
    }
    const auto end = std::find(data.begin(), data.begin() + LONGEST, '\0');
    if (end == data.begin() || !std::all_of(data.begin(), end, is_printable)) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: no valid config string found for device %s\n", name.c_str());
        return -1;
    }
    text.assign(data.begin(), end);
    log_printf(LOG_DEBUG, "DRV_ALLOC: got config string %s for device %s\n", text.c_str(), name.c_str());
    return 0;
}

int delete_config_string(const std::string& mount) {
    block data{};
    std::fill_n(data.begin(), LONGEST, char(0xFF));
    return write_block(mount, data);
}

int usb_reserve(const std::string& mount, const std::string& name) {
    if (!is_usb_name(name)) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: Invalid drive name %s\n", name.c_str());
        return -1;
    }
    if (write_config_string(mount, unit_serial() + "_" + name.substr(1)) != 0) {
        return -1;
    }
    if (mount != name && drv_alloc_get(mount) == DRIVE_FOR_VIDEO) {
        if (drv_allocate(name, DRIVE_FOR_VIDEO) != 1 || drv_dealloc(mount, DRIVE_FOR_VIDEO) != 1) {
            return -1;
        }
    }
    log_printf(LOG_DEBUG, "DRV_ALLOC: USB device at %s reserved at %s ok - remounting...\r\n", mount.c_str(),
               name.c_str());
    return usb_remount(mount) == 0 ? 1 : -1;
}

int usb_remount(const std::string& mount) {
    const std::vector<usb_drive> drives = mounted_usb_drives();
    const auto drive = std::ranges::find(drives, mount, &usb_drive::mount);
    if (drive == drives.end()) {
        log_printf(LOG_DEBUG,
                   "DRV_ALLOC: Attempting to remount a USB drive (%s) that is not currently mounted\n",
                   mount.c_str());
        return -1;
    }
    usb_mon_post_event(drive->device, false);
    usb_mon_post_event(drive->device, true);
    disk_monitor_wait(MOUNT_MS);
    const std::vector<usb_drive> now = mounted_usb_drives();
    return std::ranges::find(now, drive->device, &usb_drive::device) != now.end() ? 0 : -1;
}

void usb_names_init() {
    usb_path_hook_set(drv_alloc_choose_mount_name);
}
