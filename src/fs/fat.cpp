#include "fs/fat.h"

#include "fs/fat_format.h"
#include "fs/fat_volume.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "platform/errors.h"
#include "platform/log.h"
#include "platform/os.h"
#include "platform/text.h"

#include <algorithm>

namespace {

void say(const std::string& line) {
    if (FILE* console = OS_THREAD_STDOUT_GET())
        std::fputs(line.c_str(), console);
}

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
    say("RTFS_FS: Formatting drive " + device + "\r\n");
    int error = is_mounted(device) ? int(sys::einuse) : fat::format(device);
    say(error ? "RTFS_FS: Formatting completed with error status " + std::to_string(error) + ", " +
                    sys::error_text(error) + "\r\n"
              : "RTFS_FS: Formatting completed with no errors\r\n");
    return error;
}

struct status_row {
    int status;
    int error;
};
constexpr status_row disk_statuses[] = {
    {0, 0},
    {-1, sys::enxio},
    {-2, sys::eagain},
    {-6, sys::einval},
    {-9, sys::eacces},
    {-11, sys::eagain},
    {-12, sys::enomedium},
    {-13, sys::emediachanged},
    {-14, sys::enomedium},
    {-15, sys::enomedium},
    {-17, sys::ebadformat},
    {-20, sys::emediarequest},
    {-21, sys::eagain},
    {-23, sys::eagain},
    {-24, sys::eacces},
};

} // namespace

int rtfs_fs_register() {
    return fs_filesys_register({"FAT", 1, rtfs_mount, rtfs_format});
}

int map_device_error(int status) {
    auto row = std::find_if(std::begin(disk_statuses), std::end(disk_statuses),
                            [&](const status_row& known) { return known.status == status; });
    return row == std::end(disk_statuses) ? int(sys::eio) : row->error;
}
