#pragma once

// First bytes of SCSI command blocks, as hosts send and units take them.

#include <cstdint>

enum scsi_command : uint8_t {
    SCSI_TEST_UNIT_READY = 0x00,
    SCSI_REQUEST_SENSE = 0x03,
    SCSI_INQUIRY = 0x12,
    SCSI_MODE_SELECT = 0x15,
    SCSI_MODE_SENSE = 0x1A,
    SCSI_START_STOP = 0x1B,
    SCSI_PREVENT_REMOVAL = 0x1E,
    SCSI_READ_CAPACITY = 0x25,
    SCSI_READ = 0x28,
    SCSI_WRITE = 0x2A,
    SCSI_SYNCHRONIZE_CACHE = 0x35,
    SCSI_MODE_SELECT_10 = 0x55,
    SCSI_MODE_SENSE_10 = 0x5A,

    // Disc drives
    DISC_GET_CONFIGURATION = 0x46,
    DISC_READ_INFORMATION = 0x51,
    DISC_READ_TRACK = 0x52,
    DISC_RESERVE_TRACK = 0x53,
    DISC_CALIBRATE = 0x54,
    DISC_CLOSE_TRACK = 0x5B,
    DISC_READ_BUFFER = 0x5C,
    DISC_SEND_CUE_SHEET = 0x5D,
    DISC_BLANK = 0xA1,
    DISC_SET_SPEED = 0xBB,
    DISC_SEND_STRUCTURE = 0xBF,
};
