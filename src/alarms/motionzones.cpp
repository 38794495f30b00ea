#include "alarms/motionzones.h"

#include <algorithm>

namespace {

using std::chrono::seconds;

constexpr seconds HOLD(2);

std::vector<uint8_t> cut_out(const motion_image& image, const motion_zone& zone) {
    std::vector<uint8_t> pixels;
    pixels.reserve(size_t(zone.right - zone.left + 1) * size_t(zone.bottom - zone.top + 1));
    for (int y = zone.top; y <= zone.bottom; ++y) {
        const auto row = image[size_t(y)].begin();
        pixels.insert(pixels.end(), row + zone.left, row + zone.right + 1);
    }
    return pixels;
}

bool differs(const std::vector<uint8_t>& pixels, const std::vector<uint8_t>& reference,
             const motion_zone& zone) {
    const int threshold = (zone.sensitivity * 256 + 50) / 100;
    const size_t most = (pixels.size() * size_t(zone.size) + 99) / 100;
    size_t changed = 0;
    for (size_t i = 0; i < pixels.size(); ++i) {
        const int difference = pixels[i] - reference[i];
        changed += difference > threshold || difference <= -threshold;
    }
    return changed > most;
}

void follow(std::vector<uint8_t>& reference, const std::vector<uint8_t>& pixels) {
    for (size_t i = 0; i < pixels.size(); ++i) {
        reference[i] = uint8_t(reference[i] + ((pixels[i] - reference[i]) >> 2));
    }
}

} // namespace

void motion_zones::set(const motion_zone_list& settings) {
    for (size_t i = 0; i < zones.size(); ++i) {
        if (zones[i].settings != settings[i]) {
            zones[i] = {settings[i]};
        }
    }
}

void motion_zones::restart() {
    for (watched_zone& zone : zones) {
        zone = {zone.settings};
    }
}

mask64 motion_zones::look(const motion_image& image, os_clock::time_point now) {
    mask64 triggered;
    for (size_t i = 0; i < zones.size(); ++i) {
        watched_zone& zone = zones[i];
        if (zone.settings.mode == MOTION_OFF) {
            continue;
        }
        if (zone.look(cut_out(image, zone.settings), now)) {
            zone.triggered_until = now + HOLD;
        }
        triggered.put(int(i) + 1, now < zone.triggered_until);
    }
    return triggered;
}

bool motion_zones::watched_zone::look(std::vector<uint8_t> pixels, os_clock::time_point now) {
    if (reference.empty()) {
        reference = std::move(pixels);
        reference_time = now;
        return false;
    }
    const bool moved = differs(pixels, reference, settings);
    const seconds age = std::chrono::floor<seconds>(now) - std::chrono::floor<seconds>(reference_time);
    switch (settings.mode) {
    case MOTION_QUICK:
        if (moved || age != seconds(0)) {
            reference = std::move(pixels);
            reference_time = now;
        }
        return moved;
    case MOTION_SLOW:
        if (moved) {
            reference = std::move(pixels);
        }
        return moved;
    case MOTION_LASTING:
        if (!moved) {
            reference_time = now; // of the last picture that was like the reference
            return false;
        }
        if (age <= seconds(settings.duration)) {
            return false;
        }
        reference = std::move(pixels);
        return true;
    case MOTION_STATIC:
        follow(reference, pixels);
        return moved;
    default:
        return false;
    }
}
