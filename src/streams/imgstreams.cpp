#include "streams/imgstreams.h"

#include "base/format.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"
#include "os/timerfn.h"
#include "pictures/imgrequest.h"
#include "pictures/picture.h"
#include "streams/datamessage.h"
#include "streams/localstreams.h"
#include "streams/stream.h"
#include "video/cameras.h"
#include "video/resolution.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <list>
#include <mutex>

namespace {

constexpr size_t STREAM_SIZE = 16 << 20;
constexpr uint32_t SECOND = 1000;
constexpr uint32_t IDLE_TIME = 30 * SECOND; // then the stream from another unit is closed
constexpr uint32_t STATISTICS_INTERVAL = 60 * SECOND;
constexpr const char* LOCAL_STREAM = "/local/image";

struct receiver {
    std::string path;
    stream_record* stream = nullptr; // none yet while it can't be opened
    uint64_t bytes = 0;              // since the last statistics
    uint32_t last_use = timerfn_now();
};

struct stored_request {
    stream_request_record request{};
    int users = 0;
    receiver* sent_to = nullptr;
    bool due = false; // to be sent, though the stream is open
};

std::mutex lock;
std::condition_variable& changed = *new std::condition_variable;
std::deque<stream_request_record>& requests = *new std::deque<stream_request_record>;
std::array<std::string, MAX_CAMERAS>& paths = *new std::array<std::string, MAX_CAMERAS>; // not of own inputs
bool data_waits = false;

// Changed by the receiving thread alone, with the lock
std::list<receiver>& receivers = *new std::list<receiver>;
std::array<std::array<stored_request, STREAM_COUNT>, MAX_CAMERAS> stored;

std::atomic<int32_t> statistics = 0; // img_stream_stats

camera_number camera_of(const stream_request_record& request) {
    const bool is_served = get_stream_class(int(request.stream)) == 2;
    return camera_number(int(is_served ? request.source_camera : request.server_camera));
}

std::string path_of(camera_number camera) {
    if (is_local_camera(camera)) {
        return LOCAL_STREAM;
    }
    std::lock_guard guard(lock);
    return get_cam_mode(camera) == CAMERA_UNUSED ? "" : paths[camera.index()];
}

void open_receiver(receiver& from) {
    int error = 0;
    from.stream = stream_open(from.path, STREAM_READ, STREAM_SIZE, &error);
    if (from.stream) {
        stream_set_notify(from.stream, [] {
            std::lock_guard guard(lock);
            data_waits = true;
            changed.notify_one();
        });
    }
}

// What brings the pictures of a camera now; null when nothing does.
receiver* receiver_of(camera_number camera) {
    const std::string path = path_of(camera);
    if (path.empty()) {
        return nullptr;
    }
    const auto found = std::ranges::find(receivers, path, &receiver::path);
    receiver* from = found != receivers.end() ? &*found : nullptr;
    if (!from) {
        std::lock_guard guard(lock);
        from = &receivers.emplace_back(receiver{.path = path});
    }
    if (!from->stream) {
        open_receiver(*from);
    }
    return from->stream ? from : nullptr;
}

int send(const receiver& to, stream_request_record request) {
    return stream_ioctl(to.stream, STREAM_READ, STREAM_REQUEST, &request);
}

// Brings the stream into the state that its users want.
void serve(stored_request& known) {
    if (known.users == 0 && !known.sent_to) {
        return;
    }
    stored_request now = known;
    receiver* from = now.users > 0 ? receiver_of(camera_of(now.request)) : nullptr;
    if (now.sent_to && now.sent_to != from) {
        now.request.state = STREAM_CLOSE;
        send(*now.sent_to, now.request);
        now.sent_to = nullptr;
    }
    if (from && (!now.sent_to || now.due)) {
        now.request.state = now.sent_to ? now.request.state : STREAM_OPEN;
        now.due = send(*from, now.request) != 0;
        now.sent_to = now.due ? nullptr : from;
        now.request.state = STREAM_OPEN;
        now.request.flags &= ~STREAM_RESTART;
    }
    std::lock_guard guard(lock);
    known = now;
}

// Whoever comes to an open stream gets a key picture.
void take_request(const stream_request_record& request) {
    stored_request& known = stored[camera_of(request).index()][request.stream];
    {
        std::lock_guard guard(lock);
        const bool comes = request.state == STREAM_OPEN && !(request.flags & STREAM_RESTART);
        if (request.state == STREAM_CLOSE) {
            known.users -= known.users > 0 ? 1 : 0;
        } else if (known.users > 0 && request.state == STREAM_OPEN) {
            known.request.flags |= STREAM_RESTART;
            known.due = true;
        } else if (known.users > 0 || comes) {
            known.request = request;
            known.request.state = STREAM_CHANGE; // it may not be closed yet
            known.due = true;
        }
        known.users += comes ? 1 : 0;
    }
    serve(known);
}

void serve_all() {
    for (auto& camera : stored) {
        for (stored_request& known : camera) {
            serve(known);
        }
    }
}

bool is_used(const receiver& from) {
    return std::ranges::any_of(stored, [&from](const auto& camera) {
        return std::ranges::find(camera, &from, &stored_request::sent_to) != camera.end();
    });
}

// Nobody wants a picture of the other unit any more.
void close_idle() {
    for (auto from = receivers.begin(); from != receivers.end();) {
        const auto next = std::next(from);
        if (!from->stream || from->stream->type == STREAM_LOCAL || is_used(*from)) {
            from->last_use = timerfn_now();
        } else if (timerfn_elapsed(from->last_use) >= IDLE_TIME) {
            log_printf(LOG_DEBUG, "IMG_STREAMS: closing '%s'\n", from->path.c_str());
            stream_close(from->stream, STREAM_READ);
            std::lock_guard guard(lock);
            receivers.erase(from);
        }
        from = next;
    }
}

bool is_sound(const IMG_STRUCT& img, size_t size) {
    const pic_struct& header = *img.pic;
    return size >= sizeof header && header.camera().is_valid() &&
           header.start_offset <= size - sizeof header && img.total() <= size;
}

bool is_wanted(const receiver& from, camera_number camera, uint32_t stream) {
    return stored[camera.index()][stream].sent_to == &from;
}

// There is no memory for it, but its readers must know.
void lose_message(receiver& from) {
    struct {
        data_message message;
        pic_struct header;
    } start{};
    stream_read(from.stream, &start, sizeof start);
    if (start.message.type == DATA_VIDEO) {
        imgrequest_picture_lost(start.header.camera(), int(start.message.stream));
    }
}

void receive_message(receiver& from, size_t size) {
    IMG_STRUCT* img = size > sizeof(data_message) ? create_image_structure(size) : nullptr;
    if (!img) {
        lose_message(from);
        return;
    }
    auto* message =
        reinterpret_cast<data_message*>(reinterpret_cast<uint8_t*>(img->pic) - sizeof(data_message));
    const bool came = stream_read(from.stream, message, size) == int(size);
    from.bytes += size;
    if (!came) {
        log_printf(LOG_DEBUG, "IMG_STREAMS: the sender has gone\n");
    } else if (message->magic != DATA_MESSAGE_MAGIC) {
        log_printf(LOG_DEBUG, "IMG_STREAMS: invalid magic\n");
    } else if (message->type != DATA_VIDEO) {
        log_printf(LOG_DEBUG, "IMG_STREAMS: data type %d unknown\n", int(message->type));
    } else if (message->stream < STREAM_COUNT && is_sound(*img, size - sizeof(data_message)) &&
               is_wanted(from, img->pic->camera(), message->stream)) {
        if (message->flags & DATA_AFTER_GAP) {
            imgrequest_picture_missing(img->pic->camera(), int(message->stream));
        }
        if (message->flags & DATA_AFTER_LOSS) {
            imgrequest_picture_lost(img->pic->camera(), int(message->stream));
        }
        img->frame_tag = message->stream << 16;
        imgrequest_distribute_img_struct(img->pic->camera(), int(message->stream), img);
        return;
    }
    destroy_image_structure(img);
}

size_t next_size(const receiver& from) {
    stream_answer answer{};
    stream_ioctl(from.stream, STREAM_READ, STREAM_GET_LEVEL, &answer);
    return answer.value;
}

void show_statistics() {
    for (receiver& from : receivers) {
        if (statistics) {
            log_printf(LOG_DEBUG, "IMG_STREAMS: STATS %s = TOTAL %dk, VID %dk\n", from.path.c_str(),
                       int(from.bytes / 1024), int(from.bytes / 1024));
        }
        from.bytes = 0;
    }
}

void receive_thread() {
    uint32_t last_pass = timerfn_now(), last_statistics = last_pass;
    for (;;) {
        std::deque<stream_request_record> taken;
        {
            std::unique_lock guard(lock);
            os_wait_for(changed, guard, std::chrono::milliseconds(SECOND),
                        [] { return data_waits || !requests.empty(); });
            data_waits = false;
            taken.swap(requests);
        }
        std::ranges::for_each(taken, take_request);
        if (timerfn_elapsed(last_pass) >= SECOND) {
            last_pass = timerfn_now();
            serve_all();
            close_idle();
        }
        for (receiver& from : receivers) {
            while (const size_t size = from.stream ? next_size(from) : 0) {
                receive_message(from, size);
            }
        }
        if (timerfn_elapsed(last_statistics) >= STATISTICS_INTERVAL) {
            last_statistics = timerfn_now();
            show_statistics();
        }
    }
}

std::string describe(const stream_request_record& request) {
    static constexpr const char* qualities[] = {"HI", "MED", "LO"};
    const double rate = request.interval ? 1000.0 / request.interval : 25;
    return strprintf("\tCamera %d (%d, %d), state 0x%X, flags 0x%08X, %s, %s, %.*f pps, %d%s\r\n",
                     int(request.server_camera), int(request.source_camera), int(request.stream),
                     int(request.state), request.flags, qualities[std::min(request.quality, 2u)],
                     get_resolution_name(int(request.resolution)), request.interval > 1000 ? 2 : 0, rate,
                     int(request.target / 1024), request.compression > 1 ? "k" : "");
}

std::string describe_requests(const receiver& from) {
    std::string lines;
    for (const auto& camera : stored) {
        for (const stored_request& known : camera) {
            lines += known.sent_to == &from ? describe(known.request) : "";
        }
    }
    return lines;
}

void list_requests(tn_session&) {
    std::string text;
    {
        std::lock_guard guard(lock);
        for (const receiver& from : receivers) {
            const std::string lines = describe_requests(from);
            if (!lines.empty()) {
                text += "Image stream " + from.path + ", host open, slave open, error count 0\r\n" + lines;
            }
        }
    }
    console_printf("%s", text.empty() ? "No image streams activated\r\n" : text.c_str());
}

} // namespace

void img_streams_init() {
    open_receiver(receivers.emplace_back(receiver{.path = LOCAL_STREAM}));
    tn_cmd_add("IMG_STREAMS", list_requests, "List active image streams\r\n");
    create_sysvar(SV_IMAGE, {"img_stream_stats", statistics});
    zqthread_create("streamrx", receive_thread);
}

void img_stream_set_path(camera_number camera, std::string_view path) {
    std::lock_guard guard(lock);
    paths[camera.index()] = path;
}

int img_stream_request(const stream_request_record& request) {
    const camera_number camera = camera_of(request);
    if (!camera.is_valid() || !get_stream_class(int(request.stream))) {
        log_printf(LOG_DEBUG, "IMG_STREAMS: Error in img_stream_request() - camera=%d\n", camera.number());
        return -1;
    }
    std::lock_guard guard(lock);
    requests.push_back(request);
    changed.notify_one();
    return 0;
}

void img_stream_tell_failure(camera_number camera, uint32_t stream) {
    constexpr uint32_t NO_SIGNAL = 2;
    pic_struct header{};
    header.version = PIC_VERSION;
    header.cam = camera.number();
    pic_header_fill_now(&header, PIC_CAMERA_FAILED);
    header.flags = NO_SIGNAL;
    const std::string text = stream_header_text(header, 0);
    header.start_offset = uint32_t(text.size());
    if (IMG_STRUCT* img = create_image_structure(sizeof(data_message) + sizeof header + text.size())) {
        *img->pic = header;
        std::memcpy(img->pic + 1, text.data(), text.size());
        img->frame_tag = stream << 16;
        imgrequest_distribute_img_struct(camera, int(stream), img);
    }
}
