#include "pictures/recordedcamera.h"

#include "os/timerfn.h"
#include "pictures/profiles.h"
#include "pictures/recordprofiles.h"

#include <algorithm>

held_pictures::~held_pictures() {
    drop(pictures.size());
}

void held_pictures::add(IMG_STRUCT* img, int seconds) {
    const uint64_t now = timerfn_now64();
    if (img->pic->size <= 0 || (pictures.empty() && !vid_format_is_key(img->pic->vid_format))) {
        imgrequest_release_image_structure(img);
        return;
    }
    pictures.push_back({img, now});
    size += img->total();
    const uint64_t longest = uint64_t(seconds) * 1000;
    for (size_t next = next_key(); next < pictures.size() && pictures[next].time + longest <= now;
         next = next_key()) {
        drop(next);
    }
    while (!img_heap_has_room(size)) {
        drop(next_key());
    }
}

std::vector<IMG_STRUCT*> held_pictures::take_all() {
    std::vector<IMG_STRUCT*> all;
    std::ranges::transform(pictures, std::back_inserter(all), &entry::img);
    pictures.clear();
    size = 0;
    return all;
}

size_t held_pictures::next_key() const {
    const auto is_key = [](const entry& held) { return vid_format_is_key(held.img->pic->vid_format); };
    return size_t(std::find_if(pictures.begin() + 1, pictures.end(), is_key) - pictures.begin());
}

void held_pictures::drop(size_t count) {
    for (; count > 0; --count) {
        size -= pictures.front().img->total();
        imgrequest_release_image_structure(pictures.front().img);
        pictures.pop_front();
    }
}

void recorded_camera::tap::missed() {
    if (owner.is_current(profile)) {
        owner.target.missed();
    }
}

void recorded_camera::tap::open(int wanted) {
    if (wanted == stream) {
        return;
    }
    if (source) {
        imgrequest_detach(source);
    }
    stream = wanted;
    source =
        stream == NOT_RECORDED ? nullptr : imgrequest_attach(profile_request(owner.camera, stream), *this);
}

recorded_camera::~recorded_camera() {
    for (tap& from : taps) {
        from.open(NOT_RECORDED);
    }
}

void recorded_camera::follow(const recording_plan& wanted) {
    std::array<bool, 2> needed = {};
    {
        std::lock_guard guard(lock);
        plan = wanted;
        current = plan.profile == NOT_RECORDED ? NOT_RECORDED : current;
        for (const int profile : {RECORD_NORMAL, RECORD_ALARM}) {
            needed[size_t(profile)] = profile == plan.profile || profile == current;
        }
        needed[RECORD_ALARM] |= plan.held_seconds > 0;
    }
    for (size_t profile = 0; profile < taps.size(); ++profile) {
        taps[profile].open(needed[profile] ? wanted.streams[profile] : NOT_RECORDED);
    }
}

bool recorded_camera::is_current(int profile) {
    std::lock_guard guard(lock);
    return profile == current;
}

bool recorded_camera::take(int profile, IMG_STRUCT* img) {
    std::lock_guard guard(lock);
    const bool begins = img->pic->size <= 0 || vid_format_is_key(img->pic->vid_format);
    if (profile == plan.profile && profile != current && (begins || !held.empty())) {
        current = profile;
        if (!store_held() && !begins) {
            return false;
        }
    }
    if (profile == current) {
        return store(img, plan.alarm || profile == RECORD_ALARM ? RECORDED_ALARM : RECORDED_NORMAL);
    }
    if (profile == RECORD_ALARM && plan.held_seconds > 0) {
        held.add(img, plan.held_seconds);
    } else {
        imgrequest_release_image_structure(img);
    }
    return true;
}

// Pictures are shared: only a copy of the header can say why this consumer gets it.
bool recorded_camera::store(IMG_STRUCT* img, uint32_t flags) {
    if (flags == RECORDED_NORMAL) {
        return target.take(img);
    }
    IMG_STRUCT* marked = copy_image_header(img);
    if (!marked) {
        return false;
    }
    marked->pic->flags |= flags;
    imgrequest_hold_image_structure(marked);
    if (!target.take(marked)) {
        imgrequest_release_image_structure(marked);
        return false;
    }
    imgrequest_release_image_structure(img);
    return true;
}

// True when a decoder can go on behind them.
bool recorded_camera::store_held() {
    const std::vector<IMG_STRUCT*> pictures = held.take_all();
    bool whole = true;
    for (IMG_STRUCT* img : pictures) {
        uint32_t flags = RECORDED_PRETRIGGER;
        flags |= img == pictures.front() ? PIC_PRETRIGGER_BEGINS : 0;
        flags |= img == pictures.back() ? PIC_PRETRIGGER_ENDS : 0;
        whole = (whole || vid_format_is_key(img->pic->vid_format)) && store(img, flags);
        if (!whole) {
            target.missed();
            imgrequest_release_image_structure(img);
        }
    }
    return whole;
}
