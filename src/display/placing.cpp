#include "display/placing.h"

#include <algorithm>

namespace {

constexpr int even(int value) {
    return value & ~1;
}

// Pictures from analogue cameras have pixels that aren't square, in halves of their lines or columns too.
double usual_pixel(int width, int height) {
    const int columns = std::max(1, width / height);
    const double half = width < height ? 0.5 : 1;
    return columns * half * (height > 576 ? 1 : height % 240 != 0 ? 0.9375 : 1.125);
}

// Where the window begins on one side of the picture, which shows so much of it
int window_start(int size, int shown, int centre) {
    const int room = (size - shown) / 2;
    const int offset = std::clamp(size * (centre - 500) / 1000, -room, room) / 4 * 4;
    return even(std::clamp(room + offset, 0, size - shown));
}

pixel_area zoomed(const source_shape& source, const zoom_window& zoom) {
    const int width = std::max(2, even(int(source.width * int64_t(zoom.factor) / 1000)));
    const int height = std::max(2, even(int(source.height * int64_t(zoom.factor) / 1000)));
    return {window_start(source.width, width, zoom.centre_x),
            window_start(source.height, height, zoom.centre_y), std::min(width, source.width),
            std::min(height, source.height)};
}

} // namespace

pixel_area common_area(const pixel_area& a, const pixel_area& b) {
    const int x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    return {x, y, std::max(0, std::min(a.right(), b.right()) - x),
            std::max(0, std::min(a.bottom(), b.bottom()) - y)};
}

picture_place place_picture(const source_shape& source, const pixel_area& segment, double monitor_pixel,
                            aspect_conversion conversion, const zoom_window& zoom) {
    if (source.width < 2 || source.height < 2 || segment.empty()) {
        return {};
    }
    picture_place place{zoomed(source, zoom), segment};
    const double pixel = source.pixel > 0 ? source.pixel : usual_pixel(source.width, source.height);
    const double shape = double(source.width) / source.height / pixel * monitor_pixel; // width to height
    const double room = double(segment.width) / segment.height;
    if (conversion == ASPECT_FIT && shape > room) {
        place.target.height = int(segment.width / shape) / 4 * 4;
        place.target.y += (segment.height - place.target.height) / 2;
    } else if (conversion == ASPECT_FIT && shape < room) {
        place.target.width = int(segment.height * shape) / 8 * 8;
        const int left = segment.width - place.target.width;
        place.target.x += std::min(left, (left / 2 + 7) / 8 * 8);
    } else if (conversion == ASPECT_CROP && shape > room) {
        const int width = std::max(2, even(int(place.source.width * room / shape)));
        place.source.x += (place.source.width - width) / 4 * 2;
        place.source.width = width;
    } else if (conversion == ASPECT_CROP && shape < room) {
        const int height = std::max(2, even(int(place.source.height * shape / room)));
        place.source.y += (place.source.height - height) / 4 * 2;
        place.source.height = height;
    }
    return place;
}
