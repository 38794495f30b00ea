#pragma once

// Hard disks and memory cards: the driver between the device table and a disk in a bay of the unit.

#include "board/disk.h"
#include "disks/device.h"

#include <memory>
#include <string>

// "DH0" to "DH19" and "DM0"
std::string host_disk_name(disk_bay bay, int number);
int host_disk_install(const std::string& name, disk_bay bay, int number, std::shared_ptr<disk_image> disk);
