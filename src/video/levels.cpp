#include "video/levels.h"

#include "hub/sysvar.h"
#include "video/cameras.h"

namespace {

using camera_levels = sv_array<int32_t, MAX_CAMERAS>;

camera_levels light_level, contrast_level, low_light_level, low_contrast_level;
sv_mask low_light_enable, low_contrast_enable;
std::atomic<uint64_t> contrast_alarms;

} // namespace

void levels_init() {
    create_sysvars<SV_SYSTEM>({
        {"contrast_level", contrast_level, SV_NO_STORE},
        {"light_level", light_level, SV_READ_ONLY},
        {"low_contrast_detect_enable", low_contrast_enable, 0},
        {"low_light_detect_enable", low_light_enable, 0},
        {"low_contrast_level", low_contrast_level, 0},
        {"low_light_level", low_light_level, 0},
    });
}

void safe_set_light_level(camera_number camera, int value) {
    if (camera.is_valid()) {
        light_level[camera.index()] = value;
    }
}

void safe_set_contrast_level(camera_number camera, int value) {
    if (camera.is_valid()) {
        contrast_level[camera.index()] = value;
    }
}

bool safe_contrast_alarm(camera_number camera) {
    return camera.is_valid() && safe_get_low_contrast_mask().has(camera) &&
           contrast_level[camera.index()] >= low_contrast_level[camera.index()];
}

bool safe_update_contrast_alarm(camera_number camera) {
    if (!camera.is_valid()) {
        return false;
    }
    const uint64_t bit = mask64::only(camera).bits();
    const bool alarm = safe_contrast_alarm(camera);
    const uint64_t before = alarm ? contrast_alarms.fetch_or(bit) : contrast_alarms.fetch_and(~bit);
    return alarm != bool(before & bit);
}

mask64 safe_get_low_contrast_mask() {
    return low_contrast_enable.get() & safe_get_cam_mask();
}

mask64 safe_get_low_light_mask() {
    return low_light_enable.get() & safe_get_cam_mask();
}
