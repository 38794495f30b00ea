#pragma once

// Records what other units send to a monitor, where "vout_record_mask" wants it: the monitor is then a camera
// of this unit's recordings. The first one is camera 1, so that it is refused while that camera is recorded
// itself.

#include "pictures/packets.h"

#include <atomic>
#include <cstdint>

extern std::atomic<int32_t> vout_record_mask; // monitor n: bit n

void record_monitor(int monitor, const received_item& picture);
