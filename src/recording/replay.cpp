#include "recording/replay.h"

#include "os/log.h"
#include "pictures/pictext.h"
#include "recording/keys.h"
#include "video/cameras.h"

#include <cstring>
#include <utility>

namespace {

constexpr int KIND_ALONE = 0; // see fs_set_picture_kind()
constexpr int KIND_EVERY = 2;
constexpr int64_t LONGEST_GROUP = 60'000; // ms between two key pictures

bool is_alone(replay_kind kind) {
    return kind == replay_kind::alone || kind == replay_kind::alone_as_stored;
}

bool is_jpeg(const pic_struct& pic) {
    return vid_format_to_comp_type(pic.vid_format) == 0;
}

std::span<const uint8_t> data_of(const pic_struct& pic) {
    return {reinterpret_cast<const uint8_t*>(&pic + 1) + pic.start_offset, size_t(pic.size)};
}

int64_t clock_of(const index_info& info) {
    return info.time * int64_t(1000) + info.ms;
}

} // namespace

replay_reader::replay_reader(mask64 cameras, domain_selector domain, replay_kind kind, int halvings)
    : cameras(cameras), domain(domain), kind(kind), halvings(halvings), conversions(MAX_CAMERAS + 1) {}

bool replay_reader::find(int64_t clock, int camera) {
    for (conversion& own : conversions) {
        own.follows = false;
    }
    domain_selector where = domain;
    const int ms = is_alone(kind) ? int(clock % 1000) : -1;
    fresh = fs_find_pic(main.get(), int32_t(clock / 1000), ms, camera, &where) > 0;
    return fresh;
}

void replay_reader::want_every_picture(read_control* control, mask64 of) {
    for (const int camera : of) {
        fs_set_picture_kind(control, camera, KIND_EVERY, true);
    }
}

bool replay_reader::step(int direction) {
    if (!is_alone(kind)) {
        want_every_picture(main.get(), cameras);
    }
    read_step wanted;
    wanted.cameras = cameras;
    if (std::exchange(fresh, false)) {
        wanted.direction = 0;
        if (step_read_index(main.get(), wanted, at) == 0 && cameras.has(at.camera)) {
            return true;
        }
    }
    wanted.direction = direction;
    return step_read_index(main.get(), wanted, at) == 0;
}

bool replay_reader::load(read_control* control, const index_info& expected) {
    pic = nullptr;
    if (fs_read_pic(control, block) != 0 || block.size() < sizeof(pic_struct)) {
        return false;
    }
    pic = reinterpret_cast<const pic_struct*>(block.data());
    if (pic->cam != expected.camera || pic->session_time != expected.time) {
        return false; // a new recording has taken its place
    }
    if (pic->size <= 0 || sizeof *pic + pic->start_offset + size_t(pic->size) > block.size()) {
        log_printf(LOG_DEBUG, "REP_SERV: Corrupt image : version = %08X, size = %d\n", pic->version,
                   pic->size);
        return false;
    }
    return decipher_recorded(block, pic);
}

bool replay_reader::decode(conversion& own) {
    const bool is_key = vid_format_is_key(pic->vid_format);
    const int format = vid_format_to_comp_type(pic->vid_format);
    if (!own.converter || own.format != format) {
        own.converter = std::make_unique<picture_converter>(format == 4 ? CODEC_H264 : CODEC_MPEG4);
        own.format = format;
        own.follows = false;
    }
    if (is_key && !own.follows) {
        own.converter->restart();
    }
    own.follows = (own.follows || is_key) && own.converter->decode(data_of(*pic), pic->width, pic->height);
    return own.follows;
}

// Decodes all from the last key picture up to this one.
bool replay_reader::catch_up(conversion& own) {
    if (!before) {
        before.reset(fs_open_read());
    }
    const int64_t wanted = clock();
    read_step steps;
    steps.cameras = mask64::only(at.camera);
    domain_selector where = domain;
    index_info found;
    fs_set_picture_kind(before.get(), at.camera, KIND_ALONE);
    if (fs_find_pic(before.get(), int32_t(wanted / 1000), int(wanted % 1000), at.camera, &where) <= 0) {
        return false;
    }
    steps.direction = 0;
    bool is_there = step_read_index(before.get(), steps, found) == 0;
    steps.direction = -1;
    while (is_there && clock_of(found) > wanted) {
        is_there = step_read_index(before.get(), steps, found) == 0;
    }
    steps.direction = 1;
    while (is_there && clock_of(found) <= wanted && clock_of(found) >= wanted - LONGEST_GROUP) {
        if (!load(before.get(), found) || !decode(own)) {
            return false;
        }
        if (clock_of(found) == wanted) {
            return true;
        }
        want_every_picture(before.get(), steps.cameras);
        is_there = step_read_index(before.get(), steps, found) == 0;
    }
    return false;
}

bool replay_reader::convert(replayed_picture& picture) {
    conversion& own = conversions[size_t(at.camera)];
    const bool follows = own.follows || vid_format_is_key(pic->vid_format);
    if (!(follows ? decode(own) : catch_up(own))) {
        own.follows = false;
        return false;
    }
    converted_picture jpeg;
    if (!own.converter->encode(jpeg, halvings)) {
        return false;
    }
    picture.header = *pic;
    picture.header.vid_format = PIC_MODE_JPEG_411;
    picture.header.mode |= 1;
    picture.header.factor = int32_t(jpeg.factor);
    picture.header.width = uint16_t(jpeg.width);
    picture.header.height = uint16_t(jpeg.height);
    picture.header.size = int32_t(jpeg.scan.size());
    picture.data.assign(jpeg.scan.begin(), jpeg.scan.end());
    return true;
}

bool replay_reader::read(replayed_picture& picture) {
    if (at.camera < 1 || at.camera > MAX_CAMERAS || !load(main.get(), at)) {
        return false;
    }
    const bool converts = kind == replay_kind::every || kind == replay_kind::alone;
    if (!converts || is_jpeg(*pic)) {
        picture.header = *pic;
        const auto data = data_of(*pic);
        picture.data.assign(data.begin(), data.end());
    } else if (!convert(picture)) {
        return false;
    }
    picture.text = pic_header_text(pic);
    return true;
}

void replay_reader::leave_out() {
    if (at.camera >= 1 && at.camera <= MAX_CAMERAS) {
        conversions[size_t(at.camera)].follows = false;
    }
}

void replay_reader::pass() {
    if (kind != replay_kind::every || at.camera < 1 || at.camera > MAX_CAMERAS) {
        return;
    }
    conversion& own = conversions[size_t(at.camera)];
    own.follows = own.follows && load(main.get(), at) && !is_jpeg(*pic) && decode(own);
}
