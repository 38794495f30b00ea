#pragma once

// A disc drive by its name, for all who don't burn themselves. What fails returns a code whose text
// cdrw_status_text() tells.

#include "disks/device.h"

#include <string>

struct disc_media {
    bool is_present = false;
    bool is_open = false; // something can be written
    bool is_blank = false;
    bool is_erasable = false;
    bool is_dvd = false;
    uint32_t blocks = 0; // a blank disc's room, or what is on it
    uint16_t change = 0; // another number for another disc

    bool takes_image() const { return is_present && is_open && is_blank; }
};

open_device cdrw_open(const std::string& name); // "CD0:"
int cdrw_check_media(const open_device& drive, disc_media& media);
int cdrw_blank(const open_device& drive);
int cdrw_lock_media(const open_device& drive, bool on);
int cdrw_eject(const open_device& drive);
const char* cdrw_status_text(int code);

int cdrw_media_present(const std::string& name); // 1 when a disc that isn't blank is in the drive
int iso_mount(const std::string& drive);         // "CD0:" at "/CD0"; 0, 1 when it is mounted, or -1
int iso_umount(const std::string& drive);
