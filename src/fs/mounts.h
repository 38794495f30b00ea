#pragma once

// Mounts: which volume serves a path, and who hears of a mount and an unmount.

#include "fs/filesys.h"
#include "os/notice.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

// Prepares the switch and mounts "/", which lists the other mounts. Later calls do nothing.
int fs_init();

struct fs_mount_info {
    std::string path; // upper case
    std::string device;
    std::string type;
};

// Mounts that match every pattern ("*" and "?"), in the order of their paths.
std::vector<fs_mount_info> fs_get_mounts(std::string_view path = "*", std::string_view device = "*",
                                         std::string_view type = "*");

// Called after a mount (true) and before an unmount (false), at once for what is mounted already. It may use
// files, but neither mount nor unmount.
using fs_mount_callback = void (*)(const fs_mount_info& mount, bool mounted);
int fs_mount_monitor(fs_mount_callback callback, std::string_view path, std::string_view device,
                     std::string_view type, bool add);

// A volume that was mounted write-protected, since its disk took no writes, has been mended on this device:
// it is to be mounted anew.
extern notice<std::string> volume_mended;

// The volume behind a canonical path, and what is left of the path for it. Null when no mount serves it.
std::shared_ptr<file_system> fs_find_mount(std::string_view canonical, std::string_view& remainder);
std::vector<std::shared_ptr<file_system>> fs_mounted_volumes();
