/*
 * Turns recorded video pictures into single JPEG pictures for replay. A loaded_picture reads and
 * checks one stored picture; a video_conversion decodes it and encodes the result. Video pictures
 * build on those before them, so the flag "follows" tells whether the decoder has the whole chain
 * since a key picture. If it hasn't, catch_up() rebuilds the chain from the store.
 */
#include "recording/conversion.h"

#include "os/log.h"
#include "recording/keys.h"

namespace {

constexpr int KIND_ALONE = 0; // see fs_set_picture_kind()
constexpr int KIND_EVERY = 2;
constexpr int64_t LONGEST_GROUP = 60'000; // ms between two key pictures

int64_t clock_of(const index_info& info) {
    // Widened before the multiplication, since seconds since 1970 times 1000 don't fit in 32 bits.
    return info.time * int64_t(1000) + info.ms;
}

} // namespace

void want_every_picture(read_control* control, mask64 cameras) {
    for (const int camera : cameras) {
        fs_set_picture_kind(control, camera, KIND_EVERY, true);
    }
}

bool loaded_picture::load(read_control* control, const index_info& expected) {
    at = expected;
    pic = nullptr;
    if (fs_read_pic(control, block) != 0 || block.size() < sizeof(pic_struct)) {
        return false;
    }
    // Points into the block, so it holds only until the next load.
    pic = reinterpret_cast<const pic_struct*>(block.data());
    if (pic->cam != expected.camera || pic->session_time != expected.time) {
        return false; // a new recording has taken its place
    }
    // Header, offset and data must all lie within the block, since data() relies on these fields
    // without a further check.
    if (pic->size <= 0 || sizeof *pic + pic->start_offset + size_t(pic->size) > block.size()) {
        log_printf(LOG_DEBUG, "REP_SERV: Corrupt image : version = %08X, size = %d\n", pic->version,
                   pic->size);
        return false;
    }
    return decipher_recorded(block, pic);
}

std::span<const uint8_t> loaded_picture::data() const {
    return {reinterpret_cast<const uint8_t*>(pic + 1) + pic->start_offset, size_t(pic->size)};
}

bool loaded_picture::is_jpeg() const {
    return vid_format_to_comp_type(pic->vid_format) == 0;
}

bool video_conversion::decode(const loaded_picture& stored) {
    const pic_struct& pic = *stored.pic;
    const bool is_key = vid_format_is_key(pic.vid_format);
    const int codec = vid_format_to_comp_type(pic.vid_format);
    if (!converter || format != codec) {
        converter = std::make_unique<picture_converter>(codec == 4 ? CODEC_H264 : CODEC_MPEG4);
        format = codec;
        // A new converter has none of the earlier pictures, so the chain starts again at a key
        // picture.
        follows = false;
    }
    if (is_key && !follows) {
        converter->restart();
    }
    // A picture that is neither a key nor part of an unbroken chain isn't decoded. One failure
    // breaks the chain until the next key picture.
    follows = (follows || is_key) && converter->decode(stored.data(), pic.width, pic.height);
    return follows;
}

// Decodes all from the last key picture up to this one.
bool video_conversion::catch_up(const index_info& wanted) {
    // A read control of its own, so that the caller's place in the store doesn't move.
    const read_control_pointer control(fs_open_read(), fs_close_read);
    const int64_t clock = clock_of(wanted);
    read_step steps;
    steps.cameras = mask64::only(wanted.camera);
    domain_selector where = domain;
    index_info found;
    fs_set_picture_kind(control.get(), wanted.camera, KIND_ALONE);
    if (fs_find_pic(control.get(), wanted.time, wanted.ms, wanted.camera, &where) <= 0) {
        return false;
    }
    steps.direction = 0;
    bool is_there = step_read_index(control.get(), steps, found) == 0;
    steps.direction = -1;
    // The search may land after the wanted time; this goes back to a key picture at or before it.
    while (is_there && clock_of(found) > clock) {
        is_there = step_read_index(control.get(), steps, found) == 0;
    }
    steps.direction = 1;
    loaded_picture stored;
    // With a key picture at 4000 ms and 5200 wanted, those at 4000, 4400, 4800 and 5200 are
    // decoded in turn. It fails if the wanted time is stepped over or the key picture is over a
    // minute older.
    while (is_there && clock_of(found) <= clock && clock_of(found) >= clock - LONGEST_GROUP) {
        if (!stored.load(control.get(), found) || !decode(stored)) {
            return false;
        }
        if (clock_of(found) == clock) {
            return true;
        }
        // Needed once the key picture is decoded: until then the steps stop only at key pictures.
        want_every_picture(control.get(), steps.cameras);
        is_there = step_read_index(control.get(), steps, found) == 0;
    }
    return false;
}

bool video_conversion::convert(const loaded_picture& stored, replayed_picture& picture) {
    const bool can_follow = follows || vid_format_is_key(stored.pic->vid_format);
    if (!(can_follow ? decode(stored) : catch_up(stored.at))) {
        // A failed catch-up can leave the decoder in step with some other picture, so the chain is
        // given up.
        follows = false;
        return false;
    }
    converted_picture jpeg;
    if (!converter->encode(jpeg, halvings)) {
        return false;
    }
    picture.header = *stored.pic;
    picture.header.vid_format = PIC_MODE_JPEG_411;
    picture.header.mode |= 1;
    picture.header.factor = int32_t(jpeg.factor);
    picture.header.width = uint16_t(jpeg.width);
    picture.header.height = uint16_t(jpeg.height);
    picture.header.size = int32_t(jpeg.scan.size());
    picture.data.assign(jpeg.scan.begin(), jpeg.scan.end());
    return true;
}

void video_conversion::pass(const loaded_picture& stored) {
    // Keeps the chain whole over a picture that isn't shown. Without a chain nothing is decoded,
    // not even a key picture; a JPEG ends the chain.
    follows = follows && !stored.is_jpeg() && decode(stored);
}
