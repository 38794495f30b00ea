#pragma once

// A file that is one run on its disk, read and written straight on the device. Its size is fixed.
// Calls return 0, or -1 with the reason in sys::error().

#include "disks/device.h"

#include <cstddef>
#include <cstdint>
#include <string>

class contiguous_file {
  public:
    contiguous_file() = default;
    ~contiguous_file() { close(); }
    contiguous_file(const contiguous_file&) = delete;
    contiguous_file& operator=(const contiguous_file&) = delete;

    int open(const std::string& path, bool writes); // there is one writer at a time: sys::ebusy
    int close();
    bool is_open() const { return file >= 0; }
    int64_t size() const { return length; }

    int read(int64_t position, void* buffer, size_t size) const;
    int write(int64_t position, const void* data, size_t size) const; // whole sectors
    int sync() const;                                                 // what was written is durable
    int truncate(int64_t size);

  private:
    int file = -1;
    open_device device;
    int64_t start = 0;
    int64_t length = 0;
};
