#pragma once

// USB drives that come back under the same name, whatever is plugged in first. The name is written into the
// gap before the first partition, behind this unit's serial number: "1234_udd2".

#include <string>
#include <vector>

struct usb_drive {
    int number = 0;
    std::string device; // "DU0"
    std::string mount;  // "/udd2", of its first volume
};
std::vector<usb_drive> mounted_usb_drives();

// 0, or -1: the drive isn't there, has no gap of 100 sectors or can't be used; or the string is none.
int write_config_string(const std::string& mount, const std::string& text);
int read_config_string(const std::string& device, std::string& text);
int delete_config_string(const std::string& mount);

// Gives a mounted drive a name of its own and mounts it there, with its use for video. 1 or -1.
int usb_reserve(const std::string& mount, const std::string& name);
int usb_remount(const std::string& mount); // 0 or -1

void usb_names_init(); // before the first drive is mounted
