#pragma once

// An encoder session: takes every frame of a camera, has the codec processor compress it and hands the result
// on. A few threads serve all sessions; each session's pictures stay in order.

#include "base/cameranumber.h"
#include "board/media/codec_calls.h"

#include <cstdint>
#include <functional>
#include <memory>

struct encoder_settings {
    camera_number camera;
    codec_compression compression = CODEC_JPEG;
    int divisor = 1;              // of the source's width and height
    uint32_t interval_ms = 0;     // shortest time between two pictures, 0 for every frame
    uint32_t target_size = 60000; // JPEG: bytes of a picture of 704x576
    uint32_t factor = 0;          // JPEG: fixed, or 0 to aim at the size
    uint32_t bit_rate = 2000000;  // MPEG-4 and H.264 at 704x576
    uint32_t key_interval = 25;
    uint32_t max_size = 65536; // of a picture
};

struct encoded_picture {
    int status = CODEC_OK; // a codec_status; CODEC_NO_PICTURE: the camera gives no frames
    const uint8_t* data = nullptr;
    size_t size = 0;
    bool key = false;
    uint32_t factor = 0;
    int frame_width = 0;
    int frame_height = 0;
    int width = 0;
    int height = 0;
    uint32_t count = 0; // of frames: those that were lost leave a gap
    int64_t clock = 0;  // of the unit in ms, when the frame was captured
};

// Called in order, on one of the compressing threads. The data are valid during the call. False: the picture
// was lost, so the next one must not build on it.
using encoder_sink = std::function<bool(const encoded_picture& picture)>;

class encoder_session;

void encoders_init();
std::shared_ptr<encoder_session> encoder_start(const encoder_settings& settings, encoder_sink sink);
void encoder_restart(encoder_session& session);                     // the next picture is a key picture
void encoder_stop(const std::shared_ptr<encoder_session>& session); // waits until the sink has returned
