#pragma once

// Transfers that count only when they are complete: 0, the device's error, or EIO when some bytes are
// missing.

#include "disks/device.h"

#include <cstddef>
#include <cstdint>

int read_all(const open_device& device, int64_t place, void* buffer, size_t size);
int write_all(const open_device& device, int64_t place, const void* data, size_t size);
int clear_all(const open_device& device, int64_t place, uint64_t size); // writes zeros
