#include "streams/imgstreams.h"

#include "board/media/camera.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/os.h"
#include "os/timerfn.h"
#include "pictures/imgrequest.h"
#include "pictures/picture.h"
#include "streams/datamessage.h"
#include "streams/stream.h"
#include "video/resolution.h"

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>

namespace {

constexpr size_t STREAM_SIZE = 16 << 20;
constexpr uint32_t STATISTICS_INTERVAL = 60000;
constexpr const char* LOCAL_STREAM = "/local/image";

std::mutex lock;
std::condition_variable& changed = *new std::condition_variable;
std::deque<stream_request_record>& requests = *new std::deque<stream_request_record>;
bool data_waits = false;

struct stored_request {
    stream_request_record request{};
    int users = 0;
};
std::array<std::array<stored_request, STREAM_COUNT>, CAMERA_MAX_INPUTS> stored; // under the lock

std::atomic<int32_t> statistics = 0; // img_stream_stats

// Belong to the thread
stream_record* input = nullptr;
uint64_t total_bytes = 0;
uint32_t statistics_time = 0;

// The first user of a camera's stream opens it, the last one closes it. Whoever comes in between gets a key
// picture.
bool count_users(stream_request_record& request) {
    std::lock_guard guard(lock);
    stored_request& known = stored[request.source_camera - 1][request.stream];
    if (request.state == STREAM_CLOSE) {
        known.users -= known.users > 0 ? 1 : 0;
        if (known.users > 0) {
            return false;
        }
        known.request.state = STREAM_CLOSE;
        return true;
    }
    if (request.state == STREAM_CHANGE && known.users == 0) {
        return false;
    }
    if (request.state == STREAM_OPEN && !(request.flags & STREAM_RESTART) && known.users++ > 0) {
        request.flags |= STREAM_RESTART;
        return true;
    }
    known.request = request;
    known.request.state = STREAM_OPEN;
    return true;
}

void serve(stream_request_record request) {
    if (count_users(request)) {
        stream_ioctl(input, STREAM_READ, STREAM_REQUEST, &request);
    }
}

bool is_sound(const IMG_STRUCT& img, size_t size) {
    const pic_struct& header = *img.pic;
    return size >= sizeof header && header.cam >= 1 && header.cam <= 32 &&
           header.start_offset <= size - sizeof header && img.total() <= size;
}

void receive_message(size_t size) {
    IMG_STRUCT* img = size > sizeof(data_message) ? create_image_structure(size) : nullptr;
    if (!img) {
        uint8_t rest;
        stream_read(input, &rest, 1); // the message is lost
        return;
    }
    auto* message =
        reinterpret_cast<data_message*>(reinterpret_cast<uint8_t*>(img->pic) - sizeof(data_message));
    stream_read(input, message, size);
    total_bytes += size;
    if (message->magic != DATA_MESSAGE_MAGIC) {
        log_printf(LOG_DEBUG, "IMG_STREAMS: invalid magic\n");
    } else if (message->type != DATA_VIDEO) {
        log_printf(LOG_DEBUG, "IMG_STREAMS: data type %d unknown\n", int(message->type));
    } else if (message->stream < STREAM_COUNT && is_sound(*img, size - sizeof(data_message))) {
        img->frame_tag = message->stream << 16;
        imgrequest_distribute_img_struct(img->pic->cam, int(message->stream), img);
        return;
    }
    destroy_image_structure(img);
}

size_t next_size() {
    stream_answer answer{};
    stream_ioctl(input, STREAM_READ, STREAM_GET_LEVEL, &answer);
    return answer.value;
}

void show_statistics() {
    if (timerfn_elapsed(statistics_time) < STATISTICS_INTERVAL) {
        return;
    }
    if (statistics) {
        log_printf(LOG_DEBUG, "IMG_STREAMS: STATS %s = TOTAL %dk, VID %dk\n", LOCAL_STREAM,
                   int(total_bytes / 1024), int(total_bytes / 1024));
    }
    total_bytes = 0;
    statistics_time = timerfn_now();
}

void receive_thread(uintptr_t, uintptr_t) {
    for (;;) {
        std::deque<stream_request_record> taken;
        {
            std::unique_lock guard(lock);
            changed.wait_for(guard, std::chrono::seconds(1), [] { return data_waits || !requests.empty(); });
            data_waits = false;
            taken.swap(requests);
        }
        for (const stream_request_record& request : taken) {
            serve(request);
        }
        while (const size_t size = next_size()) {
            receive_message(size);
        }
        show_statistics();
    }
}

void list_requests(tn_session&) {
    std::lock_guard guard(lock);
    bool any = false;
    for (const auto& camera : stored) {
        for (const stored_request& known : camera) {
            if (known.request.state == STREAM_CLOSE) {
                continue;
            }
            const stream_request_record& request = known.request;
            if (!any) {
                console_printf("Image stream %s, host open, slave open, error count 0\r\n", LOCAL_STREAM);
            }
            any = true;
            const double rate = request.interval ? 1000.0 / request.interval : 25;
            console_printf("\tCamera %d (%d, %d), state 0x%X, flags 0x%08X, %s, %s, %.*f pps, %d%s\r\n",
                           int(request.server_camera), int(request.source_camera), int(request.stream),
                           int(request.state), request.flags,
                           request.quality == 0   ? "HI"
                           : request.quality == 1 ? "MED"
                                                  : "LO",
                           get_resolution_name(int(request.resolution)), request.interval > 1000 ? 2 : 0,
                           rate, int(request.target / 1024), request.compression > 1 ? "k" : "");
        }
    }
    if (!any) {
        console_printf("No image streams activated\r\n");
    }
}

} // namespace

void img_streams_init() {
    static OS_THREAD receiver;
    int error = 0;
    input = stream_open(LOCAL_STREAM, STREAM_READ, STREAM_SIZE, &error);
    stream_set_notify(input, [] {
        std::lock_guard guard(lock);
        data_waits = true;
        changed.notify_one();
    });
    tn_cmd_add("IMG_STREAMS", list_requests, "List active image streams\r\n");
    create_sysvar("img_stream_stats", statistics, 0, SV_IMAGE);
    OS_THREAD_CREATE(&receiver, "streamrx", receive_thread, 0, 0, 0x4000, 10);
}

int img_stream_request(const stream_request_record& request) {
    if (request.source_camera < 1 || int(request.source_camera) > camera_inputs() ||
        !get_stream_class(int(request.stream))) {
        log_printf(LOG_DEBUG, "IMG_STREAMS: Error in img_stream_request() - camera=%d\n",
                   int(request.server_camera));
        return -1;
    }
    std::lock_guard guard(lock);
    requests.push_back(request);
    changed.notify_one();
    return 0;
}
