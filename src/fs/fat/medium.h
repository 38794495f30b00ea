#pragma once

// The device under a FAT volume.

#include "base/errors.h"
#include "disks/transfer.h"

#include <atomic>

namespace fat {

class medium {
  public:
    open_device device;
    mutable std::atomic<bool> has_failed = false; // so the volume may be left half changed
    mutable std::atomic<bool> refuses = false;    // the latest write

    int read(int64_t place, void* buffer, size_t size) const {
        return is_other ? int(sys::emediachanged) : noted(read_all(device, place, buffer, size));
    }
    int write(int64_t place, const void* data, size_t size) const {
        const int error = is_other ? int(sys::emediachanged) : noted(write_all(device, place, data, size));
        refuses = error != 0 && error != sys::emediachanged;
        return error;
    }
    int clear(int64_t place, uint64_t size) const {
        return is_other ? int(sys::emediachanged) : noted(clear_all(device, place, size));
    }
    int sync() const { // what was written is durable
        int64_t result = device.ioctl(IOC_SYNC_CACHE);
        return noted(result < 0 ? int(-result) : 0);
    }

  private:
    int noted(int error) const {
        if (error)
            has_failed = true;
        if (error == sys::emediachanged)
            is_other = true;
        return error;
    }

    mutable std::atomic<bool> is_other = false; // than the one that was mounted: hands off
};

} // namespace fat
