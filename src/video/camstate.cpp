#include "video/camstate.h"

#include "board/media/camera.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "video/dmsd.h"

#include <cstdio>

namespace {

constexpr size_t TITLE_SIZE = 31;

using mask_words = sv_array<uint32_t, 2>;
mask_words live, system_cameras, failed;
sv_array<int32_t, CAMERA_MAX_INPUTS> modes;
sv_text<TITLE_SIZE, CAMERA_MAX_INPUTS>& titles = *new sv_text<TITLE_SIZE, CAMERA_MAX_INPUTS>;

mask64 get(const mask_words& words) {
    return {words[0], words[1]};
}

void set(mask_words& words, mask64 mask) {
    words[0] = mask.low;
    words[1] = mask.high;
}

bool is_local(int mode) {
    return mode != CAMERA_UNUSED && mode <= CAMERA_LOCAL;
}

// The cameras in use follow from their modes.
void update_live() {
    mask64 now;
    for (int input = 0; input < config.cameras; ++input) {
        if (modes[input] != CAMERA_UNUSED) {
            now.low |= 1u << input;
        }
    }
    set(live, now);
    sysvar_changed("live_cam");
}

void check_signals(int32_t, uintptr_t) {
    mask64 now;
    for (int input = 0; input < config.cameras; ++input) {
        if (is_local(modes[input]) && dmsd_check_video_present(0, input, 0) == 0) {
            now.low |= 1u << input;
        }
    }
    const mask64 before = get(failed);
    if (now == before) {
        return;
    }
    set(failed, now);
    sysvar_changed("cam_fail_mask");
    for (int input = 0; input < config.cameras; ++input) {
        if ((now.low ^ before.low) >> input & 1) {
            log_printf(LOG_DEBUG, "CAMFAIL: Camera %d %s\n", input + 1,
                       now.low >> input & 1 ? "signal lost" : "restored");
        }
    }
}

} // namespace

void camstate_init() {
    set(system_cameras, mask64((uint64_t(1) << config.cameras) - 1));
    for (int input = 0; input < CAMERA_MAX_INPUTS; ++input) {
        modes[input] = CAMERA_LOCAL; // also of an input that is fitted later
        titles.set("Camera " + std::to_string(input + 1), input);
    }
    create_sysvar("c_title", titles, 0, SV_TEXT);
    create_sysvar("cam_mode", modes, 0, SV_IMAGE, [](int) { update_live(); });
    create_sysvar("live_cam", live, SV_READ_ONLY | SV_NO_STORE, SV_IMAGE);
    update_live();
    create_sysvar("sys_cam_mask", system_cameras, SV_READ_ONLY | SV_NO_STORE, SV_SYSTEM);
    create_sysvar("cam_fail_mask", failed, SV_READ_ONLY | SV_NO_STORE, SV_IMAGE);
    timerfn_add_second_hook(check_signals, 0);
}

std::string safe_get_cam_title(int camera) {
    return camera >= 0 && camera < CAMERA_MAX_INPUTS ? titles.get(camera) : "";
}

int get_cam_mode(int camera) {
    return camera >= 1 && camera <= CAMERA_MAX_INPUTS ? int(modes[camera - 1]) : CAMERA_UNUSED;
}

mask64 safe_get_cam_mask() {
    return get(system_cameras);
}

mask64 safe_get_live_cam_mask() {
    return mask64(get(live).bits() & get(system_cameras).bits());
}

mask64 camfail_get_mask() {
    return get(failed);
}

bool camera_has_failed(int camera) {
    return get(failed).bits() >> (camera - 1) & 1;
}

std::string get_camconfig(int camera) {
    if (camera < 1 || camera > config.cameras) {
        return "";
    }
    const camera_status now = camera_get_status(camera - 1);
    char text[128];
    std::snprintf(text, sizeof text, "lens_type=0;pixel_aspect=1:1;width=%d;height=%d;rate=%d;", now.width,
                  now.height, now.frame_rate);
    return text;
}
