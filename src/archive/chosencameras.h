#pragma once

// A partition as some cameras alone have made it: a file that looks like one without the blocks of the
// others.

#include "base/mask64.h"
#include "fs/filesys.h"

int open_chosen_cameras(const std::string& partition, mask64 cameras, std::unique_ptr<open_file>& file);
