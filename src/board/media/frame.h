#pragma once

// The one layout of an uncompressed frame: planar 4:2:0 whose rows and planes are padded, so that a codec may
// read whole blocks everywhere. Whoever writes a frame fills the padding too. Its values go from 0 to 255, as
// those of JPEG do.

#include <cstddef>
#include <cstdint>

inline constexpr int FRAME_MAX_WIDTH = 1920;
inline constexpr int FRAME_MAX_HEIGHT = 1080;

struct frame_plane {
    uint8_t* data;
    int pitch;
    int width;
    int height;
    int padded_height;
};

struct frame_view {
    uint8_t* data = nullptr;
    int width = 0;
    int height = 0;

    constexpr int pitch() const { return (width + 31) & ~31; }
    constexpr int rows() const { return (height + 15) & ~15; }
    constexpr size_t size() const { return size_t(pitch()) * rows() * 3 / 2; }

    frame_plane plane(int index) const { // 0 luminance, 1 and 2 chrominance
        if (index == 0) {
            return {data, pitch(), width, height, rows()};
        }
        uint8_t* first = data + size_t(pitch()) * rows();
        return {first + (index - 1) * (size_t(pitch()) / 2) * (rows() / 2), pitch() / 2, (width + 1) / 2,
                (height + 1) / 2, rows() / 2};
    }
};

void frame_copy(const frame_view& to, const frame_view& from); // of the same size
void frame_pad(const frame_view& frame); // repeats the last column and row into the padding

// Each point is the middle of four. Sizes must be exactly twice the others, and those even.
bool frame_can_halve(const frame_view& to, const frame_view& from);
void frame_halve(const frame_view& to, const frame_view& from);

// Most video from elsewhere has values from 16 to 235 alone.
void frame_widen_range(const frame_view& frame);
void frame_narrow_range(const frame_view& to, const frame_view& from); // of the same size
