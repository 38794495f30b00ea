#pragma once

// Recordings as some cameras alone have made them: files that look like partitions without the blocks of the
// others. Nothing is stored for them. Without cameras it is the whole partition, cut where its data end.

#include "base/mask64.h"
#include "store/store.h"

#include <string>

void chosen_cameras_init();
std::string chosen_cameras_path(partition_place place, mask64 cameras);
