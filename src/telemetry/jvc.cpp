// JVC: packets of six or seven bytes without a checksum

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>

namespace {

constexpr int PRESETS = 99, CLEARED_PRESETS = 63;

std::array<int, MAX_CAMERAS> patrols; // that run, also after the camera was moved
std::array<bool, MAX_CAMERAS> auto_irises;

int press(const tlm_cam_t& camera, int code) {
    return tlm_send(camera, tlm_bytes({0xB1, 0x01, tlm_address(camera), 0x82, 0x45, code}));
}

tlm_piece with_data(const tlm_cam_t& camera, int group, int code, int data) {
    return {tlm_bytes({0xB1, 0x01, tlm_address(camera), 0x83, group, code, data})};
}

int send(const tlm_cam_t& camera, int group, int code, int data) {
    return tlm_send(camera, {{with_data(camera, group, code, data)}});
}

int patrol(const tlm_cam_t& camera, int route) {
    if (route < 0 || route > 3) {
        return TLM_BAD_PARAMETER;
    }
    patrols[camera.number.index()] = route;
    return route == 0
               ? send(camera, 0x42, 0x26, 0)
               : tlm_send(camera,
                          {{with_data(camera, 0x42, 0x26, 1), with_data(camera, 0x42, 0x27, route - 1)}});
}

// The codes of the movements, in the order of the operations
constexpr int codes[] = {0x0C, 0x0D, 0x0E, 0x0A, 0x09, 0x0B, 0x06, 0x07,
                         0x08, 0x01, 0x00, 0x02, 0x03, 0x04, 0x05, 0x0F};

int move(const tlm_cam_t& camera, tlm_op operation) {
    const int code = codes[int(operation) - int(tlm_op::zoom_in)];
    int data = -1;
    switch (operation) {
    case tlm_op::pan_left:
    case tlm_op::pan_right:
        data = camera.pan_speed | 0x10;
        break;
    case tlm_op::tilt_up:
    case tlm_op::tilt_down:
        data = camera.tilt_speed | 0x10;
        break;
    case tlm_op::zoom_in:
    case tlm_op::zoom_out:
        data = camera.zoom_speed / 4;
        break;
    case tlm_op::focus_near:
    case tlm_op::focus_far:
        return send(camera, 0x45, code, camera.focus_speed / 4);
    default:
        return press(camera, code);
    }
    if (patrols[camera.number.index()] != 0) {
        patrol(camera, 0);
    }
    return send(camera, 0x45, code, data);
}

int change_speed(const tlm_cam_t& camera, uint32_t way, tlm_op operation, uint32_t back,
                 tlm_op operation_back) {
    return camera.motion & way    ? move(camera, operation)
           : camera.motion & back ? move(camera, operation_back)
                                  : TLM_SUCCESS;
}

int control_aux(const tlm_cam_t& camera, int number, bool on) {
    return number < 1 || number > 3 ? TLM_BAD_PARAMETER : send(camera, 0x45, 0x18 + number, on);
}

int send_preset(const tlm_cam_t& camera, int group, int code, int preset, int most = PRESETS) {
    return preset < 0 || preset > most ? TLM_BAD_PARAMETER : send(camera, group, code, preset);
}

} // namespace

int jvc_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    switch (operation) {
    case tlm_op::aux_control:
        return control_aux(camera, first, second != 0);
    case tlm_op::goto_preset:
        return send_preset(camera, 0x42, 0x00, first);
    case tlm_op::store_preset:
        return send_preset(camera, 0x45, 0x28, first);
    case tlm_op::clear_preset:
        return send_preset(camera, 0x45, 0x1D, first, CLEARED_PRESETS);
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::tilt_speed:
        return change_speed(camera, TLM_TILT_UP, tlm_op::tilt_up, TLM_TILT_DOWN, tlm_op::tilt_down);
    case tlm_op::pan_speed:
        return change_speed(camera, TLM_PAN_LEFT, tlm_op::pan_left, TLM_PAN_RIGHT, tlm_op::pan_right);
    case tlm_op::zoom_speed:
        return change_speed(camera, TLM_ZOOM_IN, tlm_op::zoom_in, TLM_ZOOM_OUT, tlm_op::zoom_out);
    case tlm_op::focus_speed:
        return change_speed(camera, TLM_FOCUS_NEAR, tlm_op::focus_near, TLM_FOCUS_FAR, tlm_op::focus_far);
    case tlm_op::autopan:
        return send(camera, 0x42, 0x19, first != 0);
    case tlm_op::auto_focus:
        return press(camera, 0x1F);
    case tlm_op::auto_iris: {
        bool& on = auto_irises[camera.number.index()];
        on = !on;
        return send(camera, 0x42, 0x11, on);
    }
    case tlm_op::menu_activate:
    case tlm_op::menu_exit:
        return press(camera, 0x29);
    case tlm_op::menu_item_select:
        return press(camera, 0x2A);
    case tlm_op::init:
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? move(camera, operation) : TLM_UNSUPPORTED;
    }
}
