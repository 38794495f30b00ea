#pragma once

// Which drive path a device has ("DH0" is "/hdd0"), and how a medium is partitioned, formatted and mounted.

#include <cstdint>
#include <string>

// "/hdd0" for "DH0", "/hdd0b" for its partition "DH0B". Empty for a device without a path.
std::string drive_path(const std::string& device);

// Mounts a device, or its partitions when it has a partition table. A base other than its own drive path may
// be given. 0, or the error of the first that could not be mounted.
int mount_device(const std::string& device, const std::string& base = "");
void unmount_device(const std::string& device);    // with its partitions
bool is_device_mounted(const std::string& device); // or one of them

// Partitions and formats a medium, or formats a partition: all on it is lost. Not while it is mounted.
int format_medium(const std::string& device);
int format_and_mount(const std::string& device); // unmounts it first

// Gives the RAM disk its size and mounts it anew. 1 when done.
int config_ramdisk(int number, int pages, int page_blocks);
