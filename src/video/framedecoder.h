#pragma once

// Makes frames out of compressed pictures. For one thread; the frames may go anywhere.

#include "board/media/codec_calls.h"
#include "board/media/frame.h"

#include <cstdint>
#include <memory>
#include <span>

struct decoded_frame {
    const codec_image* image; // in memory that the codec processor reaches
    frame_view view;
};

class frame_decoder {
  public:
    explicit frame_decoder(codec_compression compression);
    ~frame_decoder();
    frame_decoder(const frame_decoder&) = delete;
    frame_decoder& operator=(const frame_decoder&) = delete;

    void restart(); // the next picture is a key picture

    // Every picture in its order, none larger than this. JPEG: a whole file. Null when it can't be decoded.
    std::shared_ptr<const decoded_frame> decode(std::span<const uint8_t> picture, int width, int height);

  private:
    struct state;
    std::unique_ptr<state> own;
};

// However many people look at pictures that are decoded for them, half of the codec's workers stay free for
// the cameras. Held during a call.
class codec_turn {
  public:
    codec_turn();
    ~codec_turn();
    codec_turn(const codec_turn&) = delete;
    codec_turn& operator=(const codec_turn&) = delete;
};
