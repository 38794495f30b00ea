#include "pictures/imgrequest.h"

#include "os/log.h"
#include "pictures/buffqueue.h"
#include "sysvars/unitvars.h"
#include "video/cameras.h"

#include <array>
#include <list>
#include <mutex>

struct attachment {
    picture_reader& reader;
    stream_request_record request;
    bool incomplete = true; // what follows builds on a picture that it doesn't have
    bool asked = true;      // for a key picture
    bool begun = false;
    bool excused = false; // that picture never came here
};

namespace {

constexpr int LARGEST_PICTURE = 524288;

// Pictures are handed out under the lock, and nothing that is called there waits.
struct stream_readers {
    std::mutex lock;
    std::list<attachment> attachments;
};
using camera_readers = std::array<stream_readers, STREAM_COUNT>;
std::array<camera_readers, MAX_CAMERAS>& readers = *new std::array<camera_readers, MAX_CAMERAS>;

stream_readers* readers_of(camera_number camera, int stream) {
    const bool is_there = camera.is_valid() && stream >= 0 && stream < STREAM_COUNT;
    return is_there ? &readers[camera.index()][size_t(stream)] : nullptr;
}

stream_readers& readers_of(const attachment& reader) {
    return *readers_of(camera_number(reader.request.server_camera), int(reader.request.stream));
}

void ask_for_key(const attachment& reader) {
    stream_request_record request = reader.request;
    request.flags |= STREAM_RESTART;
    img_stream_request(request);
}

void miss(attachment& to) {
    ++dropped_img_requests;
    to.incomplete = true;
    to.asked = to.excused = false;
    to.reader.missed();
}

void deliver(attachment& to, IMG_STRUCT* img) {
    const bool has_data = img->pic->size > 0;
    if (has_data && to.incomplete && !vid_format_is_key(img->pic->vid_format)) {
        if (to.begun && !to.excused) {
            to.reader.missed();
        }
        if (!to.asked && to.reader.has_room()) {
            to.asked = true;
            ask_for_key(to);
        }
        return;
    }
    imgrequest_hold_image_structure(img); // before the reader can release it
    if (to.reader.take(img)) {
        to.incomplete = to.incomplete && !has_data;
        to.begun = true;
    } else {
        imgrequest_release_image_structure(img);
        miss(to);
    }
}

} // namespace

void imgrequest_init() {
    set_max_pic_size(LARGEST_PICTURE);
    if (!img_heap_create()) {
        log_printf(LOG_ERROR, "IMGREQUEST: no memory for pictures\n");
    }
}

attachment* imgrequest_attach(const stream_request_record& request, picture_reader& reader) {
    stream_readers* to = readers_of(camera_number(request.server_camera), int(request.stream));
    if (!to) {
        log_printf(LOG_DEBUG, "IMGREQUEST: no stream %d of camera %d\n", int(request.stream),
                   int(request.server_camera));
        return nullptr;
    }
    attachment* made = nullptr;
    {
        std::lock_guard guard(to->lock);
        made = &to->attachments.emplace_back(attachment{reader, request});
        made->request.state = STREAM_OPEN;
    }
    img_stream_request(made->request);
    return made;
}

void imgrequest_detach(attachment* reader) {
    stream_request_record request = reader->request;
    stream_readers& from = readers_of(*reader);
    {
        std::lock_guard guard(from.lock);
        from.attachments.remove_if([reader](const attachment& entry) { return &entry == reader; });
    }
    request.state = STREAM_CLOSE;
    img_stream_request(request);
}

void imgrequest_restart_attachment(attachment* reader) {
    {
        std::lock_guard guard(readers_of(*reader).lock);
        reader->incomplete = reader->asked = true;
    }
    ask_for_key(*reader);
}

void imgrequest_distribute_img_struct(camera_number camera, int stream, IMG_STRUCT* img) {
    imgrequest_hold_image_structure(img); // for as long as it is handed out
    if (stream_readers* to = readers_of(camera, stream)) {
        std::lock_guard guard(to->lock);
        for (attachment& reader : to->attachments) {
            deliver(reader, img);
        }
    }
    imgrequest_release_image_structure(img);
}

void imgrequest_picture_lost(camera_number camera, int stream) {
    if (stream_readers* to = readers_of(camera, stream)) {
        std::lock_guard guard(to->lock);
        for (attachment& reader : to->attachments) {
            miss(reader);
        }
    }
}

void imgrequest_picture_missing(camera_number camera, int stream) {
    if (stream_readers* to = readers_of(camera, stream)) {
        std::lock_guard guard(to->lock);
        for (attachment& reader : to->attachments) {
            reader.excused = reader.excused || !reader.incomplete;
            reader.incomplete = true;
            reader.asked = false;
        }
    }
}

int imgrequest_return_image_structures(int queue) {
    int count = 0;
    void* entry = nullptr;
    int flags = 0;
    while (buffqueue_entries(queue) > 0 && buffqueue_read(queue, &entry, &flags) >= 0) {
        if (!(flags & BUFFQUEUE_MARKER)) {
            imgrequest_release_image_structure(static_cast<IMG_STRUCT*>(entry));
            ++count;
        }
    }
    return count;
}
