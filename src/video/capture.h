#pragma once

// Frames from the cameras. A request takes the next frame of its camera; all requests for the same frame
// share one buffer, which returns to its camera when the last user lets go.

#include "base/cameranumber.h"
#include "board/media/codec_calls.h"
#include "board/media/frame.h"

#include <cstdint>
#include <memory>

struct captured_frame {
    codec_image* image; // in memory that the codec processor reaches
    frame_view view;
    uint64_t tick; // of timerfn_now64()
    int64_t clock; // of the unit in ms, when it came
};
using captured = std::shared_ptr<const captured_frame>;

class capture_client {
  public:
    virtual ~capture_client() = default;
    // On the camera's own thread, so it must not wait. Null: the camera has no signal.
    virtual void frame_captured(captured frame) = 0;
};

void cgrab_init();
int cgrab_request(camera_number camera, std::shared_ptr<capture_client> client); // 0 or -1
void cgrab_cancel(camera_number camera, const capture_client* client);

// A piece of memory that the codec processor reaches, aligned for its frames. Null when there is none.
std::shared_ptr<uint8_t> codec_buffer(size_t size);

// One that grows, and is never given back before a call that may use it has ended.
struct call_buffer {
    std::shared_ptr<uint8_t> bytes;
    size_t size = 0;

    bool hold(size_t wanted) {
        if (size < wanted) {
            bytes = codec_buffer(wanted + wanted / 4);
            size = bytes ? wanted + wanted / 4 : 0;
        }
        return bytes != nullptr;
    }
};
