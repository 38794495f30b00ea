#pragma once

// The driver of a TW2836, which lays texts and graphics over the video by itself, and has four boxes of its
// own. A copy of its plane is kept here, since it can't be read.

#include "display/osdcalls.h"

osd_device& osd_chip_start();
