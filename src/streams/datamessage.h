#pragma once

// What stands in front of everything that travels through an image stream.

#include <cstdint>

struct data_message {
    uint32_t magic;
    uint32_t one;
    uint32_t type;
    uint32_t flags;
    uint32_t stream;
};
static_assert(sizeof(data_message) == 20);

inline constexpr uint32_t DATA_MESSAGE_MAGIC = 0xAB12EF89;

enum data_message_type : uint32_t {
    DATA_VIDEO = 0,
    DATA_AUDIO = 1,
    DATA_ACTIVITY = 2,
    DATA_MOTION = 3,
    DATA_ANALYTICS = 4,
    DATA_XML = 5,
    DATA_ALARM = 6,
};

enum data_message_flag : uint32_t {
    DATA_DELIVER = 1,
    DATA_FORWARD = 2,
    // Only within this unit, so that its readers hear it in time
    DATA_AFTER_GAP = 0x100,  // a picture before it never came here
    DATA_AFTER_LOSS = 0x200, // one came, and was lost
};
