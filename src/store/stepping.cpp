// Steps of a read control through the index, from one partition to the next

#include "os/log.h"
#include "pictures/picture.h"
#include "store/readcontrol.h"
#include "store/reading.h"
#include "store/timelist.h"

namespace {

enum record_mode : uint8_t { NORMAL, ALARM, PRETRIGGER };
enum pretrigger_mark : uint32_t { BEGINS = 1, ENDS = 2 }; // in the order of recording

constexpr uint32_t CODEC = INDEX_MP4_I | INDEX_MP4_P | INDEX_KEY | INDEX_PREDICTED; // none of them: JPEG

// Wanted pictures carry one of these flags, or are JPEG; with kind 0 all but predicted ones are wanted.
struct picture_kind {
    uint32_t flags;
    bool jpeg;
};
constexpr picture_kind picture_kinds[] = {{0, true}, {0x2020, false}, {0x6060, true}, {0x6000, false}};

uint32_t mark_of(const index_info& info) {
    return (info.flags & INDEX_PRETRIGGER) >> 11;
}

uint8_t mode_of(const index_info& info) {
    return uint8_t(info.flags >> 8 & 7);
}

const char* mode_name(uint8_t mode) {
    constexpr const char* names[] = {"Normal", "Alarm", "Pretrig"};
    return mode < std::size(names) ? names[mode] : "Async";
}

bool is_past(int direction, int32_t time, int32_t end_time) {
    return end_time > 0 && (direction > 0 ? time > end_time : direction < 0 && time < end_time);
}

int report_end() {
    log_printf(LOG_DEBUG, "FSIMAGEP: step_read_index endtime reached, returning end of data.\n");
    return READ_END;
}

bool is_wanted(const read_step& step, const partition_record& record) {
    return record.protect != PROTECT_RESERVED &&
           (step.audio || step.cameras.empty() || !(record.camera_mask & step.cameras).empty());
}

// Opens the next partition that may hold what is wanted.
int go_to_next_partition(read_search& search, const read_step& step, int& looked_at) {
    partition_place place = search.skipped.value_or(search.at.place);
    bool is_final = true; // nothing that is wanted comes into those that were passed
    for (partition_record record;;) {
        if (step.partition_limit > 0 && ++looked_at >= step.partition_limit) {
            log_printf(LOG_DEBUG, "FSIMAGEP: reached max_parts_to_search limit\n");
            return READ_LIMIT;
        }
        if (step_file(place, step.direction) != 0) {
            return READ_END;
        }
        if (!fs_get_partition(place, record)) {
            continue;
        }
        if (is_past(step.direction, step.direction > 0 ? record.start_time : record.end_time,
                    step.end_time)) {
            return report_end();
        }
        if (is_wanted(step, record) && search.at.open(place) == 0) {
            search.skipped.reset();
            search.at.partition->set_entry(step.direction > 0 ? -1 : search.at.partition->entries());
            return 0;
        }
        is_final = is_final && fs_is_complete(place);
        if (is_final) {
            search.skipped = place;
        }
    }
}

int go_to_next_entry(read_search& search, const read_step& step, int& looked_at, index_info& info) {
    if (search.ahead) {
        info = *search.ahead;
        search.ahead.reset();
        return 0;
    }
    for (;;) {
        const bool grows = search.at.partition->is_written();
        int error = 0;
        if (search.at.partition->is_recycled()) {
            error = search.at.open_after(search.seen) == 0 ? 0 : READ_END;
        } else if (search.at.partition->step(step.direction, info)) {
            search.seen = info;
            return 0;
        } else if (step.direction == 0) {
            error = READ_NOTHING;
        } else if (grows && step.direction > 0) { // the end, for now
            error = READ_END;
        } else {
            error = go_to_next_partition(search, step, looked_at);
        }
        if (error) {
            return error;
        }
    }
}

// Pre-trigger pictures of a camera lie between two marks.
void follow_pretrigger(read_control& control, int direction, const index_info& info) {
    const uint32_t mark = mark_of(info);
    if (direction == 0) { // found by its time, perhaps in their midst
        control.pretrigger.put(info.camera, mode_of(info) == PRETRIGGER && mark != ENDS);
        return;
    }
    if (mark == (direction < 0 ? ENDS : BEGINS)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: step_read_index, switching to pretrig mode direction = %d\n",
                   direction);
        control.pretrigger.add(info.camera);
    } else if (mark == (direction < 0 ? BEGINS : ENDS)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: step_read_index, switching out of pretrig mode direction = %d\n",
                   direction);
        control.pretrigger.remove(info.camera);
    }
    if (mode_of(info) == ALARM && control.pretrigger.has(info.camera)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: step_read_index, switching to alarm mode, disabling pretrig\n");
        control.pretrigger.remove(info.camera);
    }
}

bool is_wanted_camera(const read_step& step, const index_info& info) {
    return (step.cameras.empty() || step.cameras.has(info.camera)) &&
           (step.sources == 0 || (step.sources >> info.source & 1));
}

// The wanted kind of picture holds for a record mode.
void notice_mode(read_control& control, const index_info& info) {
    const size_t camera = size_t(info.camera - 1);
    const uint8_t mode = mode_of(info);
    if (control.modes[camera] == mode) {
        return;
    }
    if (!control.lasting.has(info.camera)) {
        control.kinds[camera] = 0;
    }
    if (mode == PRETRIGGER || !control.pretrigger.has(info.camera)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: camera %d mode changed from %s to %s, 0x%04x, 0x%04x\n", info.camera,
                   mode_name(control.modes[camera]), mode_name(mode), 0, info.flags & 0x60);
    }
    control.modes[camera] = mode;
}

bool is_wanted_picture(read_control& control, const index_info& info) {
    const size_t camera = size_t(info.camera - 1);
    if (camera >= control.modes.size()) {
        return false;
    }
    notice_mode(control, info);
    const int kind = control.kinds[camera];
    const bool has_kind = kind == 0              ? (info.flags & (INDEX_MP4_P | INDEX_PREDICTED)) == 0
                          : (info.flags & CODEC) ? (info.flags & picture_kinds[kind].flags) != 0
                                                 : picture_kinds[kind].jpeg;
    const bool has_mode =
        control.pretrigger.has(info.camera)
            ? mode_of(info) != NORMAL
            : mode_of(info) != PRETRIGGER || mark_of(info) != 0; // the last one of a run, either way
    if (has_kind && !has_mode) {
        log_printf(LOG_DEBUG, "FSIMAGEP: step_read_index, skipping %s image\n", mode_name(mode_of(info)));
    }
    return has_kind && has_mode;
}

bool is_wanted(read_control& control, const read_step& step, const index_info& info) {
    constexpr uint32_t no_picture = INDEX_AUDIO | 0x04 | 0x10 | INDEX_LAYOUT;
    if (!is_wanted_camera(step, info)) {
        return false;
    }
    if (step.audio) {
        return info.flags & INDEX_AUDIO;
    }
    if (info.flags & INDEX_XML) {
        return step.xml;
    }
    return (info.flags & no_picture) == 0 && is_wanted_picture(control, info);
}

} // namespace

int step_read_index(read_control* control, const read_step& step, index_info& found) {
    if (!control->search || control->search->direction != step.direction) {
        if (control->open() != 0) {
            return READ_NOTHING;
        }
        control->search.emplace();
        control->search->at = {control->at.place, std::move(control->at.partition)};
        control->search->direction = step.direction;
        control->search->seen = control->current;
    }
    read_search& search = *control->search;
    for (int looked_at = 0;;) {
        const bool is_known = search.ahead.has_value(); // who follows sound asks many times a second
        if (const int error = go_to_next_entry(search, step, looked_at, found)) {
            return error;
        }
        if (is_past(step.direction, found.time, step.end_time)) {
            search.ahead = found;
            return is_known ? int(READ_END) : report_end();
        }
        follow_pretrigger(*control, step.direction, found);
        const bool wanted = is_wanted(*control, step, found); // and the camera's record mode is noticed
        if (step.direction == 0 || wanted) {
            control->at = std::move(search.at);
            control->entry = control->at.partition->entry();
            control->current = found;
            control->search.reset();
            return 0;
        }
    }
}

int fs_skip_pic(read_control* control, int camera, int direction) {
    mask64 cameras;
    cameras.add(camera);
    return fs_skip_seq(control, cameras, direction);
}

int fs_skip_seq(read_control* control, mask64 cameras, int direction) {
    read_step step;
    step.direction = direction;
    step.cameras = cameras;
    step.partition_limit = SKIP_LIMIT;
    index_info found;
    const int error = step_read_index(control, step, found);
    if (error) {
        log_printf(LOG_DEBUG, "FSIMAGEP: fs_skip_seq failed (%d) \n", error);
    }
    return error;
}

void fs_set_picture_kind(read_control* control, int camera, int kind, bool lasts) {
    control->lasting.put(camera, lasts);
    if (size_t(camera - 1) < control->kinds.size()) {
        control->kinds[size_t(camera - 1)] = uint8_t(kind >= 1 && kind <= 3 ? kind : 0);
    }
}

int fs_get_picture_kind(const read_control* control, int camera) {
    return size_t(camera - 1) < control->kinds.size() ? control->kinds[size_t(camera - 1)] : 0;
}

int fs_find_seq(read_control* control, const read_step& step, read_sequence sequence, index_info& found) {
    for (;;) {
        if (const int error = step_read_index(control, step, found)) {
            return error;
        }
        if (sequence == read_sequence::all || mode_of(found) == uint8_t(sequence)) {
            return 0;
        }
        log_printf(LOG_DEBUG, "FSIMAGEP: fs_find_seq, skipping %s image\n", mode_name(mode_of(found)));
    }
}

int fs_find_read_seq(read_control* control, const read_step& step, read_sequence sequence,
                     std::vector<uint8_t>& picture) {
    index_info found;
    const int error = fs_find_seq(control, step, sequence, found);
    return error ? error : fs_read_pic(control, picture);
}
