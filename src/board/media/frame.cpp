#include "board/media/frame.h"

#include <cstring>

void frame_copy(const frame_view& to, const frame_view& from) {
    std::memcpy(to.data, from.data, from.size());
}

void frame_pad(const frame_view& frame) {
    for (int index = 0; index < 3; ++index) {
        const frame_plane plane = frame.plane(index);
        for (int y = 0; y < plane.height && plane.width < plane.pitch; ++y) {
            uint8_t* row = plane.data + size_t(y) * plane.pitch;
            std::memset(row + plane.width, row[plane.width - 1], plane.pitch - plane.width);
        }
        const uint8_t* last = plane.data + size_t(plane.height - 1) * plane.pitch;
        for (int y = plane.height; y < plane.padded_height; ++y) {
            std::memcpy(plane.data + size_t(y) * plane.pitch, last, plane.pitch);
        }
    }
}
