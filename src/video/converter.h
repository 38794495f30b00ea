#pragma once

// Makes JPEG pictures of a camera's video, for those who show nothing else. For one thread.

#include "board/media/codec_calls.h"

#include <cstdint>
#include <memory>
#include <span>

struct converted_picture {
    int width = 0;
    int height = 0;
    uint32_t factor = 0;           // as in a picture's header
    std::span<const uint8_t> scan; // without headers; until the next call
};

class picture_converter {
  public:
    explicit picture_converter(codec_compression compression);
    ~picture_converter();
    picture_converter(const picture_converter&) = delete;
    picture_converter& operator=(const picture_converter&) = delete;

    static bool has_place(); // false: there are so many that another one would convert nothing

    void restart(); // the next picture is a key picture

    // Every picture in its order, none larger than this. False when it can't be decoded.
    bool decode(std::span<const uint8_t> picture, int width, int height);

    // The one decoded last, halved so many times
    bool encode(converted_picture& picture, int halvings = 0);

  private:
    struct state;
    std::unique_ptr<state> own;
};
