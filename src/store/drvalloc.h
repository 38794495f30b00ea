#pragma once

// Which drives record video: a line "/hdd0 VIDEO" in "/appdrive/etc/drv_allocation.dat", or for USB drives in
// "/appdrive/etc/usb_allocation.dat". Lines of drives that are away stay.

#include <cstdint>
#include <string>

enum drive_use : uint32_t {
    DRIVE_FOR_APPLICATION = 1,
    DRIVE_FOR_VIDEO = 2,
};

uint32_t drv_alloc_get(const std::string& mount); // "/hdd0": its uses, 0 for none
int vid_allocate(const std::string& mount);       // 1, or 0 when it could not be written
