#include "store/variables.h"

std::atomic<int32_t> write_par_lahead;
std::atomic<int32_t> auto_rebuild_video;
std::atomic<int32_t> auto_disable_video;
std::atomic<int32_t> vid_storage_web_override;
std::atomic<int32_t> disable_data_drive_video;
std::atomic<int32_t> max_video_age;
std::atomic<int32_t> unprotected_video_age;
std::atomic<int32_t> vid_storage_web_upgrade;
std::atomic<int32_t> vid_partition_size;
realm_build_progress realm_build;

namespace {

std::atomic<int32_t> read_par_lahead;

} // namespace

age_limits recording_age_limits() {
    constexpr int32_t DAY = 86400;
    age_limits limits = {INT32_MAX, INT32_MAX};
    if (max_video_age > 0) {
        limits = {int32_t(std::min<int64_t>(int64_t(max_video_age) * DAY, INT32_MAX)), DAY};
    }
    if (const int32_t age = unprotected_video_age; age > 0) {
        limits = {std::min(limits.age, age), std::min(limits.partition, std::max(age / 10, 1))};
    }
    return limits;
}

void store_variables_init() {
    constexpr sv_flag shown = SV_READ_ONLY;
    create_sysvars<SV_SYSTEM>({
        {"vid_partition_size", vid_partition_size, shown},
        {"realm_build_nfiles", realm_build.files, shown},
        {"realm_build_ndone", realm_build.done, shown},
        {"realm_build_active", realm_build.active, shown},
        {"realm_build_path", realm_build.path, shown},
        {"write_par_lahead", write_par_lahead, 2},
        {"read_par_lahead", read_par_lahead, 5},
        {"auto_rebuild_video", auto_rebuild_video, 0},
        {"auto_disable_video", auto_disable_video, 0},
        {"vid_storage_web_upgrade", vid_storage_web_upgrade, shown},
        {"disable_data_drive_video", disable_data_drive_video, 0},
        {"max_video_age", max_video_age, 0},
        {"unprotected_video_age", unprotected_video_age, 0},
    });
}
