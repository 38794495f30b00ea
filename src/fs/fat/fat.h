#pragma once

// FAT volumes (FAT12, FAT16, FAT32) for the switch.

int rtfs_fs_register(); // makes the type "FAT" known; 0 or an error number
