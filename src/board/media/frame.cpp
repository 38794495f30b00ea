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
