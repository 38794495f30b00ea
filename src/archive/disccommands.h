#pragma once

// What a disc drive is asked for besides reading and writing: command words of open_device::ioctl(). Its
// media_information has the medium's class in `loaded` and the profile in `reserved`.

#include "disks/device.h"

enum disc_command_word : uint32_t {
    DISC_LOCK = 0x20001006,
    DISC_UNLOCK = 0x20001007,
    DISC_EJECT = 0x20001008,
    DISC_OPTIMISE_POWER = 0x20003002,
    DISC_ERASE = 0x40043004,            // uint8_t: the whole disc, or only its table of contents
    DISC_RESERVE = 0x40043006,          // uint32_t: blocks
    DISC_CLOSE = 0x40043007,            // disc_closing
    DISC_STAMP = 0x40243008,            // std::string: 14 digits of the local time
    DISC_WRITE_PARAMETERS = 0x40383003, // write_parameters
    DISC_CUE_SHEET = 0x44043000,        // std::vector<uint8_t>
    DISC_BUFFER_LEVEL = 0x80083005,     // disc_buffer
    DISC_SPEED = 0xC0043001,            // disc_speed
};

enum disc_flag : uint32_t { // among those of media_information
    DISC_LOCKED = 4,
    DISC_CLOSED = 8, // nothing can be written
    DISC_IS_BLANK = 0x10,
    DISC_ERASABLE = 0x20,
};
enum disc_class : uint16_t { DISC_UNKNOWN = 0, DISC_JUST_LOADED = 1, DISC_CD = 16, DISC_DVD = 17 };

struct disc_closing {
    bool session = false; // or a track
    uint16_t track = 0;
};
struct disc_buffer {
    uint32_t size = 0; // bytes
    uint32_t free = 0;
};
struct disc_speed { // factors; 0: as it is. Out: those in force
    uint16_t read = 0;
    uint16_t write = 0;
};

inline constexpr int64_t DISC_BLOCK = 2048;
using write_parameters = std::array<uint8_t, 56>; // the mode page
