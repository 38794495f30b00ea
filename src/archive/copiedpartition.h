#pragma once

// What copies of partitions have in common: damaged sectors cost their pictures alone, and the copy tells.

#include "fs/filesys.h"

#include <string>

class copied_partition : public open_file {
  public:
    explicit copied_partition(std::string path) : path(std::move(path)) {}
    int64_t write(int64_t, const void*, size_t) override;
    int64_t control(uint32_t command, void* argument) override;

  protected:
    bool passes_damage(); // after a read that failed: false when the disk doesn't answer any more

    const std::string path;
    bool lacks_some = false;
};
