#include "video/capture.h"

#include "board/media/camera.h"
#include "board/memory.h"
#include "os/heap.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "video/dmsd.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

namespace {

constexpr size_t ALIGNMENT = 64;
constexpr int MOST_BUFFERS = 12; // of one camera, in use or free

class camera_capture {
  public:
    void set_input(int number) {
        transfer.input = number;
        transfer.done = [](port_transfer* done, port_status status) {
            cameras[done->input].field_done(status);
        };
    }

    void add(std::shared_ptr<capture_client> client) {
        std::lock_guard guard(lock);
        requests.push_back(std::move(client));
        start();
    }

    void cancel(const capture_client* client) {
        std::shared_ptr<capture_client> cancelled; // let go of it without the lock
        std::lock_guard guard(lock);
        const auto found = std::ranges::find(requests, client, &std::shared_ptr<capture_client>::get);
        if (found != requests.end()) {
            cancelled = std::move(*found);
            requests.erase(found);
        }
    }

    // Whoever waits for a camera without a signal is told every second.
    void check_signal() {
        std::vector<std::shared_ptr<capture_client>> waiting;
        {
            std::lock_guard guard(lock);
            start(); // there may have been no memory before
            if (!requests.empty() && dmsd_check_video_present(0, transfer.input, 0) != 1) {
                waiting.swap(requests);
            }
        }
        for (const auto& client : waiting) {
            client->frame_captured(nullptr);
        }
    }

    static std::array<camera_capture, CAMERA_MAX_INPUTS>& cameras;

  private:
    // Queues a transfer for the waiting requests when there is a buffer for it. Called with the lock.
    void start() {
        if (active || requests.empty()) {
            return;
        }
        if (wanted_size == 0) {
            frame_view largest{nullptr, 704, 576};
            dmsd_get_max_res(0, transfer.input, &largest.width, &largest.height);
            wanted_size = largest.size();
        }
        buffer = take_buffer();
        if (buffer) {
            active = true;
            transfer.buffer = buffer + ALIGNMENT;
            transfer.capacity = buffer_size;
            port_queue(&transfer);
        }
    }

    uint8_t* take_buffer() {
        if (buffer_size != wanted_size) {
            discard_free();
            buffer_size = wanted_size;
        }
        if (!free_buffers.empty()) {
            uint8_t* taken = free_buffers.back();
            free_buffers.pop_back();
            return taken;
        }
        if (buffers >= MOST_BUFFERS) {
            return nullptr; // the next one that returns goes on
        }
        auto* taken = static_cast<uint8_t*>(OS_MEM_ALLOC(buffer_size + ALIGNMENT));
        buffers += taken ? 1 : 0;
        return taken;
    }

    void discard(uint8_t* old) {
        OS_MEM_FREE(old);
        --buffers;
    }

    void discard_free() {
        for (uint8_t* old : free_buffers) {
            discard(old);
        }
        free_buffers.clear();
    }

    void field_done(port_status status) {
        std::vector<std::shared_ptr<capture_client>> served;
        captured frame;
        {
            std::lock_guard guard(lock);
            active = false;
            if (status != PORT_DONE) {
                wanted_size = transfer.frame.size(); // the source has changed its size
                discard(buffer);
                start();
                return;
            }
            frame = make_frame();
            served.swap(requests);
        }
        for (const auto& client : served) {
            client->frame_captured(frame);
        }
    }

    captured make_frame() {
        auto* image = reinterpret_cast<codec_image*>(buffer);
        *image = {uint32_t(transfer.frame.width), uint32_t(transfer.frame.height),
                  memory_address(transfer.buffer)};
        const auto* made =
            new captured_frame{image, transfer.frame, timerfn_now64(), timerfn_clock() - transfer.age};
        return {made, [this, size = buffer_size](const captured_frame* frame) {
                    give_back(reinterpret_cast<uint8_t*>(frame->image), size);
                    delete frame;
                }};
    }

    void give_back(uint8_t* returned, size_t size) {
        std::lock_guard guard(lock);
        if (size == buffer_size) {
            free_buffers.push_back(returned);
        } else {
            discard(returned);
        }
        start();
        if (!active) { // nobody watches any more
            discard_free();
        }
    }

    std::mutex lock;
    std::vector<std::shared_ptr<capture_client>> requests;
    port_transfer transfer;
    bool active = false;
    uint8_t* buffer = nullptr;
    size_t buffer_size = 0;
    size_t wanted_size = 0;
    int buffers = 0;
    std::vector<uint8_t*> free_buffers;
};

std::array<camera_capture, CAMERA_MAX_INPUTS>& camera_capture::cameras =
    *new std::array<camera_capture, CAMERA_MAX_INPUTS>;

} // namespace

void cgrab_init() {
    for (int input = 0; input < CAMERA_MAX_INPUTS; ++input) {
        camera_capture::cameras[input].set_input(input);
    }
    timerfn_add_second_hook(
        [](int32_t, uintptr_t) {
            for (camera_capture& camera : camera_capture::cameras) {
                camera.check_signal();
            }
        },
        0);
}

int cgrab_request(camera_number camera, std::shared_ptr<capture_client> client) {
    if (!camera.is_valid() || !(dmsd_get_chan_mask() >> camera.index() & 1)) {
        log_printf(LOG_DEBUG, "CGRAB: Bad camera number requested on this codec (%d, avail mask 0x%X)\n",
                   camera.number(), dmsd_get_chan_mask());
        return -1;
    }
    camera_capture::cameras[camera.index()].add(std::move(client));
    return 0;
}

void cgrab_cancel(camera_number camera, const capture_client* client) {
    camera_capture::cameras[camera.index()].cancel(client);
}

std::shared_ptr<uint8_t> codec_buffer(size_t size) {
    return {static_cast<uint8_t*>(OS_MEM_ALLOC(size)), [](uint8_t* block) { OS_MEM_FREE(block); }};
}
