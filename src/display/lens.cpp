#include "display/lens.h"

#include <algorithm>
#include <cmath>
#include <numbers>

lens_straightener::map lens_straightener::make_map(const frame_plane& plane) const {
    const double focal = radius * plane.width / std::numbers::pi;
    const double middle_x = (plane.width - 1) / 2.0, middle_y = (plane.height - 1) / 2.0;
    map made;
    made.reserve(size_t(plane.width) * size_t(plane.height));
    for (int y = 0; y < plane.height; ++y) {
        for (int x = 0; x < plane.width; ++x) {
            const double across = x - middle_x, down = y - middle_y, distance = std::hypot(across, down);
            const double part = distance > 0 ? focal * std::atan(distance / focal) / distance : 1;
            const auto column =
                int(std::lround(256 * std::clamp(middle_x + across * part, 0.0, plane.width - 1.01)));
            const auto line =
                int(std::lround(256 * std::clamp(middle_y + down * part, 0.0, plane.height - 1.01)));
            made.push_back({uint32_t((line >> 8) * plane.pitch + (column >> 8)), uint16_t(column & 255),
                            uint16_t(line & 255)});
        }
    }
    return made;
}

frame_view lens_straightener::straighten(const frame_view& from, double wanted) {
    if (from.width != width || from.height != height || wanted != radius) {
        width = from.width;
        height = from.height;
        radius = wanted;
        luminance = make_map(from.plane(0));
        chrominance = make_map(from.plane(1));
        pixels.resize(from.size());
    }
    const frame_view to{pixels.data(), width, height};
    for (int index = 0; index < 3; ++index) {
        const frame_plane source = from.plane(index), target = to.plane(index);
        const origin* next = index == 0 ? luminance.data() : chrominance.data();
        for (int y = 0; y < target.height; ++y) {
            uint8_t* const line = target.data + size_t(y) * size_t(target.pitch);
            for (int x = 0; x < target.width; ++x, ++next) {
                const uint8_t* const first = source.data + next->at;
                const uint8_t* const second = first + source.pitch;
                const int above = first[0] * (256 - next->right) + first[1] * next->right;
                const int below = second[0] * (256 - next->right) + second[1] * next->right;
                line[x] = uint8_t((above * (256 - next->below) + below * next->below + (1 << 15)) >> 16);
            }
        }
    }
    return to;
}
