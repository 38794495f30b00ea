#pragma once

// The decoders of the codec processor: JPEG files, MPEG-4 and H.264 pictures. A session is used by one call
// at a time.

#include "board/media/codec_calls.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

class picture_decoder {
  public:
    virtual ~picture_decoder() = default;
    // Fills width and height of the image, whose memory holds that many bytes.
    virtual codec_status decode(std::span<const uint8_t> data, codec_image& image, size_t capacity) = 0;
    virtual void restart() = 0; // the next picture is a key picture
};

std::unique_ptr<picture_decoder> make_decoder(uint32_t compression); // null for an unknown one
