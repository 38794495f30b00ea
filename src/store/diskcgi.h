#pragma once

// disks.cgi: lists the disks, blank ones too, with their health, and prepares one that nobody uses.

void disk_cgi_init();
