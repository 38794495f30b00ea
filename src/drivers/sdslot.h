#pragma once

// The power of the two memory-card slots, 0 and 16, hangs on one line that is low while either is on.
// 0, or -1 for another slot.
int sdmmc_slot_enable(int slot, int reserved, int on);
