#pragma once

// Pictures written through the recording store, and found again by their camera and time.

#include "recordings.h"
#include "store/partitionreader.h"
#include "store/timelist.h"
#include "store/writing.h"

#include <algorithm>

inline int write_picture(write_control* control, int camera, int64_t clock, int32_t size = 4000) {
    const pic_struct header = picture_header(camera, clock, size + int32_t(clock / 40 % 1000));
    return fs_write_pic(control, header, picture_data(header));
}

inline bool has_picture(partition_place place, int camera, int64_t clock) {
    const int32_t time = int32_t(clock / 1000);
    partition_reader reader;
    index_info info;
    std::vector<uint8_t> block;
    if (reader.open(fs_partition_path(place)) != 0) {
        return false;
    }
    int entry = reader.find_time(time, int(clock % 1000));
    while (reader.get_index_info(entry, info) && info.time == time && info.ms == clock % 1000) {
        if (info.camera == camera) {
            return reader.read_block(info, block) == 0 && is_whole_picture(block);
        }
        ++entry;
    }
    return false;
}

inline bool find_picture(int camera, int64_t clock) {
    std::vector<partition_place> places;
    fs_find_by_sorted_time_and_camera(camera, domain_selector::any, int32_t(clock / 1000), places);
    return std::ranges::any_of(places,
                               [&](partition_place place) { return has_picture(place, camera, clock); });
}
