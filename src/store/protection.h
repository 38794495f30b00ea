#pragma once

// Recordings that must not be written over for a while, up to a part of all partitions: fs_protect() in
// store/timelist.h.

#include "os/notice.h"
#include "store/timelist.h"

// With store_lock held: what a partition that begins now gets, because its time was protected before it came.
int32_t inherited_protection(int32_t time);

// Told when all partitions that may be protected are, and when that is over; without locks.
extern notice<bool> protection_full; // as many recordings are protected as may be, or no longer
void check_protection_alarm(const store_totals& totals);
