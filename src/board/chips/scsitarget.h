#pragma once

// A USB storage unit as the host sees it: SCSI command blocks answered from a disk image.

#include "board/disk.h"

#include <cstdint>
#include <memory>
#include <span>

class scsi_target {
  public:
    explicit scsi_target(std::shared_ptr<disk_image> image) : disk(std::move(image)) {}

    enum result { good = 0, check_condition = 2, gone = -1 };

    // Moves up to data.size() bytes in the command's direction.
    result command(std::span<const uint8_t> block, std::span<uint8_t> data, size_t& moved);

  private:
    result fail(uint8_t key, uint8_t code, uint8_t qualifier = 0);
    result transfer(std::span<const uint8_t> block, std::span<uint8_t> data, size_t& moved);

    std::shared_ptr<disk_image> disk;
    uint8_t sense[18] = {0x70, 0, 6, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x29}; // power on
    bool attention = true;                                              // the next command learns of it
};
