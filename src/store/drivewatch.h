#pragma once

// Looks after the drives that have a use: the variables drv_alloc_* tell which they are and which fail.
// People hear of those by the lamp of the pages, an event and a mail.

void drive_watch_init();
void drive_watch_begin(); // once new disks have got their place for recordings; later calls do nothing
