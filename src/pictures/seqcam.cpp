#include "pictures/seqcam.h"

#include "os/log.h"
#include "os/os.h"
#include "pictures/buffqueue.h"
#include "pictures/profiles.h"
#include "pictures/recordprofiles.h"
#include "video/cameras.h"

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

struct seqcam : picture_reader {
    int queue = -1;
    int profile = 0;
    OS_EVENT_FLAG events;
    std::atomic<uint32_t> lost = 0;

    std::mutex lock;
    std::map<int, std::unique_ptr<live_attachment>> cameras;
    record_share* recording = nullptr;

    bool take(IMG_STRUCT* img) override {
        const bool taken = buffqueue_write(queue, img, int(img->total())) >= 0;
        OS_EVENT_FLAG_SET(&events, SEQCAM_PICTURE, OS_FLAG_OR);
        return taken;
    }
    bool has_room() override { return buffqueue_has_room(queue); }
    void missed() override { ++lost; }
};

seqcam* seqcam_init(const seqcam_settings& settings) {
    const int queue = settings.buffqueue_size > 0 ? buffqueue_create(settings.buffqueue_size) : -1;
    if (queue < 0) {
        log_printf(LOG_DEBUG, "SEQCAM: Couldn't create buffqueue\n");
        return nullptr;
    }
    auto* stream = new seqcam;
    stream->queue = queue;
    stream->profile = settings.profile;
    OS_EVENT_FLAG_CREATE(&stream->events, "SEQCAM");
    if (settings.recording) {
        stream->recording = profile_share_rec(settings.cameras, *stream);
    } else {
        seqcam_set_cameras(stream, settings.cameras);
    }
    return stream;
}

void seqcam_destroy(seqcam* stream) {
    if (stream->recording) {
        profile_detach_share(std::exchange(stream->recording, nullptr));
    }
    seqcam_set_cameras(stream, {});
    imgrequest_return_image_structures(stream->queue);
    buffqueue_delete(stream->queue);
    OS_EVENT_FLAG_DELETE(&stream->events);
    delete stream;
}

void seqcam_set_cameras(seqcam* stream, mask64 cameras) {
    std::lock_guard guard(stream->lock);
    if (stream->recording) {
        profile_share_set_cameras(*stream->recording, cameras);
        return;
    }
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        const auto known = stream->cameras.find(camera);
        if (cameras.has(camera) && known == stream->cameras.end()) {
            stream->cameras[camera] = profile_attach_live(mask64::only(camera), stream->profile, *stream);
        } else if (!cameras.has(camera) && known != stream->cameras.end()) {
            profile_detach_live(std::move(known->second));
            stream->cameras.erase(known);
        }
    }
}

int seqcam_queue(const seqcam* stream) {
    return stream->queue;
}

int seqcam_read(seqcam* stream, IMG_STRUCT** picture, bool* overrun) {
    void* entry = nullptr;
    int flags = 0;
    if (buffqueue_entries(stream->queue) <= 0 || buffqueue_read(stream->queue, &entry, &flags) < 0) {
        return -1;
    }
    *picture = static_cast<IMG_STRUCT*>(entry);
    if (overrun) {
        *overrun = flags & BUFFQUEUE_OVERFLOWED;
    }
    return 0;
}

uint32_t seqcam_lost(const seqcam* stream) {
    return stream->lost;
}

int seqcam_wait_event(seqcam* stream, uint32_t bits, uint32_t* found, int ticks) {
    return OS_EVENT_FLAG_TIMEDWAIT(&stream->events, bits, OS_FLAG_ANY | OS_FLAG_CLEAR, found, ticks);
}

void seqcam_set_event(seqcam* stream, uint32_t bits) {
    OS_EVENT_FLAG_SET(&stream->events, bits, OS_FLAG_OR);
}

void seqcam_flush_camera(seqcam* stream, int camera) {
    std::vector<buffqueue_entry> entries(size_t(buffqueue_size(stream->queue)));
    const int count = buffqueue_get_entries(stream->queue, entries.data(), int(entries.size()));
    for (int index = 0; index < count; ++index) {
        auto* img = static_cast<IMG_STRUCT*>(entries[size_t(index)].pointer);
        if (img->pic->cam == camera && buffqueue_remove(stream->queue, img) >= 0) {
            imgrequest_release_image_structure(img);
        }
    }
}

IMG_STRUCT* seqcam_take_one(int camera, int profile) {
    constexpr int TEN_SECONDS = 1000; // ticks
    seqcam_settings settings;
    settings.cameras = mask64::only(camera);
    settings.profile = profile;
    seqcam* stream = seqcam_init(settings);
    if (!stream) {
        return nullptr;
    }
    uint32_t found = 0;
    IMG_STRUCT* picture = nullptr;
    if (seqcam_wait_event(stream, SEQCAM_PICTURE, &found, TEN_SECONDS) == 0) {
        seqcam_read(stream, &picture);
    }
    seqcam_destroy(stream);
    return picture;
}
