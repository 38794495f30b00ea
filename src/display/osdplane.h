#pragma once

// The plane in memory on which menus and test pictures are drawn where no chip does so; the monitor lays it
// over its pictures.

#include "display/osdcalls.h"

osd_device& osd_plane_start(int width, int height);
