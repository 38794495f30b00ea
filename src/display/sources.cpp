#include "display/sources.h"

#include "display/statuspictures.h"

#include <functional>
#include <numeric>
#include <utility>

uint32_t all_segments(const camera_segments& segments) {
    return std::reduce(segments.begin(), segments.end(), 0u, std::bit_or());
}

uint32_t picture_source::segments_of(int camera) const {
    return segments[0] | segments[size_t(camera)];
}

void picture_source::set_segments(const camera_segments& now) {
    std::lock_guard guard(lock);
    const camera_segments before = std::exchange(segments, now);
    uint32_t added = 0, shown = 0;
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        const uint32_t its = segments_of(camera) & ~(before[0] | before[size_t(camera)]);
        added |= its;
        if (newest[size_t(camera)]) {
            shown |= its;
            for (const int segment : mask64(its, 0)) {
                monitor_show(segment - 1, newest[size_t(camera)]);
            }
        }
    }
    for (const int segment : mask64(status ? added & ~shown : 0, 0)) {
        display_jfif(segment - 1, status, 0);
    }
}

void picture_source::show(int camera, const shown_picture& picture) {
    std::lock_guard guard(lock);
    newest[size_t(camera)] = picture;
    for (const int segment : mask64(segments_of(camera), 0)) {
        monitor_show(segment - 1, picture);
    }
}

void picture_source::tell(const char* file, int delay_ms) {
    std::lock_guard guard(lock);
    newest = {};
    status = file;
    for (const int segment : mask64(all_segments(segments), 0)) {
        display_jfif(segment - 1, file, delay_ms);
    }
}
