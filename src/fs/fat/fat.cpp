#include "fs/fat/fat.h"

#include "base/errors.h"
#include "base/text.h"
#include "fs/fat/format.h"
#include "fs/fat/volume.h"
#include "fs/mounts.h"
#include "fs/paths.h"

#include <algorithm>

namespace {

bool is_part_of(const std::string& partition, const std::string& disk) {
    std::string physical;
    return fs_get_phys_devname(partition.c_str(), physical) == 0 && equal_without_case(physical, disk);
}

// Two volumes on the same blocks would destroy each other.
bool is_mounted(const std::string& device) {
    auto mounts = fs_get_mounts("*", "*", "FAT");
    return std::any_of(mounts.begin(), mounts.end(), [&](const fs_mount_info& mount) {
        return equal_without_case(mount.device, device) || is_part_of(mount.device, device) ||
               is_part_of(device, mount.device);
    });
}

int rtfs_mount(const std::string& device, std::shared_ptr<file_system>& volume) {
    return is_mounted(device) ? int(sys::einuse) : fat::volume::mount(device, volume);
}

int rtfs_format(const std::string& device) {
    fat::say("RTFS_FS: Formatting drive %s\r\n", device.c_str());
    int error = is_mounted(device) ? int(sys::einuse) : fat::format(device);
    if (error) {
        fat::say("RTFS_FS: Formatting completed with error status %d, %s\r\n", error, sys::error_text(error));
    } else {
        fat::say("RTFS_FS: Formatting completed with no errors\r\n");
    }
    return error;
}

} // namespace

int rtfs_fs_register() {
    return fs_filesys_register({"FAT", rtfs_mount, rtfs_format});
}
