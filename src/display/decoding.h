#pragma once

// Compressed pictures of one camera, as frames for the monitor.

#include "display/monitor.h"
#include "pictures/packets.h"
#include "video/framedecoder.h"

#include <memory>
#include <span>
#include <string_view>

class camera_decoding {
  public:
    // Every picture in its order. Null until there is one that a decoder can begin with, and for one that is
    // damaged.
    std::shared_ptr<monitor_picture> decode(const pic_struct& header, std::string_view text,
                                            std::span<const uint8_t> data);

  private:
    std::unique_ptr<frame_decoder> decoder;
    int compression = -1;
    bool complete = false; // the decoder has had all since a key picture
};

// A whole JPEG file becomes a picture with its header. False when it is none.
bool describe_jpeg(received_item& item);
