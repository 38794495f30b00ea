#pragma once

// The records through which the firmware and the codec processor talk: messages, call blocks and what their
// argument words point to. All addresses are 32-bit, as in memory.h.

#include <cstdint>

enum codec_message_type : uint8_t {
    MESSAGE_PING = 0,
    MESSAGE_PING_REPLY = 1,
    MESSAGE_CALLBACK = 2,
    MESSAGE_REQUEST = 4,
    MESSAGE_REPLY = 5,
};

struct ipc_message {
    uint8_t type;
    uint8_t unused;
    uint8_t target; // 0 DSP, 1 SAP, 2 the firmware's own core
    uint8_t sender;
    uint32_t replied;  // reply: address of the call block
    uint32_t function; // request: index; ping: time stamp
    uint32_t block;    // request: address of the call block
    uint32_t spare[4];
};
static_assert(sizeof(ipc_message) == 32);

struct ipc_common {
    uint32_t reserved_area;
    struct {
        uint32_t slots;
        uint32_t base;
    } rings[4];
    uint32_t zero[4];
};
static_assert(sizeof(ipc_common) == 52);

inline constexpr int CALL_MAX_WORDS = 16;

struct rpc_call_block {
    int16_t function = 0;
    int16_t module = 0;
    uint16_t one = 1;
    uint16_t another_one = 1;
    uint32_t length = 28;
    int16_t reply_core = 2;
    uint16_t zero = 0;
    uint32_t semaphore = 0;
    uint32_t state = 0;
    uint16_t unused = 0;
    uint16_t code = 0;
    uint32_t words[CALL_MAX_WORDS] = {}; // arguments, then results
};
static_assert(sizeof(rpc_call_block) == 28 + 4 * CALL_MAX_WORDS);

enum call_state : uint32_t { CALL_POSTED = 2, CALL_TAKEN = 3, CALL_REPLIED = 4 };
enum call_code : uint16_t { CALL_DONE = 0, CALL_NO_MODULE = 1, CALL_NO_FUNCTION = 2, CALL_NOT_POSTED = 3 };

enum codec_module : int16_t {
    MODULE_VISUAL = 3,
    MODULE_SCALE = 5,
    MODULE_LOG = 7,
    MODULE_TOOLS = 101,
};

enum codec_compression : uint32_t { CODEC_JPEG = 0, CODEC_MPEG4 = 1, CODEC_H264 = 4 };

enum codec_status : int32_t {
    CODEC_OK = 0,
    CODEC_FAILED = -1,
    CODEC_OVERSIZE = -2, // the picture does not fit in its buffer
    CODEC_BAD_HANDLE = -3,
    CODEC_NO_PICTURE = -4, // the decoder needs more data or a key picture
};

// An uncompressed picture in the layout of frame.h
struct codec_image {
    uint32_t width;
    uint32_t height;
    uint32_t address;
};

struct codec_encoder_settings {
    uint32_t compression;
    uint32_t width;
    uint32_t height;
    uint32_t frame_rate;
    uint32_t bit_rate;     // MPEG-4 and H.264, bits a second
    uint32_t key_interval; // pictures from one key picture to the next
    uint32_t max_size;     // MPEG-4 and H.264: bytes of a picture, also where the bit rate would allow more
    uint32_t session;      // out
};

struct codec_decoder_settings {
    uint32_t compression;
    uint32_t session; // out
};

struct codec_picture {
    uint32_t address;
    uint32_t capacity;
    uint32_t size;   // out
    uint32_t factor; // JPEG: scale of the quantisation tables, 1 to 255
    uint32_t key;    // in: make a key picture; out: it is one
};
