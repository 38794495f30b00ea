#pragma once

// Messages to a browser that runs on the unit and shows the monitor's pictures within a page: a type, a
// length and the payload, through a pipe of each browser that waits for its reader. Nobody opens one here
// yet.

#include "pictures/picture.h"

#include <cstdint>
#include <span>

enum browser_message : uint32_t {
    BROWSER_PICTURE_STATUS = 1,
    BROWSER_TEXT = 2,
    BROWSER_PICTURE = 3, // its header and its data
};

struct browser_picture_status {
    int32_t value0;
    int32_t value1;
    int32_t value2; // -1, and value5 too: the reader ends
    int32_t time;   // UTC
    int32_t utc_offset;
    int32_t value5;
    char text[32];
};
static_assert(sizeof(browser_picture_status) == 56);

int browsermessage_open(int instance); // a descriptor, or a negative value
int browsermessage_send(int descriptor, browser_message type, std::span<const uint8_t> payload); // 0 or -1
int browsermessage_close(int descriptor);

// The picture of a segment, unless it is the one that was sent last. 0 or -1.
int browsermessage_send_picture(int descriptor, int segment, const pic_struct& header,
                                std::span<const uint8_t> data);
