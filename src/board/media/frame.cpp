#include "board/media/frame.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

namespace {

using value_table = std::array<uint8_t, 256>;

value_table make_table(double factor, int old_middle, int new_middle) {
    value_table table;
    for (int value = 0; value < 256; ++value) {
        const double mapped = std::round((value - old_middle) * factor) + new_middle;
        table[size_t(value)] = uint8_t(std::clamp(mapped, 0.0, 255.0));
    }
    return table;
}

// Brightness begins at 0 or 16, colour is counted from the middle.
void map_values(const frame_view& to, const frame_view& from, const value_table& luminance,
                const value_table& chrominance) {
    const size_t colour = size_t(from.pitch()) * from.rows();
    const auto map = [](const value_table& table) {
        return [&table](uint8_t value) { return table[value]; };
    };
    std::transform(from.data, from.data + colour, to.data, map(luminance));
    std::transform(from.data + colour, from.data + from.size(), to.data + colour, map(chrominance));
}

// Written so that the compiler makes it of vector instructions
[[gnu::optimize("O3")]] void halve_row(uint8_t* __restrict to, const uint8_t* __restrict from, int pitch,
                                       int width) {
    const uint8_t* __restrict below = from + pitch;
    for (int x = 0; x < width; ++x) {
        to[x] = uint8_t((from[2 * x] + from[2 * x + 1] + below[2 * x] + below[2 * x + 1] + 2) >> 2);
    }
}

} // namespace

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

bool frame_can_halve(const frame_view& to, const frame_view& from) {
    return from.width == 2 * to.width && from.height == 2 * to.height && to.width % 2 == 0 &&
           to.height % 2 == 0;
}

void frame_halve(const frame_view& to, const frame_view& from) {
    for (int index = 0; index < 3; ++index) {
        const frame_plane half = to.plane(index);
        const frame_plane whole = from.plane(index);
        for (int y = 0; y < half.height; ++y) {
            halve_row(half.data + size_t(y) * half.pitch, whole.data + size_t(2 * y) * whole.pitch,
                      whole.pitch, half.width);
        }
    }
    frame_pad(to);
}

void frame_widen_range(const frame_view& frame) {
    static const value_table luminance = make_table(255.0 / 219, 16, 0);
    static const value_table chrominance = make_table(255.0 / 224, 128, 128);
    map_values(frame, frame, luminance, chrominance);
}

void frame_narrow_range(const frame_view& to, const frame_view& from) {
    static const value_table luminance = make_table(219.0 / 255, 0, 16);
    static const value_table chrominance = make_table(224.0 / 255, 128, 128);
    map_values(to, from, luminance, chrominance);
}
