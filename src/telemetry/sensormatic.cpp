// Sensormatic: codes of one byte; movements of the camera carry their speed

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>
#include <utility>

namespace {

constexpr int GAP = 25;
constexpr int REPEAT = 10000;
constexpr int PRESETS = 7;

std::array<bool, MAX_CAMERAS> programming;
std::array<uint8_t, MAX_CAMERAS> outputs;

enum command_code : int {
    PAN_LEFT = 0x81,
    PAN_RIGHT = 0x82,
    PAN_STOP = 0x83,
    TILT_UP = 0x84,
    TILT_DOWN = 0x85,
    TILT_STOP = 0x86,
    FOCUS_NEAR = 0x87,
    FOCUS_FAR = 0x88,
    FOCUS_STOP = 0x89,
    ZOOM_IN = 0x8A,
    ZOOM_OUT = 0x8B,
    ZOOM_STOP = 0x8C,
    IRIS_OPEN = 0x90,
    IRIS_CLOSE = 0x91,
    IRIS_STOP = 0x92,
    STOP_ALL = 0x93,
    PATTERN_BEGIN = 0x9A,
    PATTERN_END = 0x9B,
    PROGRAM_PATTERN = 0xA0,
    PROGRAMMED = 0xA3,
    RUN_PATTERN = 0xB0,
    LEAVE_PROGRAMMING = 0xB8,
    WITH_SPEED = 0xC0,
    AUTOPAN = 0xC6,
    OUTPUTS = 0xE0,
};

std::string packet(const tlm_cam_t& camera, std::string_view command) {
    std::string bytes = tlm_bytes({tlm_address(camera)});
    bytes += command;
    return bytes += char(-tlm_sum(bytes));
}

int send(const tlm_cam_t& camera, std::initializer_list<int> codes) {
    const bool moves = tlm_is_move(camera.operation) && camera.motion & (TLM_PAN | TLM_TILT | TLM_FOCUS);
    tlm_message message{{}, moves ? REPEAT : -1};
    for (const int code : codes) {
        message.pieces.push_back({packet(camera, tlm_bytes({code})), GAP});
    }
    return tlm_send(camera, std::move(message));
}

int turn(const tlm_cam_t& camera, int code, int speed) {
    constexpr uint8_t speeds[] = {0, 1, 2, 5, 9, 13, 19, 26, 33, 40, 51, 61, 70, 80, 90, 100};
    return programming[camera.number.index()]
               ? send(camera, {code})
               : tlm_send(camera, packet(camera, tlm_bytes({WITH_SPEED, code, speeds[speed]})), GAP, REPEAT);
}

int move(const tlm_cam_t& camera, tlm_op operation) {
    constexpr int codes[] = {ZOOM_IN,   ZOOM_OUT,   ZOOM_STOP, FOCUS_NEAR, FOCUS_FAR, FOCUS_STOP,
                             IRIS_OPEN, IRIS_CLOSE, IRIS_STOP, PAN_LEFT,   PAN_RIGHT, PAN_STOP,
                             TILT_UP,   TILT_DOWN,  TILT_STOP, STOP_ALL}; // in the order of the operations
    const int code = codes[int(operation) - int(tlm_op::zoom_in)];
    return code == PAN_LEFT || code == PAN_RIGHT  ? turn(camera, code, camera.pan_speed)
           : code == TILT_UP || code == TILT_DOWN ? turn(camera, code, camera.tilt_speed)
                                                  : send(camera, {code});
}

int change_speed(const tlm_cam_t& camera, int speed, int stop, int code, bool moves) {
    return speed == 0                                     ? send(camera, {stop})
           : programming[camera.number.index()] || !moves ? TLM_SUCCESS
                                                          : turn(camera, code, speed);
}

int send_preset(const tlm_cam_t& camera, int preset, int first_four, int others) {
    return preset < 1 || preset > PRESETS
               ? TLM_BAD_PARAMETER
               : send(camera, {preset <= 4 ? first_four + preset - 1 : others + preset - 5});
}

int control_aux(const tlm_cam_t& camera, int number, int state) {
    if (number < 0 || number > 3) {
        return TLM_BAD_PARAMETER;
    }
    uint8_t& on = outputs[camera.number.index()];
    on = uint8_t(state ? on | 1 << number : on & ~(1 << number));
    return send(camera, {OUTPUTS + on});
}

int patrol(const tlm_cam_t& camera, int pattern) {
    return pattern == 0 ? send(camera, {STOP_ALL})
           : pattern < 0 || pattern > 3
               ? TLM_BAD_PARAMETER
               : send(camera, {PATTERN_BEGIN, RUN_PATTERN + pattern - 1, PATTERN_END});
}

int exit_menu(const tlm_cam_t& camera) {
    if (std::exchange(programming[camera.number.index()], false)) {
        send(camera, {LEAVE_PROGRAMMING});
    }
    return camera.menu_active ? send(camera, {IRIS_CLOSE, FOCUS_FAR, IRIS_STOP, FOCUS_STOP})
                              : TLM_BAD_CONTEXT;
}

int select_item(const tlm_cam_t& camera, int kind) {
    if (camera.menu_active) {
        return kind == 0   ? send(camera, {FOCUS_FAR})
               : kind == 1 ? send(camera, {ZOOM_IN, ZOOM_STOP})
               : kind == 2 ? send(camera, {ZOOM_OUT, ZOOM_STOP})
                           : TLM_SUCCESS;
    }
    return std::exchange(programming[camera.number.index()], false)
               ? send(camera, {LEAVE_PROGRAMMING, PROGRAMMED})
               : TLM_BAD_CONTEXT;
}

int program(const tlm_cam_t& camera, int pattern) {
    if (pattern < 1) {
        return TLM_BAD_PARAMETER;
    }
    programming[camera.number.index()] = true;
    return send(camera, {PROGRAM_PATTERN + pattern - 1});
}

} // namespace

int sensormatic_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    switch (operation) {
    case tlm_op::aux_control:
        return control_aux(camera, first, second);
    case tlm_op::goto_preset:
        return send_preset(camera, first, 0xB4, 0xBC);
    case tlm_op::store_preset:
        return send_preset(camera, first, 0xA8, 0xB9);
    case tlm_op::clear_preset:
        return TLM_BAD_PARAMETER;
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::tilt_speed:
        return change_speed(camera, first, TILT_STOP, camera.motion & TLM_TILT_UP ? TILT_UP : TILT_DOWN,
                            camera.motion & TLM_TILT);
    case tlm_op::pan_speed:
        return change_speed(camera, first, PAN_STOP, camera.motion & TLM_PAN_LEFT ? PAN_LEFT : PAN_RIGHT,
                            camera.motion & TLM_PAN);
    case tlm_op::autopan:
        return send(camera, {first != 0 ? AUTOPAN : STOP_ALL});
    case tlm_op::auto_focus:
        return send(camera, {IRIS_OPEN, IRIS_CLOSE, IRIS_STOP});
    case tlm_op::menu_activate:
        return send(camera, {IRIS_OPEN, FOCUS_FAR, ZOOM_OUT});
    case tlm_op::menu_exit:
        return exit_menu(camera);
    case tlm_op::menu_item_select:
        return select_item(camera, first);
    case tlm_op::patrol_program:
        return program(camera, first);
    case tlm_op::init:
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? move(camera, operation) : TLM_UNSUPPORTED;
    }
}
