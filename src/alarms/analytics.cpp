#include "alarms/analytics.h"

#include "alarms/vmd.h"
#include "base/files.h"
#include "base/format.h"
#include "hub/namedpipe.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "unit/records.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>

notice<const number_plate&> plate_read("number plate read");

namespace {

constexpr int REGIONS = 16;    // of a camera
constexpr int COUNTRIES = 128; // whose plates are known
constexpr int COUNTRY_GROUPS = 7;
constexpr int DETECTORS = 512; // of smoke and flames
constexpr int WEEK = 7;
constexpr int PARAMETER_SETS = 2;
constexpr uint32_t PLATE_READ = 5; // the system event

struct family {
    int count;      // of elements
    bool is_signed; // INT, else UINT
    std::initializer_list<const char*> names;
};

constexpr family settings[] = {
    {MAX_CAMERAS,
     false,
     {"va_process_period", "va_alarm_timeout", "va_ext_subclass", "va_cal_cam_near_anchor",
      "va_cal_cam_near_xscale", "va_cal_cam_near_yscale", "va_cal_cam_far_anchor", "va_cal_cam_far_xscale",
      "va_cal_cam_far_yscale", "va_cal_cam_scale_mode", "va_cal_cam_track_option", "va_cam_monitor_flags",
      "va_event_overlay", "va_commissioning_mode", "va_object_movement", "va_segmentation_threshold",
      "va_mm_bkg_time", "va_mm_bkg_stable_threshold", "va_mm_adaptive_threshold"}},
    {1, false, {"anpr_region", "anpr_countries_count", "anpr_pref_updates"}},
    {COUNTRIES, true, {"anpr_countries_list"}},
    {1,
     false,
     {"vsd_operation_mode", "vsd_current_param_set", "vsd_24hr_set", "vsd_ext_ip", "vsd_ext_open_set",
      "vsd_ext_closed_set", "vsd_sched_set_1", "vsd_sched_set_2"}},
    {WEEK, false, {"vsd_sched_time_1", "vsd_sched_time_2"}},
};

// For each camera: "va_mode_01"
constexpr family region_settings = {REGIONS,
                                    false,
                                    {"va_capability",
                                     "va_tl_x",
                                     "va_tl_y",
                                     "va_br_x",
                                     "va_br_y",
                                     "va_mode",
                                     "va_object_scale",
                                     "va_min_object_size",
                                     "va_max_object_size",
                                     "va_min_object_w",
                                     "va_min_object_h",
                                     "va_max_object_w",
                                     "va_max_object_h",
                                     "va_min_object_anchor_x",
                                     "va_min_object_anchor_y",
                                     "va_max_object_anchor_x",
                                     "va_max_object_anchor_y",
                                     "va_min_w_ratio",
                                     "va_min_h_ratio",
                                     "va_max_w_ratio",
                                     "va_max_h_ratio",
                                     "va_object_size_option",
                                     "va_tripwire_proximity",
                                     "va_tripwire_delay_count"}};

// For each set of parameters, of which the second ends in "_2"
constexpr family parameter_sets[] = {
    {MAX_CAMERAS,
     false,
     {"vsd_p_mode", "vsd_zone_vote", "vsd_zone_wait", "vsd_p0_trig", "vsd_p0_wait", "vsd_e0_vote",
      "vsd_e0_window", "vsd_e0_level", "vsd_e0_delay"}},
    {DETECTORS,
     true,
     {"vsd_p100",
      "vsd_p6_hi",
      "vsd_p6_lo",
      "vsd_p3_hi",
      "vsd_p3_lo",
      "vsd_p5_hi",
      "vsd_p5_lo",
      "vsd_p1",
      "vsd_p101",
      "vsd_p4_hi",
      "vsd_p4_lo",
      "vsd_p2_hi",
      "vsd_p2_lo",
      "vsd_features_enabled",
      "vsd_movement_threshold",
      "vsd_awareness_threshold",
      "vsd_bpf_lfcx10",
      "vsd_bpf_hfcx10",
      "vsd_awareness_ratio",
      "vsd_p0"}},
};

std::atomic<uint32_t> run_wanted;
sv_array<uint32_t, MAX_CAMERAS> widths, heights;
sv_array<uint32_t, MAX_CAMERAS> script_running;

std::mutex lock; // for the pipes
std::array<int, MAX_CAMERAS> pipes;

void create(const family& of, const std::string& suffix) {
    for (const char* name : of.names) {
        void* storage = of.is_signed ? static_cast<void*>(new std::atomic<int32_t>[size_t(of.count)]())
                                     : new std::atomic<uint32_t>[size_t(of.count)]();
        create_sysvar(SV_VMD, {name + suffix,
                               sv_storage(of.is_signed ? SV_INT : SV_UINT, storage, of.count, of.count > 1)});
    }
}

// Whoever hears of one channel's settings asks for those of all.
void commit(std::string_view) {
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        sysvar_changed(strprintf("va_channel_commit_%02d", camera.number()).c_str());
    }
}

void create_for_cameras() {
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        create(region_settings, strprintf("_%02d", camera.number()));
        create_sysvars<SV_VMD>({
            {strprintf("va_channel_commit_%02d", camera.number()), sv_action(commit), SV_NO_STORE},
            {strprintf("va_script_running_%02d", int(camera.index())), script_running[camera.index()],
             SV_NO_STORE},
        });
    }
}

int open_pipe(camera_number camera) {
    const std::string events = strprintf("VA_EVENTS_%02d", int(camera.index()));
    const std::string path =
        strprintf(pipe_exists(events.c_str()) ? "/tool/pipe/va_events_%02d" : "/tool/pipe/va_custom_%02d",
                  int(camera.index()));
    const int pipe = sys::open(path.c_str(), sys::open_write);
    log_printf(LOG_DEBUG,
               pipe < 0 ? "ANALYTICS: failed to open pipe %s\n"
                        : "ANALYTICS: write events to pipe %s for camera %d\n",
               path.c_str(), camera.number());
    return pipe;
}

} // namespace

void analytics_init() {
    const uint32_t lines = cal_data_in_force().video_standard ? 240 : 288;
    create_sysvars<SV_VMD>({
        {"va_run", run_wanted, SV_READ_ONLY | SV_NO_STORE},
        {"va_horizontal_resolution", widths, 352},
        {"va_vertical_resolution", heights, lines},
        {"vsd_param_set_size", sv_get([] { return uint32_t(PARAMETER_SETS); }), SV_NO_STORE},
    });
    for (const family& of : settings) {
        create(of, "");
    }
    for (const family& of : parameter_sets) {
        create(of, "");
        create(of, "_2");
    }
    create_for_cameras();
    for (int group = 0; group < COUNTRY_GROUPS; ++group) { // no engine here knows any country
        create_sysvar(SV_VMD, {"anpr_countries_in_region" + std::to_string(group),
                               sv_get_array(COUNTRIES, [](int) { return 0u; }), SV_NO_STORE});
    }
    pipes.fill(-1);
}

void analytics_run() {
    log_printf(LOG_DEBUG, "ANALYTICS: run_analytics\n");
    run_wanted = 1;
    sysvar_changed("va_run");
}

void analytics_events(camera_number camera, std::string_view data) {
    if (!camera.is_valid() || data.empty() || script_running[camera.index()] == 0) {
        return;
    }
    std::lock_guard guard(lock);
    int& pipe = pipes[camera.index()];
    pipe = pipe < 0 ? open_pipe(camera) : pipe; // only now: the script has made its own
    if (pipe < 0) {
        return;
    }
    const ssize_t written = sys::write(pipe, data.data(), data.size());
    if (written != ssize_t(data.size())) {
        log_printf(LOG_DEBUG, "ANALYTICS: Only written %d out of %d bytes for camera %d\n", int(written),
                   int(data.size()), camera.number());
    }
}

void analytics_plate(camera_number camera, std::string_view plate, int confidence, uint32_t flags) {
    constexpr size_t PLATE_SIZE = 32;
    const std::string shown(plate.substr(0, std::min(plate.find('\0'), PLATE_SIZE - 1)));
    const std::string text = "PLATE=" + shown + " C=" + std::to_string(confidence) + "%";
    if (!vmd_trigger({.camera = camera, .kind = MOTION_PLATE, .text = text})) {
        return;
    }
    plate_read.tell({camera, shown, confidence, flags});
}
