#include "video/cameras.h"

#include "base/format.h"
#include "board/media/camera.h"
#include "hub/command.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "unit/eventlog.h"
#include "video/dmsd.h"

#include <array>
#include <cstdio>
#include <mutex>
#include <utility>
#include <vector>

notice<> camera_source_changed("camera source changed");

namespace {

constexpr size_t TITLE_SIZE = 31;
constexpr size_t ADDRESS_SIZE = 128;
constexpr const char* NOT_CONNECTED = "nothing is connected";
constexpr const char* NO_ANSWER_YET = "the camera hasn't answered yet"; // one from elsewhere
constexpr uint64_t LEAST_PAUSE = 60000; // between two lines of a camera in the event log

sv_mask live, system_cameras, failed, awaited, recoded;
sv_mask drawn; // inputs that show test pictures
sv_array<int32_t, MAX_CAMERAS> modes;
sv_text<TITLE_SIZE, MAX_CAMERAS>& titles = *new sv_text<TITLE_SIZE, MAX_CAMERAS>;

sv_text<ADDRESS_SIZE, MAX_CAMERAS>& addresses = *new sv_text<ADDRESS_SIZE, MAX_CAMERAS>;
sv_array<int32_t, MAX_CAMERAS> ports, numbers;

std::mutex lock;
std::array<std::string, MAX_CAMERAS>& faults = *new std::array<std::string, MAX_CAMERAS>;
std::array<camera_picture, MAX_CAMERAS> pictures; // of cameras from elsewhere

// Which cameras there are and which of them are in use follows from their modes.
void update_masks() {
    mask64 used;
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        used.put(camera, get_cam_mode(camera) != CAMERA_UNUSED);
    }
    for (const camera_number camera : (used & ~live.get()).cameras()) {
        camera_set_fault(camera, NO_ANSWER_YET);
    }
    live = used;
    system_cameras = mask64::first(camera_count());
    sysvar_changed("live_cam");
}

void source_changed() {
    camera_source_changed.tell();
}

void mode_changed() {
    update_masks();
    source_changed();
}

void tell_signal(camera_number camera, bool signal) {
    const std::string why = signal ? "" : " (" + camera_fault(camera) + ")";
    log_printf(LOG_DEBUG, "CAMFAIL: Camera %d %s%s\n", camera.number(), signal ? "restored" : "signal lost",
               why.c_str());
}

// A diary, not a list of every flicker
void note_faults() {
    struct note {
        std::string fault = NOT_CONNECTED; // an input without a camera is nothing to tell
        uint64_t time = 0;
    };
    static std::array<note, MAX_CAMERAS>& notes = *new std::array<note, MAX_CAMERAS>;
    const uint64_t now = timerfn_now64();
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        note& last = notes[camera.index()];
        const bool is_used = get_cam_mode(camera) != CAMERA_UNUSED;
        const std::string fault = is_used ? camera_fault(camera) : NOT_CONNECTED;
        if (fault == last.fault || fault == NO_ANSWER_YET ||
            (last.time != 0 && now - last.time < LEAST_PAUSE)) {
            continue;
        }
        if (!is_used) {
            // whoever switches it off knows
        } else if (!fault.empty()) {
            errlog_printf("Camera %d has no picture: %s", camera.number(), fault.c_str());
        } else if (last.fault != NOT_CONNECTED) {
            errlog_printf("Camera %d has a picture again", camera.number());
        }
        last = {fault, last.fault == NOT_CONNECTED && fault.empty() ? 0 : now};
    }
}

void find_drawn() {
    mask64 now;
    for (const camera_number camera : mask64::first(config.cameras).cameras()) {
        now.put(camera, get_cam_mode(camera) == CAMERA_LOCAL && camera_get_status(camera).drawn);
    }
    if (now != drawn.get()) {
        drawn = now;
        sysvar_changed("drawn_cams");
    }
}

// Every second. After the program itself stood still, cameras get a moment to bring their next picture.
void check_signals(int32_t, uintptr_t) {
    constexpr uint64_t LATE = 2000;
    static uint64_t last = 0;
    const uint64_t time = timerfn_now64();
    if (time - std::exchange(last, time) > LATE) {
        return;
    }
    note_faults();
    find_drawn();
    mask64 now;
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        const std::string fault = camera_fault(camera);
        now.put(camera, !fault.empty());
        awaited.put(camera, fault == NO_ANSWER_YET);
    }
    const mask64 before = failed.get();
    if (now == before) {
        return;
    }
    failed = now;
    sysvar_changed("cam_fail_mask");
    for (const camera_number camera : ((now ^ before) & live.get()).cameras()) {
        tell_signal(camera, !now.has(camera));
    }
}

void list_cameras(tn_session&) {
    static constexpr const char* sources[] = {"not in use", "own input", "own input", "network camera",
                                              "other unit"};
    for (const camera_number camera : mask64::first(camera_count()).cameras()) {
        const std::string fault = camera_fault(camera);
        console_printf("%2d  %-14s  %-30s  %s\r\n", camera.number(), sources[get_cam_mode(camera)],
                       safe_get_cam_title(camera).c_str(), fault.c_str());
    }
}

} // namespace

void cameras_init() {
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        modes[camera.index()] = CAMERA_LOCAL; // also of an input that is fitted later
        titles.set("Camera " + std::to_string(camera.number()), camera.index());
    }
    const sv_flag shown = SV_READ_ONLY | SV_NO_STORE;
    create_sysvars<SV_IMAGE>({
        {"cam_mode", modes, sv_within(CAMERA_UNUSED, CAMERA_REMOTE), mode_changed},
        {"live_cam", live, shown},
        {"cam_fail_mask", failed, shown},
        {"drawn_cams", drawn, shown},
    });
    create_sysvars<SV_IPCAM>({
        {"ip_cam_url", addresses, SV_PRIVATE, source_changed},
        {"ip_cam_port", ports, 0, sv_within(0, 65535), source_changed},
        {"ip_cam_number", numbers, 1, sv_within(1, MAX_CAMERAS), source_changed},
    });
    create_sysvar(SV_TEXT, {"c_title", titles});
    create_sysvar(SV_SYSTEM, {"sys_cam_mask", system_cameras, shown});
    tn_cmd_add("CAMERAS", list_cameras, "List the cameras, and why one has no picture\r\n");
    update_masks();
    timerfn_add_second_hook(check_signals, 0);
}

int camera_count() {
    int highest = MAX_CAMERAS;
    while (highest > config.cameras && get_cam_mode(camera_number(highest)) == CAMERA_UNUSED) {
        --highest;
    }
    return highest;
}

int get_cam_mode(camera_number camera) {
    const int mode = camera.is_valid() ? modes[camera.index()].load() : CAMERA_UNUSED;
    const bool is_there = mode > CAMERA_LOCAL
                              ? mode <= CAMERA_REMOTE
                              : camera.number() <= config.cameras && !camera_is_missing(camera);
    return is_there && mode > CAMERA_UNUSED ? mode : CAMERA_UNUSED;
}

bool is_local_camera(camera_number camera) {
    const int mode = get_cam_mode(camera);
    return (mode != CAMERA_UNUSED && mode <= CAMERA_LOCAL) || (mode == CAMERA_NETWORK && recoded.has(camera));
}

void cameras_set_recoded(mask64 cameras) {
    recoded = cameras;
}

std::string safe_get_cam_title(camera_number camera) {
    return camera.is_valid() ? titles.get(camera.index()) : "";
}

camera_place get_camera_source(camera_number camera) {
    if (!camera.is_valid()) {
        return {};
    }
    return {addresses.get(camera.index()), ports[camera.index()], numbers[camera.index()]};
}

std::string camera_source_host(camera_number camera) {
    const std::string address = get_camera_source(camera).address;
    const std::string host = address.substr(0, address.find('/'));
    return host.substr(host.rfind('@') + 1); // a network camera's log-in may have been left there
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

mask64 cameras_awaited() {
    return awaited.get();
}

std::string camera_fault(camera_number camera) {
    if (get_cam_mode(camera) == CAMERA_UNUSED) {
        return "";
    }
    if (is_local_camera(camera)) {
        return dmsd_check_video_present(0, camera.index(), 0) == 0 ? camera_get_status(camera).fault : "";
    }
    std::lock_guard guard(lock);
    return faults[camera.index()];
}

void camera_set_fault(camera_number camera, std::string_view fault) {
    if (camera.is_valid()) {
        std::lock_guard guard(lock);
        faults[camera.index()] = fault;
    }
}

void camera_end_fault(camera_number camera, std::string_view fault) {
    if (camera.is_valid()) {
        std::lock_guard guard(lock);
        std::string& known = faults[camera.index()];
        known = known == fault ? "" : known;
    }
}

camera_picture camera_full_picture(camera_number camera) {
    if (!is_local_camera(camera)) {
        std::lock_guard guard(lock);
        return camera.is_valid() ? pictures[camera.index()] : camera_picture{};
    }
    const camera_status now = camera_get_status(camera);
    return now.width > 0 ? camera_picture{now.width, now.height, now.frame_rate} : camera_picture{};
}

void camera_set_full_picture(camera_number camera, const camera_picture& picture) {
    if (camera.is_valid()) {
        std::lock_guard guard(lock);
        pictures[camera.index()] = picture;
    }
}

std::string get_camconfig(camera_number camera) {
    if (get_cam_mode(camera) == CAMERA_UNUSED) {
        return "";
    }
    const camera_picture full = camera_full_picture(camera);
    const std::string lens =
        full.lens > 0 ? strprintf("lens_type=1;lens_pitch=0;lens_ratio=%g;", full.lens) : "lens_type=0;";
    return lens +
           strprintf("pixel_aspect=1:1;width=%d;height=%d;rate=%d;", full.width, full.height, full.rate);
}
