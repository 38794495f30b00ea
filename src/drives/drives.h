#pragma once

// The unit's drives: how they start, and which drive serves as application, data, log drive and so on.

#include "hub/sysvar.h"

#include <string>
#include <vector>

// Prepares the file calls, makes missing disk images, mounts what is there and starts the monitors. The
// problem is a sentence for the person who started the unit.
bool init_file_systems(std::string& problem);

// Role variables: names such as "hdd0". "/appdrive", "/datadrive" and so on lead to them.
using drive_name = sv_text<8>;
extern drive_name app_drive, data_drive, pc_app_drive, log_drive, dbase_drive, ftp_drive, nvr_drive,
    web_drive, temp_drive;

// Disks that were missing at this start, so that new ones were to be made. Only once the unit is up somebody
// can be told.
struct replaced_disk {
    const char* event;
    std::string sentence;
};
const std::vector<replaced_disk>& drives_replaced();

void drives_sysvars_init();
void default_log_drives();                         // an empty log or database drive is the data drive
void ram_disks_configure();                        // by the variable ramdisk_size
void web_drive_borrow(const std::string& drive);   // until the next start
int check_drive_mounted(const std::string& drive); // 0 when it is

enum class disk_presence { none, unused, mounted }; // unused: nothing of one is mounted
disk_presence find_hard_disks();
