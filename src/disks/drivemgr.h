#pragma once

// The drive manager watches the hard disks: standby when unused, health, temperature, and who is told of a
// failure.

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

// Called when a drive's state flags have changed.
void drive_event_hook_add(void (*hook)(const std::string& drive, uint32_t state));

// Who raises the disk alarm, and who sends the mail.
void drive_alarm_hook_set(void (*hook)(bool failed));
void drive_mail_hook_set(void (*hook)(const std::string& body));
