#include "display/monitorrecorder.h"

#include "os/log.h"
#include "os/timerfn.h"
#include "pictures/recordprofiles.h"
#include "recording/recorder.h"
#include "unit/eventlog.h"

#include <algorithm>
#include <utility>

std::atomic<int32_t> vout_record_mask;

void record_monitor(int monitor, const received_item& picture) {
    static std::atomic<bool> refused = false;
    if (!(vout_record_mask >> monitor & 1) || !record_started()) {
        return;
    }
    const int camera = monitor + 1;
    const bool taken = record_profiles_mask().has(camera);
    if (refused.exchange(taken) != taken && taken) {
        errlog_printf("Monitor %d isn't recorded: camera %d is, under the same number", monitor + 1, camera);
    }
    const size_t size = sizeof(pic_struct) + picture.text.size() + picture.data.size();
    IMG_STRUCT* img = taken ? nullptr : create_image_structure(size);
    if (!img) {
        return;
    }
    *img->pic = picture.header;
    img->pic->cam = camera;
    img->pic->start_offset = uint32_t(picture.text.size());
    img->pic->size = int32_t(picture.data.size());
    pic_header_set_time(img->pic, timerfn_clock());
    std::ranges::copy(picture.text, reinterpret_cast<char*>(img->pic + 1));
    std::ranges::copy(picture.data, img->data());
    imgrequest_hold_image_structure(img);
    record_add_picture(img);
    imgrequest_release_image_structure(img);
}
