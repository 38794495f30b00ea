// Ernitec: short frames; while a camera moves, the last one is said again every second

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>
#include <utility>

namespace {

constexpr int GAP = 100;
constexpr int REPEAT = 1000;

enum command_code : int {
    MOVE = 0x01,
    RECALL = 0x02,
    STORE = 0x05,
    OUTPUT = 0x0D,
    SPEEDS = 0x0E,
    AUTOPAN = 0x0F,
};
constexpr int TOUR = 's', END_TOUR = 'o', ZOOM_SPEED = 'w', MENU = 0x80;

struct camera_state {
    std::array<uint8_t, 2> motion{}; // ways; keys of the iris
    int tilt_speed = 0;
    int pan_speed = 0;
    int output_state = 0;
    bool tours = false; // a patrol or autopan runs
    bool programming = false;
};
std::array<camera_state, MAX_CAMERAS> states;

constexpr int WAYS = 0, KEYS = 1;
constexpr tlm_bits bits[] = {
    {tlm_op::zoom_in, WAYS, 0x30, 0x20},   {tlm_op::zoom_out, WAYS, 0x30, 0x10},
    {tlm_op::zoom_stop, WAYS, 0x30, 0},    {tlm_op::focus_near, WAYS, 0xC0, 0x40},
    {tlm_op::focus_far, WAYS, 0xC0, 0x80}, {tlm_op::focus_stop, WAYS, 0xC0, 0},
    {tlm_op::iris_open, KEYS, 0x03, 0x01}, {tlm_op::iris_close, KEYS, 0x03, 0x02},
    {tlm_op::iris_stop, KEYS, 0x03, 0},    {tlm_op::pan_left, WAYS, 0x03, 0x02},
    {tlm_op::pan_right, WAYS, 0x03, 0x01}, {tlm_op::pan_stop, WAYS, 0x03, 0},
    {tlm_op::tilt_up, WAYS, 0x0C, 0x04},   {tlm_op::tilt_down, WAYS, 0x0C, 0x08},
    {tlm_op::tilt_stop, WAYS, 0x0C, 0},
};

tlm_piece frame(const tlm_cam_t& camera, int code, std::initializer_list<int> data, int gap = GAP) {
    std::string bytes = tlm_bytes({0x02, tlm_address(camera), code});
    bytes += tlm_bytes(data);
    return {bytes += char(tlm_sum(bytes)), gap};
}

int send(const tlm_cam_t& camera, int code, std::initializer_list<int> data, bool repeats = false) {
    return tlm_send(camera, {{frame(camera, code, data)}, repeats && camera.motion != 0 ? REPEAT : -1});
}

int send_motion(const tlm_cam_t& camera) {
    const auto& motion = states[camera.number.index()].motion;
    return send(camera, MOVE, {motion[WAYS], motion[KEYS]}, true);
}

int send_speeds(const tlm_cam_t& camera) {
    const camera_state& state = states[camera.number.index()];
    return send(camera, SPEEDS, {state.pan_speed, state.tilt_speed}, true);
}

// Keys of the iris that are let go at once
int press_keys(const tlm_cam_t& camera, int keys) {
    auto& motion = states[camera.number.index()].motion;
    motion[KEYS] = 0;
    return send(camera, MOVE, {motion[WAYS], keys});
}

int move(const tlm_cam_t& camera, tlm_op operation) {
    camera_state& state = states[camera.number.index()];
    const bool opens_or_closes = operation == tlm_op::iris_open || operation == tlm_op::iris_close;
    if (opens_or_closes && !camera.menu_active) {
        return TLM_SUCCESS;
    }
    if (!tlm_change_bits(bits, operation, state.motion)) {
        state.motion = {};
    }
    state.pan_speed = operation == tlm_op::pan_stop ? 0 : state.pan_speed;
    state.tilt_speed = operation == tlm_op::tilt_stop ? 0 : state.tilt_speed;
    return send_motion(camera);
}

// A short turn up to the left, which ends what runs
int end_tour(const tlm_cam_t& camera) {
    constexpr int TURN = 1200, REST = 500;
    camera_state& state = states[camera.number.index()];
    if (!std::exchange(state.tours, false)) {
        return TLM_SUCCESS;
    }
    state.motion = {};
    state.pan_speed = 0;
    return tlm_send(
        camera, {{frame(camera, MOVE, {0x06, state.motion[KEYS]}),
                  frame(camera, SPEEDS, {0x10, state.tilt_speed}, GAP + TURN),
                  frame(camera, SPEEDS, {0, state.tilt_speed}), frame(camera, MOVE, {0, 0}, GAP + REST)}});
}

int patrol(const tlm_cam_t& camera, int tour) {
    const int ended = end_tour(camera);
    if (tour < 1 || tour > 5) {
        return ended;
    }
    states[camera.number.index()].tours = true;
    return send(camera, RECALL, {tour == 5 ? END_TOUR : 'd' + tour});
}

int autopan(const tlm_cam_t& camera, bool on) {
    const int ended = end_tour(camera);
    states[camera.number.index()].tours = on;
    return on ? send(camera, AUTOPAN, {3, 0}) : ended;
}

int control_aux(const tlm_cam_t& camera, int number, int state) {
    return number < 0 || number > 9 ? TLM_BAD_PARAMETER : send(camera, OUTPUT, {number + 1, state != 0});
}

int send_preset(const tlm_cam_t& camera, int code, int preset) {
    return preset < 0 || preset > 255 ? TLM_BAD_PARAMETER : send(camera, code, {preset});
}

int select_item(const tlm_cam_t& camera) {
    if (std::exchange(states[camera.number.index()].programming, false)) {
        return tlm_send(camera, {{frame(camera, STORE, {TOUR}), frame(camera, STORE, {END_TOUR})}});
    }
    return camera.menu_active ? press_keys(camera, 1) : TLM_SUCCESS;
}

int program(const tlm_cam_t& camera, int tour) {
    if (tour != 5) {
        return TLM_SUCCESS;
    }
    states[camera.number.index()].programming = true;
    return send(camera, RECALL, {TOUR});
}

} // namespace

int ernitec_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    camera_state& state = states[camera.number.index()];
    switch (operation) {
    case tlm_op::aux_control:
        return control_aux(camera, first, second);
    case tlm_op::goto_preset:
        return send_preset(camera, RECALL, first);
    case tlm_op::store_preset:
        return send_preset(camera, STORE, first);
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::autopan:
        return autopan(camera, first != 0);
    case tlm_op::tilt_speed:
        state.tilt_speed = first * 16;
        return send_speeds(camera);
    case tlm_op::pan_speed:
        state.pan_speed = first * 16;
        return send_speeds(camera);
    case tlm_op::zoom_speed:
        return send(camera, first <= 8 ? STORE : RECALL, {ZOOM_SPEED}, true);
    case tlm_op::auto_iris:
        return press_keys(camera, 3);
    case tlm_op::menu_activate:
        return send(camera, STORE, {MENU});
    case tlm_op::menu_exit:
        state.motion[KEYS] = 0;
        return TLM_SUCCESS;
    case tlm_op::menu_item_select:
        return select_item(camera);
    case tlm_op::patrol_program:
        return program(camera, first);
    case tlm_op::define_zone:
        return first < 1 || first > 8 || second < 0 || second > 1 ? TLM_BAD_PARAMETER : TLM_SUCCESS;
    case tlm_op::auto_zoom:
    case tlm_op::auto_focus:
    case tlm_op::focus_speed:
    case tlm_op::clear_preset:
    case tlm_op::autopan_program:
        return TLM_UNSUPPORTED;
    default:
        return tlm_is_move(operation) ? move(camera, operation) : TLM_SUCCESS;
    }
}
