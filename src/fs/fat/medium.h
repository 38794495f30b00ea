#pragma once

// The device under a FAT volume.

#include "base/errors.h"
#include "disks/transfer.h"

#include <atomic>

namespace fat {

class medium {
  public:
    open_device device;
    bool write_protected = false;
    mutable std::atomic<bool> has_failed = false; // so the volume may be left half changed
    mutable std::atomic<int> write_error = 0;     // until something written after it has become durable

    int read(int64_t place, void* buffer, size_t size) const {
        return is_other ? int(sys::emediachanged) : noted(read_all(device, place, buffer, size));
    }
    int write(int64_t place, const void* data, size_t size) const {
        return is_other ? int(sys::emediachanged) : written(write_all(device, place, data, size));
    }
    int clear(int64_t place, uint64_t size) const {
        if (size == 0)
            return 0;
        return is_other ? int(sys::emediachanged) : written(clear_all(device, place, size));
    }
    int sync() const { // what was written is durable: many disks tell only now that they can't write
        const int64_t result = device.ioctl(IOC_SYNC_CACHE);
        const int error = noted(result < 0 ? int(-result) : 0);
        const bool has_new = is_unproven.exchange(false);
        if (error || has_new)
            write_error = error;
        return error;
    }

  private:
    int noted(int error) const {
        if (error)
            has_failed = true;
        if (error == sys::emediachanged)
            is_other = true;
        return error;
    }
    int written(int error) const {
        is_unproven = error == 0;
        if (error)
            write_error = error;
        return noted(error);
    }

    mutable std::atomic<bool> is_unproven = false; // since the latest write
    mutable std::atomic<bool> is_other = false;    // than the one that was mounted: hands off
};

} // namespace fat
