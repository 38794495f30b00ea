#pragma once

// Finding out again what partitions hold after a power cut.

#include "store/openpartition.h"

#include <memory>

// Finds the index of the newest partition that was left unclosed and that nobody uses. False when there is
// none.
bool rebuild_next_partition();

// A partition whose index can't be written now stays open, so that its recordings are found. It is tried
// again by close_waiting_partitions().
void close_later(std::shared_ptr<open_partition> partition);
void close_waiting_partitions();
void drop_waiting_partitions(const realm_pointer& of); // its drive goes
