#include "video/hostdecoder.h"

#include "board/media/camera.h"
#include "video/dmsd.h"

namespace {

constexpr int DECODER_TYPE = 8;

int init(int, int) {
    return 0;
}

int check_video_present(int, int input, int) {
    return camera_get_status(camera_number::at(input)).signal ? 1 : 0;
}

int get_max_res(int, int input, int* width, int* height) {
    const camera_status now = camera_get_status(camera_number::at(input));
    if (now.width == 0) {
        return -1; // no frame has come yet
    }
    *width = now.width;
    *height = now.height;
    return 0;
}

uint32_t get_chan_mask() {
    return ~0u; // cameras on the network may come in through inputs that aren't fitted
}

constexpr dmsd_ops ops = {
    .init = init,
    .check_video_present = check_video_present,
    .get_max_res = get_max_res,
    .get_chan_mask = get_chan_mask,
};

} // namespace

void board_video_input_setup() {
    dmsd_register_driver(0, DECODER_TYPE, &ops);
}
