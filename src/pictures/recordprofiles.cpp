#include "pictures/recordprofiles.h"

#include "hub/sysvar.h"
#include "os/task.h"
#include "pictures/profiles.h"
#include "pictures/recordedcamera.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <list>
#include <mutex>

namespace {

constexpr auto PASS = std::chrono::seconds(1); // cameras, profiles and alarms are looked at this often

// Each row of the settings belongs to a state of the site: unset, set, override.
constexpr int ROWS = 3;
constexpr int rows_by_state[] = {0, 1, 2, 0, 1, 0, 2}; // the last four are changes under way
using state_settings = sv_array<uint32_t, ROWS>;

std::atomic<uint32_t> site_state = 7; // not known yet
std::array<sv_mask, ROWS> recorded_cameras = {mask64(), ~mask64(), ~mask64()};
std::array<sv_mask, ROWS> recorded_netcams = {~mask64(), ~mask64(), ~mask64()}; // those must be in both

struct profile_rows {
    state_settings rates, sizes, resolutions;
};
std::array<profile_rows, 2> rows; // by record_profile

std::atomic<int> pretrigger_seconds = 2;
sv_mask alarms;

bool is_recorded(camera_number camera, size_t row) {
    return recorded_cameras[row].has(camera) &&
           (get_cam_mode(camera) != CAMERA_NETWORK || recorded_netcams[row].has(camera));
}

// The stream that has the pictures of a record profile already, or would have them. Other units share theirs
// themselves, and have to know what is recorded: it has the line first.
int stream_for(camera_number camera, int profile) {
    const int own = int(STREAM_RECORD) + profile;
    if (get_cam_mode(camera) == CAMERA_REMOTE) {
        return own;
    }
    const int alike = profile_find_alike(profile_request(camera, own), own);
    return alike >= 0 ? alike : own;
}

recording_plan plan_for(camera_number camera) {
    const size_t row = size_t(get_recorded_state());
    const auto rate = [camera](int profile) {
        return get_record_profile_setting(PROFILE_RATE, camera, profile);
    };
    const int normal = is_recorded(camera, row) ? rate(RECORD_NORMAL) : 0;
    recording_plan plan;
    if (get_cam_mode(camera) == CAMERA_UNUSED) {
        return plan;
    }
    plan.alarm = alarms.has(camera);
    // Without a rate of their own, alarms put no load on cameras that aren't recorded at rest.
    const int own_rate = int(rows[RECORD_ALARM].rates[row]);
    plan.held_seconds = !plan.alarm && own_rate > normal ? pretrigger_seconds.load() : 0;
    if (plan.alarm && rate(RECORD_ALARM) > 0) {
        plan.profile = RECORD_ALARM;
    } else if (normal > 0) {
        plan.profile = RECORD_NORMAL;
    }
    plan.streams = {stream_for(camera, RECORD_NORMAL), stream_for(camera, RECORD_ALARM)};
    return plan;
}

} // namespace

struct record_share {
    picture_reader& reader;
    sv_mask cameras;
    std::array<std::unique_ptr<recorded_camera>, MAX_CAMERAS> recorded;
};

namespace {

std::mutex shares_lock;
std::list<record_share*>& shares = *new std::list<record_share*>;
soon_task& updater = *new soon_task;

void update(record_share& share) {
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        std::unique_ptr<recorded_camera>& recorded = share.recorded[camera.index()];
        const bool wanted = share.cameras.has(camera);
        if (!wanted) {
            recorded.reset();
            continue;
        }
        if (!recorded) {
            recorded = std::make_unique<recorded_camera>(camera, share.reader);
        }
        recorded->follow(plan_for(camera));
    }
}

soon_task::duration update_all() {
    std::lock_guard guard(shares_lock);
    for (record_share* share : shares) {
        update(*share);
    }
    return PASS;
}

void settings_changed() {
    const size_t row = size_t(get_recorded_state());
    for (const int profile : {RECORD_NORMAL, RECORD_ALARM}) {
        const profile_rows& of = rows[size_t(profile)];
        record_rates now{int(of.rates[row]), int(of.sizes[row]), int(of.resolutions[row])};
        now.rate = now.rate > 0 ? now.rate : int(rows[RECORD_NORMAL].rates[row]);
        profile_set_record(int(STREAM_RECORD) + profile, now);
    }
    updater.run_soon();
}

} // namespace

void record_profiles_init() {
    profile_rows& normal = rows[RECORD_NORMAL];
    profile_rows& alarm = rows[RECORD_ALARM];
    const sv_limits rate = sv_within(0, 60), size = sv_within(0, 500000), resolution = sv_within(0, 17);
    const sv_flag shown = SV_READ_ONLY | SV_NO_STORE;
    create_sysvars<SV_SYSTEM>({
        {"unset_rec_cam", recorded_cameras[0], settings_changed},
        {"set_rec_cam", recorded_cameras[1], settings_changed},
        {"override_rec_cam", recorded_cameras[2], settings_changed},
        {"global_rec_rate", normal.rates, rate, settings_changed},
        {"global_alm_rec_rate", alarm.rates, rate, settings_changed},
        {"global_rec_size", normal.sizes, size, settings_changed},
        {"global_alm_rec_size", alarm.sizes, size, settings_changed},
        {"global_rec_res", normal.resolutions, resolution, settings_changed},
        {"global_alm_rec_res", alarm.resolutions, resolution, settings_changed},
        {"unset_rec_rate", normal.rates[0], shown},
        {"set_rec_rate", normal.rates[1], shown},
        {"override_rec_rate", normal.rates[2], shown},
        {"unset_alm_rec_rate", alarm.rates[0], shown},
        {"set_alm_rec_rate", alarm.rates[1], shown},
        {"override_alm_rec_rate", alarm.rates[2], shown},
        {"system_set", site_state, shown},
    });
    create_sysvars<SV_IPCAM>({
        {"ipc_unset_rec_mask", recorded_netcams[0], settings_changed},
        {"ipc_set_rec_mask", recorded_netcams[1], settings_changed},
        {"ipc_override_rec_mask", recorded_netcams[2], settings_changed},
    });
    updater.start("recprofiles", update_all);
    settings_changed();
}

void update_record_profiles(int state) {
    site_state = uint32_t(state);
    sysvar_changed("system_set");
    settings_changed();
}

int get_site_state() {
    return int(site_state);
}

int get_recorded_state() {
    const uint32_t state = site_state;
    return state < std::size(rows_by_state) ? rows_by_state[state] : 0;
}

void record_profiles_set_alarms(mask64 cameras) {
    alarms = cameras;
    updater.run_soon();
}

void record_profiles_set_pretrigger(int seconds) {
    pretrigger_seconds = std::clamp(seconds, 0, 60);
    updater.run_soon();
}

int get_record_profile_setting(int setting, camera_number camera, int profile) {
    const bool is_there = profile == RECORD_NORMAL || profile == RECORD_ALARM;
    return is_there ? get_profile_setting(setting, camera, int(STREAM_RECORD) + profile) : -1;
}

mask64 record_profiles_mask_in(int state) {
    return recorded_cameras.at(size_t(state)).get();
}

mask64 record_profiles_mask() {
    mask64 cameras;
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        if (plan_for(camera).profile != NOT_RECORDED) {
            cameras.add(camera);
        }
    }
    return cameras;
}

record_share* profile_share_rec(mask64 cameras, picture_reader& reader) {
    auto* share = new record_share{reader, cameras, {}};
    {
        std::lock_guard guard(shares_lock);
        shares.push_back(share);
    }
    updater.run_soon();
    return share;
}

void profile_share_set_cameras(record_share& share, mask64 cameras) {
    share.cameras = cameras;
    updater.run_soon();
}

void profile_detach_share(record_share* share) {
    std::lock_guard guard(shares_lock);
    shares.remove(share);
    delete share;
}
