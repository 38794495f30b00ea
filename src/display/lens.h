#pragma once

// Straightens what a wide-angle lens has bent: one in whose pictures equal angles are equally far apart. The
// middle keeps its size, and what lies furthest out is lost.

#include "board/media/frame.h"

#include <vector>

class lens_straightener {
  public:
    // Of the same size, and valid until the next call. The lens sees half a room, which fills a circle of
    // this radius, in half widths of the picture.
    frame_view straighten(const frame_view& from, double radius);

  private:
    struct origin { // of a point: the first of four neighbours, and how much the others have of it, of 256
        uint32_t at;
        uint16_t right, below;
    };
    using map = std::vector<origin>;
    map make_map(const frame_plane& plane) const;

    map luminance, chrominance; // for pictures of one size and lens
    std::vector<uint8_t> pixels;
    int width = 0, height = 0;
    double radius = 0;
};
