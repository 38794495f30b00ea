#pragma once

// The small file systems of the switch: "/" lists the mounts, DEV_FS opens devices as files, and UPDATE_FS
// changes files of other volumes so that either the old or the new content survives.

#include "fs/filesys.h"

std::shared_ptr<file_system> root_file_system();
file_system_type device_file_system();
file_system_type update_file_system();
