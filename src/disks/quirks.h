#pragma once

// Disks and card readers that need special handling, known by device type, vendor and product. The quirk bits
// belong to the disk drivers. Kept on a drive in "/SYS_DATA/DEVQUIRKS.DAT".

#include <cstdint>
#include <string>
#include <string_view>

// 0 or an error number; ENOENT for an unknown device.
int device_quirks_lookup(uint32_t type, std::string_view vendor, std::string_view product, uint32_t& value);
void device_quirks_add(uint32_t type, std::string_view vendor, std::string_view product, uint32_t value);
int device_quirks_load(const std::string& drive); // "/hdd0"
int device_quirks_save(const std::string& drive);
