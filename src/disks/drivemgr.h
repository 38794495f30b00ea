#pragma once

// The drive manager watches the hard disks: standby when unused, health, temperature, and who is told of a
// failure.

#include "os/notice.h"

#include <cstdint>
#include <string>

enum drive_state : uint32_t {
    DRIVE_PRESENT = 1,
    DRIVE_ENABLED = 2,
    DRIVE_AWAKE = 4,
    DRIVE_SMART_EXCEEDED = 8,
    DRIVE_ERROR = 0x10,
    DRIVE_CONDITION_5 = 0x20,
    DRIVE_CONDITION_6 = 0x40,
    DRIVE_TOO_HOT = 0x80,
};

void drive_mgr_start();
void drive_mgr_sysvars_init();
void drive_mgr_check_now(); // from any thread

void drive_mgr_keep_awake(const std::string& drive, bool hold);
int drive_mgr_get_smart_attr(const std::string& drive, int id, bool raw); // -1 when absent

struct drive_health {   // -1: unknown
    uint32_t state = 0; // drive_state
    int percent = -1;
    int temperature = -1;
};
drive_health drive_mgr_health(const std::string& drive); // at the last check

// What people call a drive, by its device or path: "Disk 0" for "DH0" and "/hdd0", "Disk 0, part b" for "/hdd0b".
std::string drive_title(const std::string& name);

extern notice<const std::string&, uint32_t> drive_changed; // its name and state flags
extern notice<bool> drive_alarm_raised;                    // as "drive_alarm" wants it; false: it is over
extern notice<const std::string&> drive_mail_wanted;       // the text, as "drive_notify" wants it
