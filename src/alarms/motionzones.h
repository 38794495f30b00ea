#pragma once

// Rectangles of a camera's picture in which motion is an alarm. Each compares its pixels with a reference of
// its own: it triggers when enough of them differ by enough, and holds for 2 seconds.

#include "alarms/motionimage.h"
#include "base/mask64.h"
#include "os/clock.h"

#include <vector>

inline constexpr int MOTION_ZONES = 16;

enum motion_mode : int32_t {
    MOTION_OFF = 0,
    MOTION_QUICK = 1,   // against the picture of at most a second ago
    MOTION_SLOW = 2,    // against the picture of the last motion, so that slow changes add up
    MOTION_LASTING = 3, // a change that stays for longer than the duration
    MOTION_STATIC = 4,  // against a picture that follows slowly
};

struct motion_zone {
    int32_t left = 0, top = 0, right = 0, bottom = 0; // inclusive, within the image
    int32_t mode = MOTION_OFF;
    int32_t sensitivity = 1; // % of the full range by which a pixel must differ
    int32_t size = 1;        // % of the pixels that must differ
    int32_t duration = 0;    // seconds

    bool operator==(const motion_zone&) const = default;
};
using motion_zone_list = std::array<motion_zone, MOTION_ZONES>;

class motion_zones {
  public:
    // A zone whose settings change takes the next picture as its reference; the others go on.
    void set(const motion_zone_list& settings);
    void restart(); // as if all of them had changed

    mask64 look(const motion_image& image, os_clock::time_point now); // the zones that are triggered now

  private:
    struct watched_zone {
        motion_zone settings = {};
        std::vector<uint8_t> reference = {}; // empty until there is a picture
        os_clock::time_point reference_time = {};
        os_clock::time_point triggered_until = {};

        bool look(std::vector<uint8_t> pixels, os_clock::time_point now);
    };
    std::array<watched_zone, MOTION_ZONES> zones;
};
