#pragma once

// Flash partitions by name. The calls return a byte count, or -1.

#include <cstddef>

int flash_part_read(const char* name, void* buffer, size_t length);
int flash_part_write(const char* name, const void* data, size_t length);
int flash_part_unlock(const char* name); // the partition's size
int flash_part_lock(const char* name);
