#pragma once

// Partitions as they are copied: files with all that was recorded in them, or with some cameras alone.
// Nothing is stored for them.

#include "base/mask64.h"
#include "store/store.h"

#include <string>

void partition_copies_init();
std::string partition_copy_path(partition_place place, mask64 cameras = {}); // empty: all
