#pragma once

// The encoders of the codec processor. A session is used by one call at a time.

#include "board/media/codec_calls.h"
#include "board/media/frame.h"

#include <cstddef>
#include <memory>

class picture_encoder {
  public:
    virtual ~picture_encoder() = default;
    // Fills size, factor and key of the picture.
    virtual codec_status encode(const frame_view& frame, uint8_t* data, codec_picture& picture) = 0;
};

// Baseline JPEG: the entropy-coded data alone, with the end marker.
std::unique_ptr<picture_encoder> make_jpeg_encoder(const codec_encoder_settings& settings);

// MPEG-4 and H.264. An H.264 picture has one slice, and each of its units a start code of four bytes. Null
// for settings that can't be.
std::unique_ptr<picture_encoder> make_video_encoder(const codec_encoder_settings& settings);
