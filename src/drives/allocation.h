#pragma once

// Which drives record video, and which USB drive serves as application drive. Each has a line such as
// "/hdd0 VIDEO" on the application drive: USB drives in etc/usb_allocation.dat, the others in
// etc/drv_allocation.dat. It stays while the drive is away.

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum drive_use : uint32_t {
    DRIVE_FOR_APPLICATION = 1,
    DRIVE_FOR_VIDEO = 2,
};
uint32_t drive_use_named(std::string_view word); // "video" or "appdrive" in any letter case; else 0
std::string drive_uses_text(uint32_t uses);      // "VIDEO,APPDRIVE"

// The paths of USB drives that can be given a use
inline constexpr std::array usb_names = {"/udd0", "/udd1", "/udd2", "/udd3"};
bool is_usb_name(std::string_view mount);

struct drive_allocation {
    std::string mount; // "/hdd0"
    uint32_t uses = 0; // drive_use
};
std::vector<drive_allocation> drv_allocations(); // in the order of the files, drives that are away too

// Drives other than USB, by name: those that are there or have a use
std::vector<drive_allocation> drv_alloc_table();

uint32_t drv_alloc_get(const std::string& mount); // its uses; 0: none

// 1 when the drive has, or hasn't, this use from now on; -1 when that is refused or can't be written, and
// nothing has changed. Only one drive, a USB drive, can be the application drive.
int drv_allocate(const std::string& mount, uint32_t use);
int drv_dealloc(const std::string& mount, uint32_t use);
int vid_allocate(const std::string& mount); // for video; 0 for a blank name

// A unit that never had these files records on its first disk.
void drv_alloc_init();
