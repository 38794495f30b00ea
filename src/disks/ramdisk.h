#pragma once

// The RAM disk "DR0": a fixed disk of 512-byte blocks in memory.

// Installing it again blanks it. There is only disk 0.
int ram_disk_install(int disk_number);
