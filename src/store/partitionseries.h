#pragma once

// Recordings to be taken away, in as many files as they need: "NAME.par", "NAME_001.par" and so on, each a
// partition of at most 50 MiB. Calls return 0, or -1 with the reason in sys::error().

#include "store/partition.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>

class partition_series {
  public:
    int open(const std::string& name); // "/udd0/archive/door"
    int write_data(std::span<const uint8_t> header, std::span<const uint8_t> content);
    int close();
    int files() const { return number + 1; }

  private:
    int step();

    std::string base;
    int number = -1;
    std::unique_ptr<partition_writer> file;
};
