#include "video/cameras.h"

#include "board/media/camera.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "video/dmsd.h"

#include <array>
#include <cstdio>
#include <mutex>
#include <vector>

namespace {

constexpr size_t TITLE_SIZE = 31;
constexpr const char* NO_SIGNAL = "no signal";
constexpr const char* NOT_CONNECTED = "not connected";

sv_mask live, system_cameras, failed;
sv_array<int32_t, MAX_CAMERAS> modes;
sv_text<TITLE_SIZE, MAX_CAMERAS>& titles = *new sv_text<TITLE_SIZE, MAX_CAMERAS>;

std::mutex lock;
std::array<std::string, MAX_CAMERAS>& faults = *new std::array<std::string, MAX_CAMERAS>;
std::vector<camera_signal_hook>& hooks = *new std::vector<camera_signal_hook>;

bool is_number(int camera) {
    return camera >= 1 && camera <= MAX_CAMERAS;
}

// Which cameras there are and which of them are in use follows from their modes.
void update_masks() {
    mask64 used;
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        used.put(camera, get_cam_mode(camera) != CAMERA_UNUSED);
    }
    live = used;
    system_cameras = mask64::first(camera_count());
    sysvar_changed("live_cam");
}

void tell_signal(int camera, bool signal) {
    log_printf(LOG_DEBUG, "CAMFAIL: Camera %d %s\n", camera, signal ? "restored" : "signal lost");
    std::vector<camera_signal_hook> called;
    {
        std::lock_guard guard(lock);
        called = hooks;
    }
    for (const camera_signal_hook& hook : called) {
        hook(camera, signal);
    }
}

void check_signals(int32_t, uintptr_t) {
    mask64 now;
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        now.put(camera, !camera_fault(camera).empty());
    }
    const mask64 before = failed.get();
    if (now == before) {
        return;
    }
    failed = now;
    sysvar_changed("cam_fail_mask");
    for (const int camera : (now ^ before) & live.get()) {
        tell_signal(camera, !now.has(camera));
    }
}

} // namespace

void cameras_init() {
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        modes[camera - 1] = CAMERA_LOCAL; // also of an input that is fitted later
        titles.set("Camera " + std::to_string(camera), camera - 1);
        faults[camera - 1] = NOT_CONNECTED;
    }
    const sv_flag shown = SV_READ_ONLY | SV_NO_STORE;
    create_sysvars<SV_IMAGE>({
        {"cam_mode", modes, sv_within(CAMERA_UNUSED, CAMERA_REMOTE), update_masks},
        {"live_cam", live, shown},
        {"cam_fail_mask", failed, shown},
    });
    create_sysvar(SV_TEXT, {"c_title", titles});
    create_sysvar(SV_SYSTEM, {"sys_cam_mask", system_cameras, shown});
    update_masks();
    timerfn_add_second_hook(check_signals, 0);
}

int camera_count() {
    int highest = MAX_CAMERAS;
    while (highest > config.cameras && get_cam_mode(highest) == CAMERA_UNUSED) {
        --highest;
    }
    return highest;
}

int get_cam_mode(int camera) {
    const int mode = is_number(camera) ? modes[camera - 1].load() : CAMERA_UNUSED;
    const bool is_there = mode > CAMERA_LOCAL ? mode <= CAMERA_REMOTE : camera <= config.cameras;
    return is_there && mode > CAMERA_UNUSED ? mode : CAMERA_UNUSED;
}

bool is_local_camera(int camera) {
    const int mode = get_cam_mode(camera);
    return mode != CAMERA_UNUSED && mode <= CAMERA_LOCAL;
}

std::string safe_get_cam_title(int camera) {
    return is_number(camera + 1) ? titles.get(camera) : "";
}

mask64 safe_get_cam_mask() {
    return system_cameras.get();
}

mask64 safe_get_live_cam_mask() {
    return live.get();
}

mask64 camfail_get_mask() {
    return failed.get();
}

std::string camera_fault(int camera) {
    if (get_cam_mode(camera) == CAMERA_UNUSED) {
        return "";
    }
    if (is_local_camera(camera)) {
        return dmsd_check_video_present(0, camera - 1, 0) == 0 ? NO_SIGNAL : "";
    }
    std::lock_guard guard(lock);
    return faults[camera - 1];
}

void camera_set_fault(int camera, std::string_view fault) {
    if (is_number(camera)) {
        std::lock_guard guard(lock);
        faults[camera - 1] = fault;
    }
}

void camera_signal_hook_add(camera_signal_hook hook) {
    std::lock_guard guard(lock);
    hooks.push_back(std::move(hook));
}

camera_picture camera_full_picture(int camera) {
    camera_picture picture;
    if (is_local_camera(camera)) {
        const camera_status now = camera_get_status(camera - 1);
        if (now.width > 0) {
            picture = {now.width, now.height, now.frame_rate};
        }
    }
    return picture;
}

std::string get_camconfig(int camera) {
    if (get_cam_mode(camera) == CAMERA_UNUSED) {
        return "";
    }
    const camera_picture full = camera_full_picture(camera);
    char text[128];
    std::snprintf(text, sizeof text, "lens_type=0;pixel_aspect=1:1;width=%d;height=%d;rate=%d;", full.width,
                  full.height, full.rate);
    return text;
}
