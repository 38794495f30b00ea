#include "display/sources.h"

#include "display/statuspictures.h"

#include <numeric>

void picture_source::set_segments(const camera_segments& now) {
    std::lock_guard guard(lock);
    segments = now;
}

void picture_source::show(int camera, const shown_picture& picture) {
    std::unique_lock guard(lock);
    const uint32_t shown =
        segments[0] | (camera >= 1 && camera <= MAX_CAMERAS ? segments[size_t(camera)] : 0);
    guard.unlock();
    for (const int segment : mask64(shown, 0)) {
        monitor_show(segment - 1, picture);
    }
}

void picture_source::tell(const char* file, int delay_ms) {
    std::unique_lock guard(lock);
    const uint32_t all = std::reduce(segments.begin(), segments.end(), 0u, std::bit_or());
    guard.unlock();
    for (const int segment : mask64(all, 0)) {
        display_jfif(segment - 1, file, delay_ms);
    }
}
