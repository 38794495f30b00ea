// Vicon: an address of two bytes, then eight bytes with all that the camera does

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>
#include <utility>

namespace {

constexpr int GAP = 20;

struct camera_state {
    std::array<uint8_t, 4> motion{}; // ways and keys, lens, outputs, preset
    std::array<uint8_t, 4> speeds{}; // of pan and tilt, each 4 and 7 bits
    std::array<uint8_t, 4> preset{}; // in place of the speeds, for commands
    bool autopan = false;
    bool selects = true; // the next selection in the menu switches autopan on
    bool held = false;   // the last message had a way or key
};
std::array<camera_state, MAX_CAMERAS> states;

constexpr int WAYS = 0, LENS = 1, OUTPUTS = 2, PRESET = 3;
constexpr int EXIT_KEY = 0x02, AUTOPAN_KEY = 0x04;
constexpr tlm_bits bits[] = {
    {tlm_op::zoom_in, LENS, 0x60, 0x20},   {tlm_op::zoom_out, LENS, 0x60, 0x40},
    {tlm_op::zoom_stop, LENS, 0x60, 0},    {tlm_op::focus_near, LENS, 0x18, 0x08},
    {tlm_op::focus_far, LENS, 0x18, 0x10}, {tlm_op::focus_stop, LENS, 0x18, 0},
    {tlm_op::iris_open, LENS, 0x06, 0x04}, {tlm_op::iris_close, LENS, 0x06, 0x02},
    {tlm_op::iris_stop, LENS, 0x06, 0},    {tlm_op::pan_left, WAYS, 0x60, 0x40},
    {tlm_op::pan_right, WAYS, 0x60, 0x20}, {tlm_op::pan_stop, WAYS, 0x60, 0},
    {tlm_op::tilt_up, WAYS, 0x18, 0x10},   {tlm_op::tilt_down, WAYS, 0x18, 0x08},
    {tlm_op::tilt_stop, WAYS, 0x18, 0},
};

using block = std::array<uint8_t, 4>;

int send(const tlm_cam_t& camera, const block& motion, const block& rest) {
    const int address = tlm_address(camera);
    std::string data(motion.begin(), motion.end());
    data.append(rest.begin(), rest.end());
    const int result = tlm_send(
        camera, {{{tlm_bytes({0x80 | (address >> 4 & 15), 0x50 | (address & 15)}), GAP}, {data, GAP}}});
    states[camera.number.index()].held = result == TLM_SUCCESS && motion[WAYS] != 0;
    return result;
}

int send_motion(const tlm_cam_t& camera) {
    const camera_state& state = states[camera.number.index()];
    return send(camera, state.motion, state.speeds);
}

int move(const tlm_cam_t& camera, tlm_op operation) {
    camera_state& state = states[camera.number.index()];
    if (!tlm_change_bits(bits, operation, state.motion)) {
        state.motion[WAYS] = state.motion[LENS] = 0;
    }
    return send_motion(camera);
}

int set_speed(const tlm_cam_t& camera, size_t place, int speed, uint32_t moves) {
    block& speeds = states[camera.number.index()].speeds;
    const int value = speed * 1024 / 15;
    speeds[place] = uint8_t(value >> 7);
    speeds[place + 1] = value & 0x7F;
    return camera.motion & moves ? send_motion(camera) : TLM_SUCCESS;
}

int press(const tlm_cam_t& camera, int key, const block& rest) {
    block pressed = states[camera.number.index()].motion;
    pressed[WAYS] |= uint8_t(key);
    return send(camera, pressed, rest);
}

int send_preset(const tlm_cam_t& camera, int code, int number, int mark) {
    if (number < 1 || number > 255) {
        return TLM_BAD_PARAMETER;
    }
    camera_state& state = states[camera.number.index()];
    state.preset = {uint8_t(code), uint8_t(number), 0, 0};
    block motion = state.motion;
    motion[PRESET] = uint8_t(number <= 9 ? mark | number : 0);
    return send(camera, motion, state.preset);
}

int autopan(const tlm_cam_t& camera, bool on) {
    camera_state& state = states[camera.number.index()];
    if (state.autopan == on) {
        return TLM_SUCCESS;
    }
    if (state.held) { // the key must be seen to go down
        send(camera, state.motion, state.preset);
    }
    state.autopan = on;
    return press(camera, AUTOPAN_KEY, state.preset);
}

int control_aux(const tlm_cam_t& camera, int number, bool on) {
    if (number < 1 || number > 6) {
        return TLM_BAD_PARAMETER;
    }
    uint8_t& outputs = states[camera.number.index()].motion[OUTPUTS];
    const int bit = 0x80 >> number;
    outputs = uint8_t(on ? outputs | bit : outputs & ~bit);
    return send_motion(camera);
}

} // namespace

int vicon_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    constexpr int GO_TO = 0x10, STORE = 0x11, OPEN_MENU = 94;
    camera_state& state = states[camera.number.index()];
    switch (operation) {
    case tlm_op::init:
        state.selects = true;
        return TLM_SUCCESS;
    case tlm_op::aux_control:
        return control_aux(camera, first, second != 0);
    case tlm_op::goto_preset:
        return send_preset(camera, GO_TO, first, 0x20);
    case tlm_op::store_preset:
        return send_preset(camera, STORE, first, 0x40);
    case tlm_op::menu_activate:
        return send_preset(camera, STORE, OPEN_MENU, 0);
    case tlm_op::menu_exit:
        return press(camera, EXIT_KEY, state.speeds);
    case tlm_op::tilt_speed:
        return set_speed(camera, 2, first, TLM_TILT);
    case tlm_op::pan_speed:
        return set_speed(camera, 0, first, TLM_PAN);
    case tlm_op::autopan:
        return autopan(camera, first != 0);
    case tlm_op::menu_item_select:
        return autopan(camera, std::exchange(state.selects, !state.selects));
    case tlm_op::select_monitor:
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? move(camera, operation) : TLM_UNSUPPORTED;
    }
}
