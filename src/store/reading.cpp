#include "store/reading.h"

#include "base/bytes.h"
#include "os/log.h"
#include "pictures/audioblock.h"
#include "pictures/picture.h"
#include "store/readcontrol.h"
#include "store/textblock.h"
#include "store/timelist.h"
#include "store/writing.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace {

// Pictures with a time of their own are found only when they stand by themselves.
constexpr uint32_t NO_PICTURE = INDEX_AUDIO | 0x04 | INDEX_LAYOUT | INDEX_XML;
constexpr uint32_t NO_STILL = NO_PICTURE | INDEX_MP4_P | INDEX_PREDICTED;
constexpr int32_t LONGEST_LEAD = 1000; // seconds between key pictures, at one picture a second
constexpr int32_t LONGEST_PAUSE = 30;  // between pictures, on a slow line

int64_t clock_of(const index_info& info) {
    return info.time * int64_t(1000) + info.ms;
}

struct wanted_picture {
    int64_t clock;
    int camera; // 0: any
    uint32_t excluded;

    int64_t distance(const index_info& info) const { return std::abs(clock_of(info) - clock); }
    bool matches(const index_info& info) const {
        return (info.flags & excluded) == 0 && (camera == 0 || info.camera == camera);
    }
};

// Goes outwards from the time on both sides; of two that are equally near the earlier one counts.
bool find_nearest(partition_reader& partition, const wanted_picture& wanted, int& entry, index_info& found) {
    int right = partition.find_time(int32_t(wanted.clock / 1000), int(wanted.clock % 1000));
    int left = right - 1;
    index_info earlier, later;
    bool has_earlier = partition.get_index_info(left, earlier);
    bool has_later = partition.get_index_info(right, later);
    while (has_earlier || has_later) {
        if (has_earlier && (!has_later || wanted.distance(earlier) <= wanted.distance(later))) {
            entry = left;
            found = earlier;
            has_earlier = partition.get_index_info(--left, earlier);
        } else {
            entry = right;
            found = later;
            has_later = partition.get_index_info(++right, later);
        }
        if (wanted.matches(found)) {
            return true;
        }
    }
    return false;
}

// The one before it where nothing is committed in this one yet
int open_with_recordings(read_position& at, partition_place place) {
    return at.holds(place) || at.open(place) == 0 ? 0 : step_file(place, -1) == 0 ? at.open(place) : -1;
}

} // namespace

read_control* fs_open_read() {
    return new read_control;
}

void fs_close_read(read_control* control) {
    delete control;
}

void fs_set_read_position(read_control* control, int realm, int partition, int entry) {
    control->at = {{realm, partition}, nullptr};
    control->entry = entry;
    control->current = {};
    control->search.reset();
    control->pretrigger = {};
}

void fs_get_read_position(const read_control* control, int& realm, int& partition, int& entry) {
    realm = control->at.place.realm;
    partition = control->at.place.file;
    entry = control->entry;
}

int fs_find_pic(read_control* control, int32_t time, int ms, int camera, domain_selector* domain) {
    std::vector<partition_place> places;
    const int where =
        fs_find_by_sorted_time_and_camera(camera, domain ? *domain : domain_selector::any, time, places);
    if (places.empty()) {
        return READ_EMPTY_STORE;
    }
    const wanted_picture wanted = {time * int64_t(1000) + std::max(ms, 0), camera,
                                   ms < 0 ? NO_PICTURE : NO_STILL};
    read_position& at = control->at;
    control->pretrigger = {};
    if (partition_place next = places[0]; step_file(next, 1) == 0 && std::ranges::count(places, next) == 0) {
        places.push_back(next); // its first picture may be nearer than the last one before
    }
    partition_place best_place;
    int best_entry = -1;
    index_info best;
    for (const partition_place place : places) {
        int entry;
        index_info info;
        if (open_with_recordings(at, place) == 0 && find_nearest(*at.partition, wanted, entry, info) &&
            (best_entry < 0 || wanted.distance(info) < wanted.distance(best))) {
            best_place = at.place;
            best_entry = entry;
            best = info;
        }
    }
    if (best_entry < 0) {
        const int last = at.partition ? at.partition->entries() - 1 : -1;
        const int entry = where == 1 ? last : std::min(last, 0);
        if (last >= 0 && at.partition->get_index_info(entry, best)) {
            control->stand_on(entry, best);
        }
        return last >= 0 && where == 0 ? 0 : READ_NOTHING;
    }
    if (!at.holds(best_place) && at.open(best_place) != 0) {
        return READ_NOTHING;
    }
    control->stand_on(best_entry, best);
    if (domain) {
        *domain = domain_of(best_place);
    }
    return int(best.length);
}

int fs_read_pic(read_control* control, std::vector<uint8_t>& picture) {
    if (control->open() != 0 ||
        (control->current.length == 0 && !control->at.partition->step(0, control->current))) {
        return READ_NOTHING;
    }
    if (control->at.partition->read_block(control->current, picture) != 0 ||
        picture.size() < sizeof(pic_struct)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Corrupt image header, img_no=%d, file=%d\n", control->entry,
                   control->at.place.file);
        return READ_CORRUPT;
    }
    return 0;
}

int fs_read_aud(read_control* control, void* buffer, int channel, size_t size, int direction,
                int32_t end_time) {
    read_step step;
    step.direction = direction;
    step.audio = true;
    step.end_time = end_time;
    step.partition_limit = SKIP_LIMIT;
    step.cameras.add(channel);
    index_info info;
    if (const int error = step_read_index(control, step, info)) {
        return error;
    }
    std::vector<uint8_t> block;
    if (control->at.partition->read_block(info, block) != 0 ||
        load<uint32_t>(block.data()) != AUDIO_VERSION) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Corrupt audio header, img_no=%d, file=%d\n", control->entry,
                   control->at.place.file);
        return READ_CORRUPT;
    }
    if (block.size() > size) {
        return READ_TOO_LARGE;
    }
    std::memcpy(buffer, block.data(), block.size());
    return 0;
}

int fs_read_textblock(read_control* control, void* buffer, mask64 channels, size_t size, int32_t from,
                      int32_t to) {
    partition_place place = control->at.place;
    bool was_read = control->text == place;
    read_error end = READ_END;
    for (partition_record record;; was_read = true) {
        if (was_read && step_file(place, 1) != 0) {
            return end;
        }
        if (!fs_get_partition(place, record) || record.end_time < from) {
            continue;
        }
        if (to > 0 && record.start_time > to) {
            return end;
        }
        if (fs_is_write_partition(place)) { // others may have later times, from before the clock was set back
            end = READ_BEING_WRITTEN;
            continue;
        }
        std::string text;
        if (control->move_to(place) == 0 && control->at.partition->read_content(SECTION_TEXT, text) == 0 &&
            text_block_has_channel(text, channels)) {
            control->text = place;
            std::memcpy(buffer, text.data(), std::min(text.size(), size));
            return int(std::min(text.size(), size));
        }
    }
}

bool update_replay_layout(read_control* control, int number, std::vector<uint8_t>& layout) {
    if (control->open() != 0) {
        return false;
    }
    partition_reader& partition = *control->at.partition;
    index_info info;
    for (int entry = control->entry; partition.get_index_info(entry, info); --entry) {
        if ((info.flags & INDEX_LAYOUT) && info.camera == number) {
            log_printf(LOG_DEBUG, "FSIMAGEP: update_replay_layout, found layout at entry %d\n", entry);
            return partition.read_block(info, layout) == 0;
        }
    }
    return false;
}

int fs_find_alarm_pic(read_control* control, int32_t time, int32_t end_time, mask64 cameras,
                      const std::string& text, domain_selector domain) {
    const int camera = cameras.count() == 1 ? *cameras.begin() : 0;
    if (const int result = fs_find_pic(control, time, -1, camera, &domain); result < 0) {
        return result;
    }
    read_step step;
    step.direction = 0; // the picture that was found may be the one
    step.end_time = end_time;
    step.cameras = cameras;
    std::vector<uint8_t> picture;
    for (index_info info;; step.direction = 1) {
        if (const int error = step_read_index(control, step, info)) {
            log_printf(LOG_DEBUG, "FSIMAGEP: failed to find image at %d\n", time);
            return error;
        }
        if (!(info.flags & INDEX_ALARM_TEXT) || !cameras.has(info.camera) || info.time < time ||
            fs_read_pic(control, picture) != 0) {
            continue;
        }
        const auto header = load<pic_struct>(picture.data());
        if (std::strncmp(text.c_str(), header.alarm_text, sizeof header.alarm_text - 1) == 0) { // cut there
            return int(info.length);
        }
    }
}

int fs_get_utc_offset(int32_t time, int camera, int& minutes) {
    read_control control;
    const int length = fs_find_pic(&control, time, -1, camera);
    if (length <= 0) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Error finding picture in fs_get_utc_offset.\n");
        return length < 0 ? length : int(READ_NOTHING);
    }
    minutes = control.current.utc_offset;
    return 0;
}

int32_t fs_key_time(domain_selector domain, int32_t time, mask64 cameras) {
    const int32_t end = int32_t(std::min<int64_t>(int64_t(time) + LONGEST_PAUSE, INT32_MAX));
    for (int32_t lead = 2;; lead *= 4) { // most key pictures are a second old
        int32_t begin = time;
        bool is_whole = true;
        mask64 seen;
        std::map<int, int32_t> keys; // by camera: the last one before that time
        const auto look_at = [&](const index_info& picture) {
            const bool is_key = (picture.flags & NO_STILL) == 0;
            if (picture.time < time) {
                if (is_key) {
                    keys[picture.camera] = picture.time;
                }
            } else if (!seen.has(picture.camera)) { // the first one tells
                seen.add(picture.camera);
                const auto key = is_key ? keys.end() : keys.find(picture.camera);
                begin = key == keys.end() ? begin : std::min(begin, key->second);
                is_whole &= is_key || key != keys.end();
            }
            return true;
        };
        fs_find_selected_cams(domain, time - lead, end, cameras, look_at);
        if (is_whole || lead >= LONGEST_LEAD) {
            return begin;
        }
    }
}

mask64 fs_find_selected_cams(domain_selector domain, int32_t from, int32_t to, mask64 cameras,
                             const std::function<bool(const index_info& picture)>& function) {
    mask64 found;
    for (const stored_partition& stored : fs_partitions_between(domain, from, to)) {
        read_position at;
        if ((stored.record.camera_mask & cameras).empty() || at.open(stored.place) != 0) {
            continue;
        }
        partition_reader& partition = *at.partition;
        partition.set_entry(partition.find_time(from, 0) - 1);
        for (index_info info; partition.step(1, info) && info.time <= to;) {
            if ((info.flags & NO_PICTURE) == 0 && cameras.has(info.camera)) {
                found.add(info.camera);
                if (!function(info)) {
                    return found;
                }
            }
        }
    }
    return found;
}
