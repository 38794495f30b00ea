#pragma once

// A picture as it goes into the store: its own header, JPEG data without what the encoder left behind them,
// and enciphered where that is set.

#include "pictures/picture.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct recording_cipher {
    int code = 0; // 0: none
    std::string key;
};

struct stored_picture {
    pic_struct header;
    std::span<const uint8_t> content; // text and data
};

// The content lies in the picture or in the room that the caller lends. Nothing for a picture that can't be
// stored: a torn JPEG, or one that should be enciphered and can't be.
std::optional<stored_picture> make_stored_picture(const IMG_STRUCT& img, const recording_cipher& cipher,
                                                  std::vector<uint8_t>& room);
