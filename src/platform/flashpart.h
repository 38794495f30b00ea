#pragma once

// Flash partitions by name. The calls return a byte count, or -1.

#include <cstddef>
#include <cstdint>

int flash_part_read(const char* name, void* buffer, size_t length);
int flash_part_write(const char* name, const void* data, size_t length);
int flash_part_unlock(const char* name); // the partition's size
int flash_part_lock(const char* name);
int flash_mount_jffs2(int number); // the non-volatile drive, "/nvd0" and up
