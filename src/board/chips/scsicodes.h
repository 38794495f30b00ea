#pragma once

// First bytes of SCSI command blocks, as hosts send and units take them.

#include <cstdint>

enum scsi_command : uint8_t {
    SCSI_TEST_UNIT_READY = 0x00,
    SCSI_REQUEST_SENSE = 0x03,
    SCSI_INQUIRY = 0x12,
    SCSI_MODE_SENSE = 0x1A,
    SCSI_START_STOP = 0x1B,
    SCSI_READ_CAPACITY = 0x25,
    SCSI_READ = 0x28,
    SCSI_WRITE = 0x2A,
    SCSI_SYNCHRONIZE_CACHE = 0x35,
};
