#pragma once

// Finds what is missing between a camera's pictures. Encoders number the frames that are due, also those for
// which they have no time, or the line to their unit no room.

#include "pictures/picture.h"
#include "video/cameras.h"

#include <array>

class frame_gaps {
  public:
    uint32_t missing_before(const IMG_STRUCT& img);                  // pictures
    void forget(camera_number camera) { last[camera.index()] = {}; } // nothing is missing before its next one

  private:
    struct numbered_frame {
        uint32_t stream = 0;
        uint32_t number = 0;
        int64_t second = 0; // by the camera's clock, which may tell any
    };
    std::array<numbered_frame, MAX_CAMERAS> last;
};
