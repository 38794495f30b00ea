#pragma once

// Mounts every disk that comes and unmounts what goes, on a thread of its own.

#include "disks/partition.h"

#include <string>

void disk_monitor_start();
bool disk_monitor_wait(int ms); // until every disk present has been dealt with; false when it took longer

// Asks for a disk to be mounted or unmounted as if it had been plugged or pulled.
void usb_mon_post_event(const std::string& device, bool mount);

// Who decides about USB drives is asked for the mount path, and told of each mount and unmount.
struct usb_mount_hooks {
    void (*partitions)(const std::string& device, const partition_info& info) = nullptr;
    std::string (*choose_path)(const std::string& device, const std::string& usual) = nullptr; // empty: none
    void (*mounted)(const std::string& device, const std::string& path) = nullptr;
    void (*unmounted)(const std::string& device) = nullptr;
};
void usb_mount_hooks_set(const usb_mount_hooks& hooks);

// Called after drives were mounted or unmounted.
void drives_changed_hook_add(void (*hook)());
