// Sanyo: every byte by itself, with silences between them. A camera that moves hears a byte every 50 ms.

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

namespace {

constexpr int SHORT_GAP = 20, LONG_GAP = 110, GAP_BEFORE = 200;
constexpr int STILL_MOVES = 0x1F, STILL_MOVES_EVERY = 50;
constexpr int LENS_EVERY = 500;

enum command_code : int {
    IRIS_OPEN = 0x14,
    IRIS_CLOSE = 0x15,
    LENS_STOP = 0x1E,
    FOCUS_NEAR = 0x23,
    FOCUS_FAR = 0x24,
    MOVE = 0x25,
    STORE_PRESET = 0x26,
    PATROL = 0x27,
    AUTOPAN = 0x28,
    END_TOUR = 0x29,
    GO_TO_PRESET = 0xB8,
    OUTPUT_ON = 0xEC,
    OUTPUT_OFF = 0xED,
};

tlm_message message(const tlm_cam_t& camera, std::initializer_list<int> data, int gap = LONG_GAP) {
    constexpr int UNIT = 0xF1, CAMERAS = 0xF4, START = 0xFD;
    tlm_message made{{{"", GAP_BEFORE}}};
    for (const int byte : {UNIT, 0x01, CAMERAS}) {
        made.pieces.push_back({tlm_bytes({byte}), SHORT_GAP});
    }
    made.pieces.push_back({tlm_bytes({tlm_address(camera)}), LONG_GAP});
    made.pieces.push_back({tlm_bytes({START}), LONG_GAP});
    for (const int byte : data) {
        made.pieces.push_back({tlm_bytes({byte}), gap});
    }
    made.pieces.back().gap_ms = LONG_GAP;
    return made;
}

int send(const tlm_cam_t& camera, std::initializer_list<int> data) {
    return tlm_send(camera, message(camera, data));
}

int send_motion(const tlm_cam_t& camera) {
    constexpr std::pair<uint32_t, int> ways[] = {{TLM_ZOOM_OUT, 0x0040},  {TLM_ZOOM_IN, 0x0080},
                                                 {TLM_PAN_RIGHT, 0x0100}, {TLM_PAN_LEFT, 0x0200},
                                                 {TLM_TILT_UP, 0x0400},   {TLM_TILT_DOWN, 0x0800}};
    int moves = 0;
    for (const auto& [motion, bit] : ways) {
        moves |= camera.motion & motion ? bit : 0;
    }
    const int speeds = 7 * camera.pan_speed / 15 | 7 * camera.tilt_speed / 15 << 3;
    const int word = camera.operation == tlm_op::stop_all ? 0 : moves | speeds;
    tlm_message made = message(camera, {MOVE, word >> 8, word}, SHORT_GAP);
    made.complete = true;
    if (moves != 0) {
        made.pieces.push_back({tlm_bytes({STILL_MOVES})});
        made.repeat_ms = STILL_MOVES_EVERY;
    }
    return tlm_send(camera, std::move(made));
}

int keep_sending(const tlm_cam_t& camera, int code) {
    return tlm_send(camera, tlm_bytes({0xF1, 0x01, 0xF4, tlm_address(camera), code}), 0, LENS_EVERY);
}

int send_preset(const tlm_cam_t& camera, int code, int preset) {
    return preset < 1 || preset > 255 ? TLM_BAD_PARAMETER : send(camera, {code, preset});
}

} // namespace

int sanyo_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    switch (operation) {
    case tlm_op::aux_control:
        return first < 1 || first > 16 ? TLM_BAD_PARAMETER
                                       : send(camera, {second != 0 ? OUTPUT_ON : OUTPUT_OFF, first - 1});
    case tlm_op::goto_preset:
        return send_preset(camera, GO_TO_PRESET, first);
    case tlm_op::store_preset:
        return send_preset(camera, STORE_PRESET, first);
    case tlm_op::patrol:
        return first != 0 ? send(camera, {PATROL, first}) : send(camera, {END_TOUR});
    case tlm_op::autopan:
        return first != 0 ? send(camera, {AUTOPAN, first}) : send(camera, {END_TOUR});
    case tlm_op::focus_near:
        return keep_sending(camera, FOCUS_NEAR);
    case tlm_op::focus_far:
        return keep_sending(camera, FOCUS_FAR);
    case tlm_op::iris_open:
        return keep_sending(camera, IRIS_OPEN);
    case tlm_op::iris_close:
        return keep_sending(camera, IRIS_CLOSE);
    case tlm_op::focus_stop:
    case tlm_op::iris_stop:
        return send(camera, {LENS_STOP});
    case tlm_op::pan_speed:
    case tlm_op::tilt_speed:
        return send_motion(camera);
    case tlm_op::init:
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? send_motion(camera) : TLM_UNSUPPORTED;
    }
}
