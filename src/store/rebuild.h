#pragma once

// Finding out again what partitions hold, after a power cut or when a realm's control file is damaged.

#include "store/partition.h"
#include "store/vidctrl.h"

#include <string>

// Fills the lost lines of a control file from the headers of the partitions with a running number. False
// when the numbers are lost too.
bool restore_control(const std::string& realm, control_data& control);

// What a partition holds; its index is written if it was not. 0, or -1 when it can't be read now.
int recover_partition(const std::string& path, partition_span& span);

// Does it for the newest partition that was left unclosed and that nobody uses. False when there is none.
bool rebuild_next_partition();
