#include "recording/stills.h"

#include "base/files.h"
#include "fs/wholefile.h"
#include "pictures/pictext.h"
#include "pictures/profiles.h"
#include "pictures/seqcam.h"
#include "recording/playback.h"
#include "unit/eeprom.h"
#include "video/cameras.h"

#include <cstdlib>
#include <cstring>

int record_alarm_pic(int camera, const std::string& path, const std::string& resolution,
                     const std::string& alarm_text) {
    const int profile = get_trans_profile_number(resolution, false);
    IMG_STRUCT* img =
        safe_get_live_cam_mask().has(camera) && profile >= 0 ? seqcam_take_one(camera, profile) : nullptr;
    if (!img) {
        return -1;
    }
    bool written = false;
    if (img->pic->size > 0) {
        pic_struct header = *img->pic;
        set_field(header.alarm_text, alarm_text);
        const std::string jpeg =
            build_jfif_image(header, pic_header_text(img->pic), {img->data(), img->size()});
        written = write_whole_file(path.c_str(), jpeg);
    }
    imgrequest_release_image_structure(img);
    return written ? 0 : -1;
}

int record_pic(int camera, const std::string& drive, const std::string& name) {
    return record_alarm_pic(camera, "/" + drive + "/" + name, "hi");
}

int record_stored_pic(int camera, const std::string& path, int32_t time, int window,
                      const std::string& alarm_text) {
    replay_wish wish;
    wish.cameras = mask64::only(camera);
    wish.clock = time * int64_t(1000);
    wish.pictures = 1;
    wish.text = alarm_text;
    wish.text_window = window;
    // In place of one that can't be decoded, a later one comes.
    const auto suits = [&](const replayed_picture& picture) {
        const pic_struct& header = picture.header;
        return alarm_text.empty()
                   ? std::abs(picture.clock() - wish.clock) / 1000 <= window
                   : std::strncmp(alarm_text.c_str(), header.alarm_text, sizeof header.alarm_text - 1) == 0;
    };
    bool written = false;
    const auto show = [&](const replayed_picture& picture) {
        written =
            suits(picture) &&
            write_whole_file(path.c_str(), build_jfif_image(picture.header, picture.text, picture.data));
        return written;
    };
    replay_run(wish, {show, [] { return true; }});
    return written ? 0 : -1;
}

int delete_stored_pic(const std::string& path) {
    return sys::unlink(path.c_str()) == 0 ? 0 : -1;
}
