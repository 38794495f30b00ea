#include "drives/formatdrive.h"

#include "base/text.h"
#include "disks/device.h"
#include "disks/partition.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "os/log.h"

#include <algorithm>

namespace {

constexpr int64_t SMALLEST_MEDIUM = 4096;
constexpr int64_t FIRST_PARTITION = 1 << 20; // the gap before it holds the name that a USB disk is given
constexpr int64_t MBR_LIMIT = 0x1FFFFFF0001; // a partition must stay below it

struct drive_row {
    std::string_view device; // followed by its number
    std::string_view path;
    bool partitioned;
};

constexpr drive_row rows[] = {
    {"DH", "/hdd", true}, {"DR", "/rdd", false}, {"DU", "/udd", true},
    {"DM", "/mdd", true}, {"DE", "/edd", true},  {"DF", "/nvd", false},
};

const drive_row* find_row(std::string_view device) {
    for (const drive_row& row : rows) {
        if (device.size() > 2 && str_nicmp(device, row.device, 2) == 0 && is_digit(device[2])) {
            return &row;
        }
    }
    return nullptr;
}

bool is_partition(std::string_view device) {
    return !is_digit(device.back());
}

const char* text_of(int error) {
    return sys::error_text(error);
}

int check_medium(const std::string& device, media_information& media, drive_information& drive) {
    open_device opened;
    if (int error = opened.open(device)) {
        log_printf(LOG_DEBUG, "DRIVES: format_and_mount, unable to open device %s, %s\n", device.c_str(),
                   text_of(error));
        return error;
    }
    int64_t result = opened.ioctl(IOC_GET_DRIVEINFO, &drive);
    if (result >= 0) {
        result = opened.ioctl(IOC_GET_MEDIAINFO, &media);
    }
    if (result < 0) {
        return int(-result);
    }
    if (!(media.flags & MEDIA_LOADED)) {
        log_printf(LOG_DEBUG, "DRIVES: format_and_mount, device %s, no media loaded\n", device.c_str());
        return sys::enomedium;
    }
    if (media.capacity < SMALLEST_MEDIUM) {
        log_printf(LOG_DEBUG,
                   "DRIVES: format_and_mount, device %s, media capacity (%lld bytes) insufficient \n",
                   device.c_str(), static_cast<long long>(media.capacity));
        return sys::enospc;
    }
    return 0;
}

// One partition while a master boot record can tell its size, else equal shares of a GUID table.
partition_info plan_partitions(const std::string& device, int64_t capacity) {
    int count = 1;
    if (capacity >= MBR_LIMIT) {
        while (count < 2 || capacity / count >= MBR_LIMIT) {
            ++count;
        }
    }
    partition_info info;
    info.entries.resize(size_t(count));
    info.kind = count == 1 ? PARTITIONS_MBR : PARTITIONS_GPT;
    info.table_slots = count;
    info.last_index = count - 1;
    for (int i = 0; i < count; ++i) {
        partition_entry& entry = info.entries[size_t(i)];
        entry.start = i == 0 && capacity > 8 * FIRST_PARTITION ? FIRST_PARTITION : -1;
        entry.size = i + 1 < count ? capacity / count : -1;
        entry.type = PARTITION_FAT32;
        entry.flags = i == 0 ? PARTITION_ACTIVE : 0;
        entry.name = device + "_part_" + std::to_string(i);
    }
    return info;
}

int format_volume(const std::string& device, const drive_information& drive) {
    if ((drive.type & 0xFF00) != DEVICE_CLASS_DISK) {
        log_printf(LOG_DEBUG, "DRIVES: Device %s, not supported for formatting\r\n", device.c_str());
        return sys::enotsup;
    }
    int error = fs_format(device.c_str(), "FAT");
    if (error) {
        log_printf(LOG_DEBUG, "DRIVES: Device %s, failed %s format, %s\r\n", device.c_str(), "FAT",
                   text_of(error));
    } else {
        log_printf(LOG_DEBUG, "DRIVES: Device %s, formatted using %s\r\n", device.c_str(), "FAT");
    }
    return error;
}

int mount_volume(const std::string& device, const std::string& path) {
    if (sys::mount(device.c_str(), path.c_str(), "FAT") != 0) {
        int error = sys::failure();
        log_printf(LOG_DEBUG, "DRIVES: %s mount failed for device %s, %s\r\n", "FAT", device.c_str(),
                   text_of(error));
        return error;
    }
    log_printf(LOG_DEBUG, "DRIVES: Device %s mounted as %s using %s\r\n", device.c_str(), path.c_str(),
               "FAT");
    return 0;
}

// Those of the device and its partitions; "DH1" has nothing to do with "DH10".
std::vector<fs_mount_info> mounts_of(const std::string& device) {
    auto mounts = fs_get_mounts("*", device + "*");
    std::erase_if(mounts, [&](const fs_mount_info& mount) {
        return std::any_of(mount.device.begin() + long(device.size()), mount.device.end(), is_digit);
    });
    return mounts;
}

std::string partition_path(const std::string& base, const std::string& partition) {
    char letter = partition.back();
    return letter == 'A' ? base : base + char(letter - 'A' + 'a');
}

} // namespace

std::string drive_path(const std::string& device) {
    const drive_row* row = find_row(device);
    if (!row) {
        return "";
    }
    size_t end = 2;
    while (end < device.size() && is_digit(device[end])) {
        ++end;
    }
    std::string base = std::string(row->path) + device.substr(2, end - 2);
    return end < device.size() ? partition_path(base, str_copy_upper(device)) : base;
}

int mount_device(const std::string& device, const std::string& wanted_base) {
    std::string base = wanted_base.empty() ? drive_path(device) : wanted_base;
    if (base.empty()) {
        return sys::enodev;
    }
    partition_info info;
    const drive_row* row = find_row(device);
    if (!row || !row->partitioned || load_partitions(device, info) != 0) {
        return mount_volume(device, base);
    }
    int first_error = 0;
    for (const partition_entry& entry : info.entries) {
        if (entry.device.empty()) {
            continue;
        }
        int error = mount_volume(entry.device, partition_path(base, entry.device));
        first_error = first_error ? first_error : error;
    }
    return first_error;
}

void unmount_device(const std::string& device) {
    const auto mounts = mounts_of(device);
    for (auto mount = mounts.rbegin(); mount != mounts.rend(); ++mount) {
        sys::umount(mount->path.c_str());
    }
}

bool is_device_mounted(const std::string& device) {
    return !mounts_of(device).empty();
}

int format_medium(const std::string& device) {
    if (is_device_mounted(device)) {
        return sys::einuse;
    }
    media_information media;
    drive_information drive;
    if (int error = check_medium(device, media, drive)) {
        return error;
    }
    const drive_row* row = find_row(device);
    if (is_partition(device) || !row || !row->partitioned) {
        return format_volume(device, drive);
    }

    partition_info info = plan_partitions(device, media.capacity);
    if (int error = make_partitions(device, info)) {
        log_printf(LOG_DEBUG, "DRIVES: format_and_mount, failed to create partition table on device %s, %s\n",
                   device.c_str(), text_of(error));
        return error;
    }
    if (int error = load_partitions(device, info)) {
        log_printf(LOG_DEBUG, "DRIVES: format_and_mount, unable to load partition table on device %s, %s\n",
                   device.c_str(), text_of(error));
        return error;
    }
    for (const partition_entry& entry : info.entries) {
        if (!entry.device.empty()) {
            if (int error = format_volume(entry.device, drive)) {
                return error;
            }
        }
    }
    return 0;
}

int format_and_mount(const std::string& device) {
    unmount_device(device);
    int error = format_medium(device);
    return error ? error : mount_device(device);
}

int config_ramdisk(int number, int pages, int page_blocks) {
    log_printf(LOG_DEBUG, "DRIVES: config_ramdisk, driveno %d, npages = %d, page_size = %d\n", number, pages,
               page_blocks);
    std::string name = "DR" + std::to_string(number);
    unmount_device(name);
    unload_partitions(name);
    open_device disk;
    ram_pages size = {pages, page_blocks * 512};
    if (disk.open(name) != 0 || disk.ioctl(IOC_SET_RAM_PAGES, &size) < 0) {
        return 0;
    }
    return format_and_mount(name) == 0;
}
