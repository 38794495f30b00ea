#pragma once

// Filling a drive with the partition files of a realm.

#include "store/realmconfig.h"

#include <string>

// "/hdd0/video/DIR00000/VID00007.PAR"
std::string partition_path(const std::string& realm, int file);

// Files that are there and have the right size stay, with all that is in them; the missing ones are made,
// each as one run, as long as there is room. The configuration gets their number. 0, or -1 without any file.
int fs_realm_create(const std::string& realm, realm_config& config);
