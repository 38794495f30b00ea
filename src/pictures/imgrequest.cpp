#include "pictures/imgrequest.h"

#include "os/log.h"
#include "pictures/buffqueue.h"
#include "pictures/pictext.h"

#include <algorithm>
#include <array>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

struct attachment {
    int queue;
    attachment_notify notify;
    uintptr_t argument;
    uint32_t flags;
    stream_request_record request; // sent when it was attached; its camera is 0 without one
};

namespace {

constexpr int LARGEST_PICTURE = 524288;

struct requester {
    const char* name;
    mask64 cameras;
    int stream;
    stream_describer describe;
    std::list<attachment> attachments;
};

// One lock for all: pictures are handed out under it, and nothing that is called there waits.
std::mutex requesters_lock;
std::array<std::unique_ptr<requester>, MAX_REQUESTERS>& requesters =
    *new std::array<std::unique_ptr<requester>, MAX_REQUESTERS>;
std::vector<int>& active = *new std::vector<int>; // those with attachments

bool has_camera(mask64 cameras, int camera) {
    return camera >= 1 && camera <= 64 && cameras.bits() >> (camera - 1) & 1;
}

requester* find(int handle) {
    return handle >= 0 && handle < MAX_REQUESTERS ? requesters[handle].get() : nullptr;
}

// The request that opens the stream of the requester's lowest camera
stream_request_record make_request(const requester& from) {
    stream_request_record request{};
    if (from.describe && from.cameras.bits() != 0) {
        request = from.describe(mask64_first(from.cameras) + 1, from.stream);
        request.state = STREAM_OPEN;
    }
    return request;
}

// A reader that lost pictures goes on with one that a decoder can begin with.
bool takes(const attachment& reader, const IMG_STRUCT& img) {
    if (reader.flags & ATTACH_DISABLED && !(reader.flags & ATTACH_PENDING)) {
        return false;
    }
    return !(reader.flags & ATTACH_PENDING) || !(reader.flags & ATTACH_RESTART) || img.pic->size <= 0 ||
           vid_format_is_key(img.pic->vid_format);
}

void deliver(attachment& reader, IMG_STRUCT* img) {
    if (!takes(reader, *img)) {
        return;
    }
    imgrequest_hold_image_structure(img); // before the reader can release it
    const int result = buffqueue_write(reader.queue, img, int(img->total()));
    if (result >= 0) {
        reader.flags = (reader.flags & ~(ATTACH_DISABLED | ATTACH_PENDING)) | ATTACH_WRITTEN;
    } else {
        --img->usage;
        if (result != BUFFQUEUE_FULL) {
            log_printf(LOG_DEBUG,
                       "IMGREQUEST: distribute_img_struct: failed to write to buffer, error %d/%s\n", result,
                       buffqueue_error_text(result));
        }
        const bool goes_on = result == BUFFQUEUE_FULL && reader.flags & ATTACH_RESTART;
        reader.flags = (reader.flags & ~ATTACH_PENDING) | ATTACH_DISABLED;
        if (goes_on) {
            reader.flags |= ATTACH_PENDING;
        }
    }
    if (reader.notify) {
        reader.notify(reader.argument, result);
    }
}

} // namespace

void imgrequest_init() {
    set_max_pic_size(LARGEST_PICTURE);
    if (!img_heap_create()) {
        log_printf(LOG_ERROR, "IMGREQUEST: no memory for pictures\n");
    }
}

int imgrequest_create_requester(const char* name, mask64 cameras, int stream, stream_describer describe) {
    std::lock_guard guard(requesters_lock);
    const auto slot = std::ranges::find_if(requesters, [](const auto& entry) { return !entry; });
    if (slot == requesters.end()) {
        log_printf(LOG_DEBUG, "IMGREQUEST: No spare entries found in imgrequest_create_requester()\n");
        return -1;
    }
    *slot = std::make_unique<requester>(requester{name, cameras, stream, describe, {}});
    return int(slot - requesters.begin());
}

int imgrequest_destroy_requester(int handle) {
    std::lock_guard guard(requesters_lock);
    const requester* old = find(handle);
    if (!old) {
        return -1;
    }
    if (!old->attachments.empty()) {
        log_printf(LOG_DEBUG,
                   "IMGREQUEST: imgrequest_destroy_requester, handle = %d, unable to destroy %d attachments "
                   "still active\n",
                   handle, int(old->attachments.size()));
        return -1;
    }
    requesters[handle].reset();
    return 0;
}

int imgrequest_set_cameras(int handle, mask64 cameras) {
    std::lock_guard guard(requesters_lock);
    requester* changed = find(handle);
    if (!changed) {
        return -1;
    }
    changed->cameras = cameras;
    return 0;
}

attachment* imgrequest_attach_to_requester(int handle, int queue, attachment_notify notify,
                                           uintptr_t argument, uint32_t flags) {
    attachment* reader = nullptr;
    stream_request_record request{};
    {
        std::lock_guard guard(requesters_lock);
        requester* to = find(handle);
        if (!to) {
            log_printf(LOG_DEBUG,
                       "IMGREQUEST: imgrequest_attach_to_requester failed, image requester %d is invalid\n",
                       handle);
            return nullptr;
        }
        request = make_request(*to);
        reader = &to->attachments.emplace_back(
            attachment{queue, notify, argument, flags | ATTACH_PENDING, request});
        if (to->attachments.size() == 1) {
            active.push_back(handle);
        }
    }
    if (request.source_camera != 0) {
        img_stream_request(request);
    }
    return reader;
}

int imgrequest_detach_from_requester(int handle, attachment* reader) {
    stream_request_record request{};
    {
        std::lock_guard guard(requesters_lock);
        requester* from = find(handle);
        const auto is_reader = [reader](const attachment& entry) { return &entry == reader; };
        if (!from || std::ranges::none_of(from->attachments, is_reader)) {
            log_printf(LOG_DEBUG,
                       "IMGREQUEST: imgrequest_detach_from_requester failed, image requester %d, attachment "
                       "%p was not found in the attachment list is NULL\n",
                       handle, static_cast<void*>(reader));
            return -1;
        }
        request = reader->request;
        from->attachments.remove_if(is_reader);
        if (from->attachments.empty()) {
            std::erase(active, handle);
        }
    }
    if (request.source_camera != 0) {
        request.state = STREAM_CLOSE;
        img_stream_request(request);
    }
    return 0;
}

int imgrequest_restart_attachment(int handle, attachment* reader) {
    stream_request_record request{};
    {
        std::lock_guard guard(requesters_lock);
        if (!find(handle)) {
            return -1;
        }
        reader->flags &= ~ATTACH_DISABLED;
        reader->flags |= ATTACH_PENDING;
        request = reader->request;
    }
    request.flags |= STREAM_RESTART;
    return request.source_camera != 0 ? img_stream_request(request) : 0;
}

void imgrequest_disable_attachment(attachment* reader) {
    std::lock_guard guard(requesters_lock);
    reader->flags |= ATTACH_DISABLED;
    reader->flags &= ~ATTACH_PENDING;
}

void imgrequest_distribute_img_struct(int camera, int stream, IMG_STRUCT* img) {
    imgrequest_hold_image_structure(img); // for as long as it is handed out
    {
        std::lock_guard guard(requesters_lock);
        for (const int handle : active) {
            requester& to = *requesters[handle];
            if (to.stream != stream || !has_camera(to.cameras, camera)) {
                continue;
            }
            for (attachment& reader : to.attachments) {
                deliver(reader, img);
            }
        }
    }
    imgrequest_release_image_structure(img);
}

int imgrequest_default_codec_for_camera(int) {
    return 0; // one codec processor serves them all
}
