// Samsung: packets of 9 bytes, one kind for all that the camera does and one for commands

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>

namespace {

constexpr int GAP = 20;
constexpr int PRESETS = 127;
constexpr uint8_t speeds[] = {0, 1, 2, 4, 6, 8, 10, 13, 17, 22, 26, 31, 38, 47, 55, 64};

// Lens, ways, pan speed, tilt speed
using motion_bytes = std::array<uint8_t, 4>;
std::array<motion_bytes, MAX_CAMERAS> motions;

constexpr int LENS = 0, WAYS = 1, PAN_SPEED = 2, TILT_SPEED = 3;
constexpr tlm_bits bits[] = {
    {tlm_op::zoom_in, LENS, 0, 0x20},      {tlm_op::zoom_out, LENS, 0, 0x40},
    {tlm_op::zoom_stop, LENS, 0x60, 0},    {tlm_op::focus_near, LENS, 0x04, 0x02},
    {tlm_op::focus_far, LENS, 0x04, 0x01}, {tlm_op::focus_stop, LENS, 0x03, 0},
    {tlm_op::iris_open, LENS, 0, 0x08},    {tlm_op::iris_close, LENS, 0, 0x10},
    {tlm_op::iris_stop, LENS, 0x18, 0},    {tlm_op::pan_left, WAYS, 0, 0x01},
    {tlm_op::pan_right, WAYS, 0, 0x02},    {tlm_op::pan_stop, WAYS, 0x03, 0},
    {tlm_op::tilt_up, WAYS, 0, 0x04},      {tlm_op::tilt_down, WAYS, 0, 0x08},
    {tlm_op::tilt_stop, WAYS, 0x0C, 0},
};

tlm_piece packet(const tlm_cam_t& camera, std::string_view data) {
    std::string bytes = tlm_bytes({0xFE, tlm_address(camera)});
    bytes += data;
    return {'\xA0' + bytes + char(0xFF - tlm_sum(bytes)), GAP};
}

tlm_piece packet(const tlm_cam_t& camera, const motion_bytes& motion) {
    return packet(camera, tlm_bytes({1, motion[0], motion[1], motion[2], motion[3]}));
}

int command(const tlm_cam_t& camera, int first, int second = 0xFF, int third = 0xFF, int fourth = 0xFF) {
    return tlm_send(camera, {{packet(camera, tlm_bytes({3, first, second, third, fourth}))}});
}

int send_motion(const tlm_cam_t& camera) {
    return tlm_send(camera, {{packet(camera, motions[camera.number.index()])}});
}

int move(const tlm_cam_t& camera, tlm_op operation) {
    motion_bytes& motion = motions[camera.number.index()];
    const auto speed_byte = [&](int speed) { return speeds[speed > 0 ? speed : camera.row->default_speed]; };
    if (!tlm_change_bits(bits, operation, motion)) {
        motion = {};
    }
    if (operation == tlm_op::pan_left || operation == tlm_op::pan_right) {
        motion[PAN_SPEED] = speed_byte(camera.pan_speed);
    }
    if (operation == tlm_op::tilt_up || operation == tlm_op::tilt_down) {
        motion[TILT_SPEED] = speed_byte(camera.tilt_speed);
    }
    return send_motion(camera);
}

int set_speed(const tlm_cam_t& camera, int axis, int speed) {
    motions[camera.number.index()][size_t(axis)] = speeds[speed];
    return send_motion(camera);
}

int auto_focus(const tlm_cam_t& camera) {
    motion_bytes& motion = motions[camera.number.index()];
    motion[LENS] &= 0xF8;
    motion_bytes pressed = motion;
    pressed[LENS] |= 0x04;
    return tlm_send(camera, {{packet(camera, pressed), packet(camera, motion)}});
}

int send_preset(const tlm_cam_t& camera, int code, int preset) {
    return preset < 0 || preset > PRESETS ? TLM_BAD_PARAMETER : command(camera, code, preset);
}

int patrol(const tlm_cam_t& camera, int sequence) {
    constexpr int PATTERN = 4;
    const int meant = sequence == 0 ? camera.patrol : sequence;
    return sequence < 0 || sequence > PATTERN ? TLM_BAD_PARAMETER
           : meant == PATTERN                 ? command(camera, 0x13, sequence != 0)
                                              : command(camera, 0x1B, meant, sequence != 0);
}

} // namespace

int samsung_driver(const tlm_cam_t& camera, tlm_op operation, int first, int) {
    switch (operation) {
    case tlm_op::goto_preset:
        return send_preset(camera, 0x19, first);
    case tlm_op::store_preset:
        return send_preset(camera, 0x50, first);
    case tlm_op::clear_preset:
        return send_preset(camera, 0x51, first);
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::tilt_speed:
        return set_speed(camera, TILT_SPEED, first);
    case tlm_op::pan_speed:
        return set_speed(camera, PAN_SPEED, first);
    case tlm_op::autopan:
        return command(camera, 0x1A, first != 0);
    case tlm_op::auto_focus:
        return auto_focus(camera);
    case tlm_op::menu_activate:
        return command(camera, 0x17, 1);
    case tlm_op::menu_exit:
        return command(camera, 0x17, 0);
    case tlm_op::menu_item_select:
        return command(camera, 0x18);
    case tlm_op::init:
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? move(camera, operation) : TLM_UNSUPPORTED;
    }
}
