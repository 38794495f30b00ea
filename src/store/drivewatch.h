#pragma once

// Looks after the drives that have a use: the variables drv_alloc_* tell which they are and which fail.

void drive_watch_init();
