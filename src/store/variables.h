#pragma once

// The store's settings, and what it shows of itself.

#include "hub/sysvar.h"

inline constexpr int MAX_REALMS = 32;

// Settings
extern std::atomic<int32_t> write_par_lahead;         // partitions opened ahead
extern std::atomic<int32_t> auto_rebuild_video;       // a realm whose control file is corrupt
extern std::atomic<int32_t> auto_disable_video;       // such a realm; wins over rebuilding
extern std::atomic<int32_t> vid_storage_web_override; // realms follow the allocated drives
extern std::atomic<int32_t> disable_data_drive_video;
extern std::atomic<int32_t> max_video_age;         // days; 0: any
extern std::atomic<int32_t> unprotected_video_age; // seconds; 0: any

// How old recordings may become, in seconds, and how much time a partition may hold so that what is too old
// can be forgotten. INT32_MAX: any
struct age_limits {
    int32_t age;
    int32_t partition;
};
age_limits recording_age_limits();

// States
extern std::atomic<int32_t> vid_storage_web_upgrade; // an old configuration was converted
extern std::atomic<int32_t> vid_partition_size;      // of the first partition written

struct realm_build_progress {
    std::atomic<int32_t> files = 0;
    std::atomic<int32_t> done = 0;
    std::atomic<int32_t> active = 0;
    sv_text<32> path;
};
extern realm_build_progress realm_build;

void store_variables_init();
