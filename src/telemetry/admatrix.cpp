// AD-Matrix and AD168-Matrix: short texts to a switcher, which moves the camera that was selected last

#include "base/format.h"
#include "telemetry/drivers.h"
#include "telemetry/sender.h"

namespace {

constexpr int GAP = 20;
constexpr int REPEAT = 67;
constexpr int PATROLS = 24; // the preset before the first of them

int last_monitor = -1;

std::vector<tlm_piece> selection(const tlm_cam_t& camera) {
    std::vector<tlm_piece> pieces;
    if (const int monitor = tlm_get_matrix_context(); monitor > 0 && monitor != last_monitor) {
        last_monitor = monitor;
        pieces.push_back({strprintf("%dMa", monitor), GAP});
    }
    pieces.push_back({strprintf("%d#a", tlm_address(camera)), GAP});
    return pieces;
}

int send(const tlm_cam_t& camera, const std::string& text, bool repeats = false) {
    std::vector<tlm_piece> pieces = selection(camera);
    pieces.push_back({text, GAP});
    return tlm_send(camera, {std::move(pieces), repeats ? REPEAT : -1, true});
}

// All that the camera does, which a matrix wants to hear again and again
std::string motion_text(const tlm_cam_t& camera) {
    struct part {
        uint32_t motion;
        const char* text;
        int speed; // 15: the highest, which isn't told
    };
    const part parts[] = {
        {TLM_PAN_LEFT, "La", camera.pan_speed},
        {TLM_PAN_RIGHT, "Ra", camera.pan_speed},
        {TLM_TILT_UP, "Ua", camera.tilt_speed},
        {TLM_TILT_DOWN, "Da", camera.tilt_speed},
        {TLM_FOCUS_NEAR, "Na", 15},
        {TLM_FOCUS_FAR, "Fa", 15},
        {TLM_ZOOM_IN, "Ta", 15},
        {TLM_ZOOM_OUT, "Wa", 15},
        {TLM_IRIS_OPEN, "Oa", 15},
        {TLM_IRIS_CLOSE, "Ca", 15},
    };
    std::string text;
    for (const part& one : parts) {
        if (camera.motion & one.motion) {
            text += (one.speed < 14 ? std::to_string(one.speed / 2) : "") + one.text;
        }
    }
    return text;
}

// The other matrix wants each movement once.
std::string motion_text_168(const tlm_cam_t& camera, tlm_op operation) {
    constexpr const char* texts[] = {"0Wa1Ta",  "0Ta1Wa",  "0Ta", "0Fa1Na",         "0Na1Fa",  "0Na",
                                     "0Ca1Oa",  "0Oa1Ca",  "0Oa", "0Ra%dLa",        "0La%dRa", "0La",
                                     "0Da%dUa", "0Ua%dDa", "0Ua", "0Ra0Ua0Ta0Fa0Oa"};
    const bool pans = operation == tlm_op::pan_left || operation == tlm_op::pan_right;
    const int speed = (pans ? camera.pan_speed : camera.tilt_speed) / 2 + 1;
    return strprintf(texts[int(operation) - int(tlm_op::zoom_in)], speed);
}

int move(const tlm_cam_t& camera, tlm_op operation) {
    return camera.protocol == TLM_AD_MATRIX ? send(camera, motion_text(camera), true)
                                            : send(camera, motion_text_168(camera, operation));
}

int change_speed(const tlm_cam_t& camera, int speed, uint32_t way, tlm_op operation, uint32_t back,
                 tlm_op operation_back) {
    return speed < 1              ? TLM_SUCCESS
           : camera.motion & way  ? move(camera, operation)
           : camera.motion & back ? move(camera, operation_back)
                                  : TLM_SUCCESS;
}

int control_aux(const tlm_cam_t& camera, int number, bool on) {
    const char* format = camera.protocol == TLM_AD_MATRIX ? "%d%ca" : "%d%ca0Aa";
    return send(camera, strprintf(format, number, on ? 'A' : 'B'));
}

int go_to_preset(const tlm_cam_t& camera, int preset) {
    return send(camera, strprintf("%d\\a", preset));
}

} // namespace

int admatrix_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    switch (operation) {
    case tlm_op::select_monitor:
        return first < 1 ? TLM_SUCCESS : tlm_send(camera, {{{strprintf("%dMa", first), GAP}}, -1, true});
    case tlm_op::aux_control:
        return control_aux(camera, first, second != 0);
    case tlm_op::goto_preset:
        return go_to_preset(camera, first);
    case tlm_op::store_preset:
        return send(camera, strprintf("%d^a", first));
    case tlm_op::patrol:
        return first >= 1 && first <= 4 ? go_to_preset(camera, first + PATROLS) : send(camera, "La");
    case tlm_op::tilt_speed:
        return change_speed(camera, first, TLM_TILT_UP, tlm_op::tilt_up, TLM_TILT_DOWN, tlm_op::tilt_down);
    case tlm_op::pan_speed:
        return change_speed(camera, first, TLM_PAN_LEFT, tlm_op::pan_left, TLM_PAN_RIGHT, tlm_op::pan_right);
    case tlm_op::init:
        last_monitor = first != 0 ? -1 : last_monitor; // a new port may lead to another matrix
        return TLM_SUCCESS;
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? move(camera, operation) : TLM_UNSUPPORTED;
    }
}
