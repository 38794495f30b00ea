#pragma once

// Giving realms to drives, and taking them back.

#include "os/notice.h"
#include "store/realmconfig.h"
#include "store/store.h"

#include <mutex>
#include <string>

// Held while a realm is set up, so that two who want the same do it once.
extern std::recursive_mutex realm_setup;

// A realm for a drive allocated to video: the one that is there, or a new one that fills the drive. What is 0
// follows from the drive's size. 1, or 0 when it failed.
int fs_add_full_realm(const std::string& path, int file_size, int disk_offset, domain_number domain);

// A realm of a unit without allocated drives: only one that has been set up.
bool fs_configure_realm(const std::string& path, realm_config config);

int fs_blank_realm(const std::string& path);        // forgets it: 1 when there was one
int fs_reinitialise_realm(const std::string& path); // forgets what is recorded on it: 0 or -1

int fs_find_realm(const std::string& path);       // its number, or -1
bool fs_is_realm_drive(const std::string& drive); // "/hdd0"

// Its owner gives up what a missing drive holds. That is told while the drive still counts as away.
void fs_give_up_drive(const std::string& mount);
extern notice<> missing_drive_given_up;
