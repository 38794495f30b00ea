// Sony-232: the lens of a camera block, by VISCA commands that are always the same

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

namespace {

constexpr int GAP = 20;
constexpr int CAMERAS = 16, FIRST_FUNCTION = 100;

tlm_piece command(std::initializer_list<int> words) {
    return {tlm_bytes({0x81, 0x01, 0x04}) + tlm_bytes(words) + '\xFF', GAP};
}

int send(const tlm_cam_t& camera, const tlm_piece& first) {
    return tlm_send(camera, {{first}});
}

int send(const tlm_cam_t& camera, const tlm_piece& first, const tlm_piece& second) {
    return tlm_send(camera, {{first, second}});
}

// What the presets from 100 on do
int do_function(const tlm_cam_t& camera, int preset) {
    if (camera.number.number() > CAMERAS) {
        return TLM_BAD_PARAMETER;
    }
    switch (preset - FIRST_FUNCTION) {
    case 0:
        return send(camera, command({0x47, 4, 0, 0, 0})); // all the way in
    case 1:
        return send(camera, command({0x47, 0, 0, 0, 0})); // and out
    case 2:
        return send(camera, command({0x38, 3})); // focus by hand
    case 3:
        return send(camera, command({0x38, 2})); // by itself
    case 4:
        return send(camera, command({0x39, 0x0A})); // shutter off
    case 5:
        return send(camera, command({0x39, 0})); // on
    case 6:
        return send(camera, command({0x01, 3}), command({0x63, 0})); // infrared light off
    case 7:
        return send(camera, command({0x01, 2}), command({0x63, 4})); // on
    case 8:
        return send(camera, command({0x33, 3})); // against the light off
    case 9:
        return send(camera, command({0x33, 2})); // on
    case 10:
        return send(camera, command({0x34, 3})); // steady picture off
    case 11:
        return send(camera, command({0x34, 2})); // on
    }
    return TLM_BAD_PARAMETER;
}

} // namespace

int visca_driver(const tlm_cam_t& camera, tlm_op operation, int first, int) {
    switch (operation) {
    case tlm_op::goto_preset:
        return do_function(camera, first);
    case tlm_op::zoom_in:
        return send(camera, command({0x15, 2}), command({0x07, 0x27}));
    case tlm_op::zoom_out:
        return send(camera, command({0x15, 2}), command({0x07, 0x37}));
    case tlm_op::zoom_stop:
        return send(camera, command({0x15, 3}), command({0x07, 0}));
    case tlm_op::focus_near:
        return send(camera, command({0x08, 3}));
    case tlm_op::focus_far:
        return send(camera, command({0x08, 2}));
    case tlm_op::focus_stop:
        return send(camera, command({0x08, 0}));
    case tlm_op::init:
    case tlm_op::iris_open:
    case tlm_op::iris_close:
    case tlm_op::iris_stop:
    case tlm_op::send_raw_command:
    case tlm_op::zoom_speed:
    case tlm_op::focus_speed:
    case tlm_op::release:
    case tlm_op::auto_zoom:
    case tlm_op::auto_focus:
    case tlm_op::auto_iris:
        return TLM_SUCCESS;
    default:
        return TLM_UNSUPPORTED;
    }
}
